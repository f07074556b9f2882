/*
 * Checks when a project is offered work on its packages, and what happens when that offer is
 * confirmed. The tests change files of a project on disk, ask the service for an offer, and spend
 * its token with `installDependencies`. `root`, `id` and `account` tie the steps together: the
 * account is read when an offer is made and again during the install. Order matters where a sync
 * is expected: the packages are first found in order, and the lock file or manifest is changed
 * after that.
 */
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { writeFiles } from '../../common/test-folder.ts'
import { EDITOR_PACKAGE } from '../editor/version.ts'
import { DependencySyncError, LocalSiteInstallError } from '../errors.ts'
import { gitIn } from '../git/test-git.ts'
import { MANIFEST, testRunnableSite } from './test-project.ts'

const INSTALL = { kind: 'install-project-dependencies', packageManager: 'pnpm' }
const ADD_EDITOR = { kind: 'install-visual-editor', packageManager: 'pnpm' }
const SYNC = { kind: 'sync-project-dependencies', packageManager: 'pnpm' }
/**
 * The spread is shallow, so `dependencies` is replaced as a whole and the editor is gone from it.
 */
const WITHOUT_EDITOR = { ...MANIFEST, dependencies: { astro: '^7.0.0' } }
const WITH_HOOK = { ...MANIFEST, scripts: { ...MANIFEST.scripts, postinstall: 'node patch.js' } }
/**
 * One message for each token that can't be taken: spent, too old, pushed out by newer offers, or
 * never stored because the work was blocked.
 */
const INVALID = 'local site setup offer is invalid or expired'

// `before` is there from the start, `gone` is removed next, and `after` is written once the
// packages were found in order. Only `after` can therefore lead to a sync. With a new hook the
// full inspection is refused and the second attempt, with `verificationOnly`, succeeds; with two
// lock files both fail, which leaves a `blockedReason` and no package manager.
test.each<[string, { before?: object; after?: object; gone?: string }, object | undefined]>([
  ['is whole', {}, undefined],
  ['was never installed', { gone: 'node_modules' }, INSTALL],
  ['does not name the editor', { before: { 'package.json': WITHOUT_EDITOR } }, ADD_EDITOR],
  ['has no dev server', { before: { 'package.json': { ...WITHOUT_EDITOR, scripts: {} } } }, undefined],
  ['has another lock file now', { after: { 'pnpm-lock.yaml': { importers: { '.': {} } } } }, SYNC],
  ['has a hook now', { after: { 'package.json': WITH_HOOK } }, { ...SYNC, verificationOnly: true }],
  [
    'has two lock files now',
    { after: { 'package-lock.json': {} } },
    { kind: SYNC.kind, blockedReason: expect.stringMatching(/^依赖同步需要唯一锁文件。/) },
  ],
])('a project that %s is offered what helps it', async (_state, { before = {}, after = {}, gone }, expected) => {
  const { service, account, root } = await testRunnableSite({ files: before })
  if (gone) rmSync(path.join(root, gone), { recursive: true })
  expect(await service.dependenciesPending(root)).toBe(false)
  writeFiles(root, { ...after })
  const setup = (await service.setupOfferForRoot(root))?.setup
  // 32 random bytes are 256 bits; at 6 bits a character, base64url needs 43 characters without
  // padding.
  const project = { token: expect.stringMatching(/^[\w-]{43}$/), root, projectName: path.basename(root) }
  expect(setup).toEqual(expected && { ...project, ...expected })
  // A blocked offer gets a fresh token that no list of offers knows, so confirming it fails like
  // any unknown one.
  if (setup && 'blockedReason' in setup) await expect(service.installDependencies(setup.token)).rejects.toThrow(INVALID)

  // Without an account the two kinds of offer differ: a sync throws and asks for a sign-in, while
  // an install is silently not offered.
  delete account.current
  const unsigned = service.setupOfferForRoot(root)
  if (Object.keys(after).length) await expect(unsigned).rejects.toThrow('请先登录，再同步站点依赖。')
  else expect(await unsigned).toBeUndefined()
})

