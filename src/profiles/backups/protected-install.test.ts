/*
 * Runs the install log against real files in a temporary folder, from `begin` through `seal`,
 * `claim` and the verdict to `clear` or a rollback. A store made by `start` stands for one run of
 * the application, told apart by its generation id, and two stores share nothing but the disk. So
 * a test plays a restart by making another store with a new id. `summary` shortens a claim to one
 * line, and `profile` reads back the whole folder, so that leftover files show up as well as wrong
 * contents.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { inUserData } from '../../common/user-data.ts'
import { userDataOfInstallLog } from './install-log.ts'
import type { DesktopInstallRecoveryClaim } from './install-record.ts'
import { DesktopInstallRecoveryStore } from './protected-install.ts'

const INSTALL = { packageName: '@scope/plugin', packageVersion: '1.0.0', receiptId: 'receipt:1' }
/**
 * The `ü` takes two bytes in UTF-8, so a backup that mangles the encoding would show. There is no
 * workspace file here.
 */
const BEFORE = { 'package.json': '{"a":1}', 'pnpm-lock.yaml': 'lock: ü' }
/**
 * Changes both files and adds a third, which a rollback must therefore delete rather than rewrite.
 */
const INSTALLED = { 'package.json': '{"a":2}', 'pnpm-lock.yaml': 'lock: 2', 'pnpm-workspace.yaml': 'packages: []' }

function setUp(files: Record<string, unknown> = BEFORE) {
  const home = testFolder()
  const profileDir = path.join(home, 'profiles/work')
  mkdirSync(profileDir, { recursive: true })
  writeFiles(profileDir, files)
  const userData = path.join(home, 'user')
  const statePath = inUserData(userData, 'installRecovery')
  return {
    profileDir,
    userData,
    statePath,
    backups: path.join(path.dirname(statePath), 'backups'),
    // Writes straight to the folder, past the log, as a package manager or a person would.
    write: (changed: Record<string, unknown>) => writeFiles(profileDir, changed),
    profile: () =>
      Object.fromEntries(
        readdirSync(profileDir).map((name) => [name, readFileSync(path.join(profileDir, name), 'utf8')]),
      ),
    /** The log as one start of the application, or one run of the command line, sees it. */
    start: (generationId: string, more: { profileName?: string; profileDir?: string } = {}) =>
      new DesktopInstallRecoveryStore({ userData, profileName: 'work', profileDir, generationId, ...more }),
  }
}

/** A profile with an install that awaits its restart. */
async function setUpInstalled() {
  const fixture = setUp()
  // The origin generation: claims by this store are deferred, so tests need another id to go on.
  const installing = fixture.start('generation-1')
  const { transactionId } = await installing.begin(INSTALL)
  // Must fall between `begin` and `seal`, so that the log takes the earlier files for `before` and
  // these for `after`.
  fixture.write(INSTALLED)
  await installing.seal(transactionId)
  return { ...fixture, installing, transactionId }
}

/**
 * Joins action, reason and phase, leaving out what is missing: `prompt startup-unconfirmed
 * recovery-pending` has all three, `verify verifying` has no reason, and `none` carries no
 * transaction to take a phase from.
 */
function summary(claim: DesktopInstallRecoveryClaim): string {
  const phase = claim.action === 'none' ? '' : claim.transaction.phase
  return [claim.action, 'reason' in claim && claim.reason, phase].filter(Boolean).join(' ')
}