posixTest('packages are installed once for each offer, and the project becomes a site', async () => {
  const { service, root, id } = await testRunnableSite()
  expect(await service.dependenciesPending(root)).toBe(false)
  // One more line break leaves the meaning of the lock file alone, but its content is no longer
  // what was found before.
  writeFiles(root, { 'pnpm-lock.yaml': `${readFileSync(path.join(root, 'pnpm-lock.yaml'), 'utf8')}\n` })
  rmSync(path.join(root, 'node_modules'), { recursive: true })
  const offer = async () => (await service.add(root)).setup!.token
  const oldest = await offer()
  const second = await offer()
  // With these 15 there have been 17 offers, and 16 are kept. Adding the 17th drops the first, so
  // `second` is now the oldest that still works.
  for (let more = 0; more < 15; more++) await offer()
  await expect(service.installDependencies(oldest)).rejects.toThrow(INVALID)

  const result = await service.installDependencies(second)
  expect(result).toMatchObject({ site: { id, root, runtime: { status: 'stopped' } }, configurationRequired: true })
  expect([await service.list(), await service.dependenciesPending(root)]).toEqual([[result.site], false])
  expect(await service.start(id)).toBe(true)
  // Taking an offer deletes its token, so a repeated confirmation can't install twice.
  await expect(service.installDependencies(second)).rejects.toThrow(INVALID)
})

/**
 * Has to name a system other than the one that runs the test, or the packages would count as
 * usable.
 */
const ELSEWHERE = process.platform === 'darwin' ? 'linux-x64' : 'darwin-arm64'

test.each([
  ['an install has left that was cut off', '.vlq-install/.gitignore'],
  ['npm has installed on another system', `node_modules/@rollup/rollup-${ELSEWHERE}/package.json`],
  ['pnpm has installed on another system', `node_modules/.pnpm/@esbuild+${ELSEWHERE}@0.27.0/package.json`],
])('what %s is not taken for packages', async (_case, sign) => {
  const { service, root, id } = await testRunnableSite()
  await service.add(root)
  // A leftover inside a package folder. It must be gone after the install, which shows that the
  // old packages were replaced and not just added to.
  const half = path.join(root, 'node_modules/astro/half-written.js')
  writeFiles(root, { [sign]: '*', 'node_modules/astro/half-written.js': '' })
  const { setup, issues } = (await service.setupOfferForSite(id))!
  // Astro is reported missing although its folder exists: one sign makes all of `node_modules`
  // count for nothing.
  expect({ setup, issues }).toMatchObject({
    setup: INSTALL,
    issues: ['astro-not-installed', 'visual-editor-not-installed'],
  })
  await service.installDependencies(setup.token)
  expect([existsSync(half), await service.setupOfferForSite(id)]).toEqual([false, undefined])
  // Nor is the mark of it committed into a repository that is made right then.
  const git = gitIn(root)
  // The repository is made after the install, so whatever keeps the mark out of Git can't depend
  // on a repository being there at that time.
  git('init', '--quiet')
  expect(git('ls-files', '--others', '--exclude-standard')).not.toContain('.vlq')
  expect(await service.start(id)).toBe(true)
})

test('the cause of a failed install is one that the user is told', async () => {
  const { service, manager, root } = await testRunnableSite()
  rmSync(path.join(root, 'node_modules'), { recursive: true })
  const cause = new LocalSiteInstallError('no room')
  vi.spyOn(manager, 'installDependencies').mockRejectedValueOnce(cause)
  const { setup } = await service.add(root)
  const told = new DependencySyncError(cause.message, { cause })
  // The rejection is turned into a value, so that the error can be compared as a whole, with its
  // cause.
  expect(await service.installDependencies(setup!.token).catch((failure) => failure)).toStrictEqual(told)
})

test('a project becomes a site only by the install that was offered', async () => {
  const editor = (version: string) => ({
    [`registry/${EDITOR_PACKAGE}/package.json`]: { name: EDITOR_PACKAGE, version },
  })
  const { service, account, root, id } = await testRunnableSite({ files: editor('2.0.0') })
  onTestFinished(() => void vi.useRealTimers())
  // `change` runs between the offer and its confirmation, which is where an offer can go stale.
  const install = async (change = () => {}) => {
    rmSync(path.join(root, 'node_modules'), { recursive: true, force: true })
    const { setup } = await service.add(root)
    change()
    return await service.installDependencies(setup!.token)
  }
  const now = Date.now()
  // Only the date is faked; real timers go on, as the install and `waitFor` may need them.
  vi.useFakeTimers({ toFake: ['Date'], now })
  // An offer lives 600,000 ms and is still good at exactly that age, so one more millisecond is
  // the first that is too late.
  await expect(install(() => vi.setSystemTime(now + 600_001))).rejects.toThrow(INVALID)
  const edit = () => writeFiles(root, { 'package.json': { ...MANIFEST, private: true } })
  await expect(install(edit)).rejects.toThrow('local site setup offer no longer matches the project')
  // The edited manifest is still there, but this offer was made from it and so matches. What fails
  // now is the editor, at 2.0.0.
  await expect(install()).rejects.toThrow('installed visual editor does not match the project lockfile')

  writeFiles(root, { ...editor('1.0.0'), 'package.json': MANIFEST })
  const away = `${root}/elsewhere`
  renameSync(path.join(root, 'registry'), away)
  // Not awaited: with the registry folder moved away, the install is still under way when the
  // account changes.
  const hanging = install()
  // Waits until the project is held. An earlier change of account would not meet a running
  // install.
  await vi.waitFor(() => expect(service.isEditorUpdating(root)).toBe(true))
  account.current = 'li'
  await expect(hanging).rejects.toThrow('local site setup account changed')
  expect(await service.list()).toEqual([])
  renameSync(away, path.join(root, 'registry'))
  // The account is still `li`, who now both gets the offer and confirms it.
  expect(await install()).toMatchObject({ site: { id } })
})

posixTest('a site is brought in line with its new lock file, and starts again', async () => {
  const { service, root, id, runtime } = await testRunnableSite()
  await service.add(root)
  await service.start(id)
  // Belongs to no package, so its absence later shows that the sync built the folder anew.
  const stray = path.join(root, 'node_modules/stray')
  writeFiles(root, { 'node_modules/stray': '' })
  const lock = path.join(root, 'pnpm-lock.yaml')
  writeFiles(root, { 'pnpm-lock.yaml': `${readFileSync(lock, 'utf8')}\n` })
  const { setup } = (await service.setupOfferForSite(id))!
  expect(setup).toMatchObject(SYNC)
  expect(await service.installDependencies(setup.token)).toMatchObject({ site: { id }, configurationRequired: true })
  expect([existsSync(stray), await service.dependenciesPending(root)]).toEqual([false, false])
  // A full sync leaves the server stopped; starting it again is a separate step.
  expect(await runtime()).toMatchObject({ status: 'stopped' })
  expect(await service.start(id)).toBe(true)
})

test('a site whose files were set back is mended also by adding it again', async () => {
  const { service, account, root, id } = await testRunnableSite()
  await service.add(root)
  expect(await service.dependenciesPending(root)).toBe(false)
  writeFiles(root, { 'pnpm-lock.yaml': `${readFileSync(path.join(root, 'pnpm-lock.yaml'), 'utf8')}\n` })
  rmSync(path.join(root, 'node_modules'), { recursive: true })
  delete account.current
  // Signed out, adding still tells the issues but offers nothing to confirm.
  expect(await service.add(root)).toEqual({ issues: ['astro-not-installed', 'visual-editor-not-installed'] })
  account.current = 'mei'
  const { setup, site } = await service.add(root)
  // The missing packages alone would call for an install, but the changed lock file comes first
  // and makes it a sync.
  expect([site, setup]).toEqual([undefined, expect.objectContaining(SYNC)])
  expect(await service.installDependencies(setup!.token)).toMatchObject({ site: { id } })
  expect((await service.add(root)).site).toMatchObject({ id })
})

test('a site whose record of packages is damaged opens again after a sync', async () => {
  const { service, root, id } = await testRunnableSite()
  await service.add(root)
  await service.dependenciesPending(root)
  // Valid JSON, but not a valid record.
  writeFileSync(service.packages.records.path(root), '{}')
  await expect(service.dependenciesPending(root)).rejects.toThrow('依赖同步记录无效，请先检查客户端状态文件。')
  // `arePending` passes the failure on, whereas `setupFor` takes it as pending work. That is why
  // the same record yields an offer here.
  const { setup } = (await service.setupOfferForSite(id))!
  expect(setup).toMatchObject(SYNC)
  await service.installDependencies(setup.token)
  expect([await service.dependenciesPending(root), await service.setupOfferForSite(id)]).toEqual([false, undefined])
})

posixTest('packages that the user has installed are only checked, and the site runs on', async () => {
  const { service, root, id, runtime } = await testRunnableSite()
  await service.add(root)
  await service.start(id)
  const lock = () => readFileSync(path.join(root, 'pnpm-lock.yaml'), 'utf8')
  writeFiles(root, { 'pnpm-lock.yaml': `${lock()}\n` })
  expect(await service.dependenciesPending(root)).toBe(true)
  // pnpm keeps a copy here of the lock file that it installed from. Making the two equal imitates
  // an install by the user, which the next question checks and puts on record.
  writeFiles(root, { 'node_modules/.pnpm/lock.yaml': lock() })
  expect(await service.dependenciesPending(root)).toBe(false)

  // What the new hook should have done can't be seen.
  writeFiles(root, { 'package.json': WITH_HOOK })
  const { setup } = (await service.setupOfferForSite(id))!
  expect(setup).toMatchObject({ verificationOnly: true })
  await service.installDependencies(setup.token)
  expect(await service.dependenciesPending(root)).toBe(false)
  // Unlike the full sync, a mere check leaves the server running.
  expect(await runtime()).toMatchObject({ status: 'running' })
})