test('an install waits for its own profile, and keeps no other one from installing', async () => {
  const { start, profileDir, userData, write } = await setUpInstalled()
  const otherDir = path.join(path.dirname(profileDir), 'other')
  writeFiles(otherDir, BEFORE)
  const other = start('generation-2', { profileName: 'other', profileDir: otherDir })
  // The error names the profile whose install stands in the log, so that a caller can tell whose
  // it is.
  await expect(other.begin(INSTALL)).rejects.toMatchObject({ profileName: 'work' })
  // Lets the install of `work` wait elsewhere, which frees the log for this profile.
  await other.bringOwn()
  expect(summary(await other.claim())).toBe('none')
  const { transactionId } = await other.begin(INSTALL)
  await other.seal(transactionId)
  // This store belongs to `work`, yet it is the pending install of `other` that now refuses it.
  await expect(start('terminal-1').begin(INSTALL)).rejects.toThrow('transaction is pending')

  // Bringing its own install back makes that of `other` wait in turn.
  const own = start('generation-3')
  await own.bringOwn()
  const claim = await own.claim()
  expect(summary(claim)).toBe('verify verifying')
  // The same text as was installed, so the contents still match what the log recorded.
  write({ 'package.json': '{"a":2}' })
  await own.recordFailure(
    (claim as { transaction: { transactionId: string } }).transaction.transactionId,
    'startup-failed',
  )
  expect((await own.restore((await own.read())!.transactionId)).status).toBe('restored')
  expect(readFileSync(path.join(profileDir, 'package.json'), 'utf8')).toBe(BEFORE['package.json'])

  // That of a profile which is deleted goes with it, whether it waits or stands in the log.
  await own.forgetWaiting(otherDir)
  // The install of `work` stands in the log as rolled back. With its folder gone, `bringOwn` of
  // another profile drops it.
  rmSync(profileDir, { recursive: true })
  await other.bringOwn()
  expect(await other.isFree()).toBe(true)
  // Both installs had backups, so an empty folder shows that neither left any behind.
  expect(readdirSync(path.join(userData, 'plugin-install-recovery/backups'))).toEqual([])
})

// The whole good path, in order, with the calls that must be refused at each phase.
posixTest('an install is sealed, verified by the next start, and forgotten', async () => {
  const { start, write, profile, statePath, backups } = setUp()
  const installing = start('generation-1')
  expect(summary(await installing.claim())).toBe('none')
  const begun = await installing.begin(INSTALL)
  const id = begun.transactionId
  expect(begun).toMatchObject({ ...INSTALL, version: 1, profileName: 'work', phase: 'prepared' })
  expect(begun.files.map(({ name, before }) => [name, before.present])).toEqual([
    ['package.json', true],
    ['pnpm-lock.yaml', true],
    ['pnpm-workspace.yaml', false],
  ])
  const backup = path.join(backups, id, 'pnpm-lock.yaml.before')
  expect(readFileSync(backup, 'utf8')).toBe(BEFORE['pnpm-lock.yaml'])
  const modes = [statePath, backup, path.dirname(statePath), backups, path.dirname(backup)]
  // The mask drops the file type bits. Files may be read by their owner alone, and folders entered
  // by the owner alone.
  expect(modes.map((file) => (statSync(file).mode & 0o777).toString(8))).toEqual(['600', '600', '700', '700', '700'])
  // The run that installs can't judge its own install, because it hasn't started with it.
  expect(summary(await installing.claim())).toBe('deferred origin-generation prepared')

  write(INSTALLED)
  const sealed = await installing.seal(id)
  expect(sealed.phase).toBe('awaiting-restart')
  // Sealing again gives back the same record instead of failing or taking a new time.
  expect(await installing.seal(id)).toEqual(sealed)
  expect(JSON.parse(readFileSync(statePath, 'utf8'))).toEqual(sealed)

  // Loosens the permissions on purpose; merely reading the log must tighten them again.
  chmodSync(statePath, 0o644)
  await installing.read()
  expect(statSync(statePath).mode & 0o777).toBe(0o600)

  const next = start('generation-2')
  expect(summary(await next.claim())).toBe('verify verifying')
  // A second claim in the same generation stays at `verifying`. Only a later generation would take
  // that phase for a start that ended without a verdict.
  expect(summary(await next.claim())).toBe('verify verifying')
  await expect(next.clear(id)).rejects.toThrow('non-terminal plugin install recovery transaction cannot be cleared')
  // `installing` is still generation 1, while it is generation 2 that verifies.
  await expect(installing.markHealthy(id)).rejects.toThrow('is not verifying in this generation')
  expect(await next.markHealthy(id)).toMatchObject({ phase: 'verified' })
  expect(summary(await start('generation-3').claim())).toBe('terminal verified')
  // Once verified, an install can't be rolled back any more.
  await expect(next.restore(id, 'startup-failed')).rejects.toThrow('verified plugin install recovery transaction')
  await next.clear(id)
  expect(await next.read()).toBeUndefined()
  expect(readdirSync(backups)).toEqual([])
  // Clearing removes the record and its backups but leaves the installed files.
  expect(profile()).toEqual(INSTALLED)
})

posixTest('an install that fails is taken back byte for byte, with its modes', async () => {
  const { start, write, profile, profileDir } = setUp()
  const manifest = path.join(profileDir, 'package.json')
  // A mode unlike the 600 of the backups, so that a restore which merely copied the backup's mode
  // would be noticed.
  chmodSync(manifest, 0o640)
  const installing = start('generation-1')
  const { transactionId } = await installing.begin(INSTALL)
  write(INSTALLED)
  // An install that lost the manifest can't be sealed, so the transaction stays in its first phase
  // and has to be taken back.
  rmSync(manifest)
  await expect(installing.seal(transactionId)).rejects.toThrow('installed profile package.json is unavailable')
  // Only the generation that began the install may take it back this way.
  await expect(start('generation-2').restoreCurrentInstall(transactionId, 'install-failed')).rejects.toThrow(
    'belongs to another generation',
  )
  const restored = await installing.restoreCurrentInstall(transactionId, 'install-failed')
  expect(restored).toMatchObject({
    status: 'restored',
    transaction: { phase: 'rolled-back', failureReason: 'install-failed', mismatchedFiles: [] },
  })
  // Equality covers the whole folder, so the added workspace file must be gone too.
  expect(profile()).toEqual(BEFORE)
  expect(statSync(manifest).mode & 0o777).toBe(0o640)
  // Repeating a rollback is harmless and says so in its status.
  expect((await installing.restore(transactionId, 'install-failed')).status).toBe('already-restored')
})

test('after a failed start the user tries again or rolls back', async () => {
  const { start, profile, transactionId: id } = await setUpInstalled()
  // It asks about an earlier plugin, and doesn't load this one.
  expect(summary(await start('generation-0').claim('failure of another'))).toBe('none')
  // Generation 2 claims the install and reports a failure; from here on each new id is another
  // start.
  const failing = start('generation-2')
  await failing.claim()
  expect(await failing.recordFailure(id, 'renderer-timeout')).toMatchObject({ failureReason: 'renderer-timeout' })
  // The claim gives its own reason for asking, whatever the failure recorded in the transaction
  // was.
  expect(summary(await start('generation-3').claim())).toBe('prompt startup-unconfirmed recovery-pending')

  const asking = start('generation-4')
  // The retry is granted to the next start. The run that asked for it is deferred, like one that
  // has just installed.
  await asking.requestRetry(id)
  await expect(asking.requestRetry(id)).rejects.toThrow('is not awaiting a recovery choice')
  expect(summary(await asking.claim())).toBe('deferred origin-generation retry-requested')
  const retrying = await start('generation-5').claim()
  expect(summary(retrying)).toBe('verify verifying')
  // The old failure is forgotten with the new attempt, so it can't be mistaken for its result.
  expect(retrying).not.toHaveProperty('transaction.failureReason')

  // That start ended without a word.
  const last = start('generation-6')
  // Generation 5 reported neither success nor failure, and that alone is enough to ask again.
  expect(summary(await last.claim())).toBe('prompt startup-unconfirmed recovery-pending')
  await last.restore(id, 'startup-unconfirmed')
  expect(profile()).toEqual(BEFORE)
  expect(summary(await last.claim())).toBe('terminal rolled-back')
  const notified = await last.markRollbackNotified(id)
  // Noting it twice changes nothing in the record.
  expect(await last.markRollbackNotified(id)).toEqual(notified)
  await last.clear(id)
  expect(summary(await last.claim())).toBe('none')
})

// Each row gives a name, an edit made after the install, and the text expected in the copy.
// `undefined` means that there is nothing to copy. With other permissions the text is still the
// installed one, but the file counts as changed all the same.
posixTest.each([
  ['other content', (manifest: string) => writeFileSync(manifest, 'mine'), 'mine'],
  ['other permissions', (manifest: string) => chmodSync(manifest, 0o444), INSTALLED['package.json']],
  ['no file', (manifest: string) => rmSync(manifest), undefined],
  [
    'a link',
    (manifest: string) => {
      // Moves the manifest out of the profile, to `profiles/mine.json`, and links to it. The text
      // seen through the link is unchanged, so it is the link itself that makes the file a changed
      // one.
      const elsewhere = path.join(path.dirname(manifest), '../mine.json')
      renameSync(manifest, elsewhere)
      symlinkSync(elsewhere, manifest)
    },
    INSTALLED['package.json'],
  ],
])('a rollback sets aside what a person changed: %s', async (_name, edit, kept) => {
  const { start, profile, profileDir, transactionId, backups } = await setUpInstalled()
  edit(path.join(profileDir, 'package.json'))
  const store = start('generation-2')
  expect((await store.restore(transactionId, 'startup-failed')).status).toBe('restored')
  expect(profile()).toEqual(BEFORE)
  // The copies are looked up after the transaction is cleared, to show that they don't go with its
  // backups.
  await store.clear(transactionId)
  const folder = path.join(backups, `changed-${transactionId}`)
  expect(store.filesSetAside(transactionId)).toEqual(kept === undefined ? [] : [path.join(folder, 'package.json')])
  // Where the copy is a link, this reads through it and finds the text of the file that was moved.
  if (kept) expect(readFileSync(path.join(folder, 'package.json'), 'utf8')).toBe(kept)
  // It is the user's, so that no later install clears it away.
  await start('generation-3').begin(INSTALL)
  // Beginning another install clears up old backups, but the count must stay as it was.
  expect(store.filesSetAside(transactionId)).toHaveLength(kept === undefined ? 0 : 1)
})

test('a rollback waits for a package manager that has outlived its application', async () => {
  const { start, write, profile, profileDir, transactionId } = await setUpInstalled()
  // The lock on package.json plays the package manager that is still at work.
  const { restoring } = await withFileLock(path.join(profileDir, 'package.json'), async () => {
    // Not awaited, since the rollback can't finish while this callback holds the lock.
    const restoring = start('generation-2').restore(transactionId, 'startup-failed')
    // Gives the rollback time to get going before the late write, so that one which didn't wait
    // would be caught.
    await start('generation-2').read()
    write({ 'package.json': 'late' })
    // Wrapped in an object because an async function that returns a bare promise waits for it, and
    // the lock would then never be released.
    return { restoring }
  })
  await restoring
  expect(profile()).toEqual(BEFORE)
})

test('what an earlier version left to be repaired by hand is asked about like the rest', async () => {
  const { start, profile, statePath, transactionId } = await setUpInstalled()
  const record = JSON.parse(readFileSync(statePath, 'utf8'))
  // Puts the record by hand into a phase that the other tests don't reach.
  const given = { phase: 'manual-recovery-required', mismatchedFiles: ['package.json'] }
  writeFiles(path.dirname(statePath), { 'state.json': { ...record, ...given } })
  const store = start('generation-2')
  expect(summary(await store.claim())).toBe('prompt interrupted-install recovery-pending')
  // No reason is given here; a rollback after an interrupted install works without one.
  await store.restore(transactionId)
  expect(profile()).toEqual(BEFORE)
})

test('what the application itself changes is known to the log, what a person changed before is not', async () => {
  const own = await setUpInstalled()
  const store = own.start('generation-2')
  await store.claim()
  expect(await store.rewriteProfile(() => own.write({ 'package.json': 'moved' }))).toBeUndefined()
  // The callback writes and then throws. The caller gets that very error, and the rollback
  // afterwards still works.
  const failing = store.rewriteProfile(() => {
    own.write({ 'package.json': 'moved again' })
    throw new Error('no composition')
  })
  await expect(failing).rejects.toThrow('no composition')
  expect((await store.restore(own.transactionId, 'startup-failed')).status).toBe('restored')
  expect(own.profile()).toEqual(BEFORE)

  const edited = await setUpInstalled()
  // Edited outside `rewriteProfile`, so the log doesn't know this content when the rewrite begins.
  edited.write({ 'package.json': 'mine' })
  const other = edited.start('generation-2')
  await other.rewriteProfile(() => edited.write({ 'package.json': 'mine, moved', 'pnpm-lock.yaml': 'moved' }))
  await other.restore(edited.transactionId, 'startup-failed')
  expect(edited.profile()).toEqual(BEFORE)
  // Only the manifest is set aside, as the application wrote it last: `mine` was unknown before
  // the rewrite, so `mine, moved` stays unknown. The lockfile was known, and its new text `moved`
  // is therefore taken for the application's own.
  expect(other.filesSetAside(edited.transactionId).map((file) => readFileSync(file, 'utf8'))).toEqual(['mine, moved'])
})

test('a log that can not be read keeps nobody from changing the profile, and can be put aside', async () => {
  const { start, write, profile, statePath } = await setUpInstalled()
  // Cut-off JSON, which no reader of the log can parse.
  writeFileSync(statePath, '{')
  const store = start('generation-2')
  await store.rewriteProfile(() => write({ 'package.json': 'changed' }))
  expect(profile()).toMatchObject({ 'package.json': 'changed' })
  // The unreadable text is kept in another file, whose path is returned, and the log is then free
  // for a new install.
  expect(readFileSync(await store.setRecordAside(), 'utf8')).toBe('{')
  expect(summary(await store.claim())).toBe('none')
  await store.begin(INSTALL)
})

test('a damaged backup stops a rollback before it writes, and the next start tries what is there', async () => {
  const { start, write, profile, backups } = setUp()
  const installing = start('generation-1')
  const { transactionId } = await installing.begin(INSTALL)
  write(INSTALLED)
  // Damages the backup of the second file only. The first has a good one, so a rollback that
  // checked while it wrote would already have changed package.json.
  writeFileSync(path.join(backups, transactionId, 'pnpm-lock.yaml.before'), 'other')
  for (const failing of [
    () => installing.restoreCurrentInstall(transactionId, 'install-failed'),
    () => start('generation-2').restore(transactionId, 'startup-failed'),
  ]) {
    await expect(failing()).rejects.toThrow('backup for pnpm-lock.yaml is invalid')
    expect(profile()).toEqual(INSTALLED)
  }
  // The install was never sealed, and both rollbacks failed, yet the next start may still try the
  // files that are there.
  expect(summary(await start('generation-2').claim())).toBe('verify verifying')
})

test('an install that still runs in another process is left to it', async () => {
  const { start, userData, statePath, profileDir, profile } = setUp()
  // With `-e` there is no script path among the arguments, so those passed in begin at index 1.
  // The interval keeps the process alive after `begin`, like an install that is still running.
  const script = `
    import { DesktopInstallRecoveryStore } from ${JSON.stringify(new URL('./protected-install.ts', import.meta.url))}
    const [userData, profileDir] = process.argv.slice(1)
    const store = new DesktopInstallRecoveryStore({ userData, profileDir, profileName: 'work', generationId: 'terminal:1' })
    await store.begin(${JSON.stringify(INSTALL)})
    console.log('begun')
    setInterval(() => undefined, 1000)`
  const installer = spawn(process.execPath, ['--input-type=module', '-e', script, userData, profileDir], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // The child prints only after `begin` has resolved, so the record is on disk from here on.
  await once(installer.stdout, 'data')
  const text = readFileSync(statePath, 'utf8')
  // Another generation would normally take up an unfinished install; here it is deferred because
  // the process that began it still lives.
  expect(summary(await start('generation-2').claim())).toBe('deferred origin-generation prepared')
  expect(readFileSync(statePath, 'utf8')).toBe(text)

  // SIGKILL can't be handled, so the child gets no chance to tidy its record.
  installer.kill('SIGKILL')
  // Without waiting for the exit, the next claim could still find the process alive.
  await once(installer, 'exit')
  const next = start('generation-3')
  const claim = await next.claim()
  expect(summary(claim)).toBe('prompt interrupted-install recovery-pending')
  const { transactionId } = (await next.read())!
  const restored = await next.restore(transactionId)
  expect(restored.status).toBe('restored')
  // Nothing failed in a start, so no reason is made up for the record.
  expect(restored.transaction).not.toHaveProperty('failureReason')
  expect(profile()).toEqual(BEFORE)
})

test('one install at a time, for one profile', async () => {
  const { start, profileDir } = setUp()
  // Three stores begin at the same time. Exactly one may win, whichever it is, so the check counts
  // outcomes instead of naming the winner.
  const begun = await Promise.allSettled(['one', 'two', 'three'].map((id) => start(`generation-${id}`).begin(INSTALL)))
  expect(begun.filter(({ status }) => status === 'fulfilled')).toHaveLength(1)
  const refused = begun.flatMap((result) => (result.status === 'rejected' ? [result.reason.message] : []))
  const pending = 'kvr-plugin-desktop: another plugin install recovery transaction is pending'
  expect(refused).toEqual([pending, pending])

  const { transactionId } = (await start('generation-2').read())!
  const moved = `${profileDir}-moved`
  renameSync(profileDir, moved)
  // A mismatch in either the folder or the name is enough: the first store has the right name with
  // a moved folder, the second the right folder with another name.
  for (const other of [start('generation-2', { profileDir: moved }), start('generation-2', { profileName: 'other' })]) {
    expect(summary(await other.claim())).toBe('deferred profile-mismatch prepared')
    await expect(other.restore(transactionId, 'startup-failed')).rejects.toThrow('belongs to another profile')
  }
  await expect(start('generation-2').seal('another-id')).rejects.toThrow('transaction is unavailable')
})

// An empty package.json counts as present, so the last two rows get past the manifest. The byte
// 0xff never occurs in UTF-8, and the workspace file holds 1024² + 1 = 1,048,577 bytes.
test.each([
  ['no manifest', {}, 'active profile package.json is unavailable'],
  ['a lockfile that is not text', { 'package.json': '', 'pnpm-lock.yaml': Buffer.from([0xff]) }, 'only accepts UTF-8'],
  ['a large workspace file', { 'package.json': '', 'pnpm-workspace.yaml': ' '.repeat(1024 ** 2 + 1) }, 'is too large'],
])('nothing is begun with %s', async (_name, files, message) => {
  const { start, profileDir, backups } = setUp({})
  // Written directly, so that the buffer reaches the disk as raw bytes.
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(profileDir, name), content)
  await expect(start('generation-1').begin(INSTALL)).rejects.toThrow(message)
  // In the lockfile and workspace rows the manifest comes first and is already backed up when the
  // refusal comes, so this also shows that the copy is cleared away.
  expect(readdirSync(backups)).toEqual([])
})

posixTest('a log that cannot be trusted stops everything and stays as it is', async () => {
  const { start, statePath, transactionId } = await setUpInstalled()
  const good = JSON.parse(readFileSync(statePath, 'utf8'))
  const [manifest, ...others] = good.files
  // Strings are written as they stand, other values as JSON. Most rows spoil one field of a good
  // record. The last pads it with spaces to 64 × 1024 + 1 = 65,537 characters, which is still
  // valid JSON, so that only its size can be the reason.
  const cases: [unknown, string][] = [
    ['{', 'invalid plugin install recovery state: '],
    [[], 'state must be an object'],
    [{ ...good, phase: 'done' }, 'state fields are invalid'],
    [{ ...good, files: [{ ...manifest, extra: 1 }, ...others] }, 'state fields are invalid'],
    [
      { ...good, files: [{ ...manifest, before: { ...manifest.before, backupFile: '../x' } }, ...others] },
      'state fields',
    ],
    [{ ...good, profileName: '..' }, 'invalid desktop profile name ".."'],
    [{ ...good, sealedAt: 'soon' }, 'state sealedAt is invalid'],
    [{ ...good, failureReason: 'bad luck' }, 'state failureReason is invalid'],
    [{ ...good, mismatchedFiles: ['package.json', 'package.json'] }, 'state mismatchedFiles are invalid'],
    [JSON.stringify(good).padEnd(64 * 1024 + 1), 'kvr-plugin-desktop: plugin install recovery state is too large'],
  ]
  const store = start('generation-2')
  for (const [content, message] of cases) {
    writeFiles(path.dirname(statePath), { 'state.json': content })
    const text = readFileSync(statePath, 'utf8')
    // Reading, beginning and clearing must all fail alike; none may take an unreadable log for an
    // empty one.
    for (const use of [() => store.claim(), () => store.begin(INSTALL), () => store.clear(transactionId)]) {
      await expect(use()).rejects.toThrow(message)
    }
    expect(readFileSync(statePath, 'utf8')).toBe(text)
  }

  writeFiles(path.dirname(statePath), { 'other.json': { ...good, later: { kept: true } } })
  rmSync(statePath)
  // The target holds a good record, so it is the link alone that gets refused.
  symlinkSync('other.json', statePath)
  await expect(store.claim()).rejects.toThrow('plugin install recovery state must be a regular file')
  // Fields of a later version survive.
  renameSync(path.join(path.dirname(statePath), 'other.json'), statePath)
  // An unknown field at the top of the record is carried along, whereas the `extra` field inside a
  // file's entry was refused above.
  expect(await store.claim()).toMatchObject({ action: 'verify', transaction: { later: { kept: true } } })
})

posixTest('the log has one place in the user data, by which a command line finds these', () => {
  // The path is normalised before it is compared, so the `.` in the middle does no harm.
  expect(userDataOfInstallLog('/x/./plugin-install-recovery/state.json')).toBe('/x')
  for (const given of ['', 'plugin-install-recovery/state.json']) {
    expect(() => userDataOfInstallLog(given)).toThrow('must be an absolute path without NUL')
  }
  for (const given of ['/x/state.json', '/plugin-install-recovery/other.json']) {
    expect(() => userDataOfInstallLog(given)).toThrow('must use the fixed private directory')
  }
  const good = {
    userData: '/x',
    profileName: 'work',
    profileDir: '/p',
    generationId: 'g-1234567',
  }
  // Each row replaces a single field of `good`, so the message can only come from that one.
  const refused: [object, string][] = [
    [{ userData: 'x' }, 'user data directory must be an absolute path without NUL'],
    [{ profileName: 'a/b' }, 'invalid desktop profile name'],
    [{ profileDir: 'p' }, 'profile directory must be an absolute path without NUL'],
    [{ generationId: 'short' }, 'invalid plugin install recovery generation id'],
  ]
  for (const [change, message] of refused) {
    expect(() => new DesktopInstallRecoveryStore({ ...good, ...change })).toThrow(message)
  }
  // The refused constructors must not have created the user data folder on their way.
  expect(existsSync('/x')).toBe(false)
})
