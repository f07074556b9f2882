/*
 * Drives the desktop plugin service through a real plugin context, with profile and mark files in
 * a test folder and a clock that the tests move by hand. A change takes two calls: a preview that
 * returns a confirmation id, and an execute that spends it and writes. The tests look at the
 * returned rows and errors and at the two mark files, one for the user's choices and one for those
 * of a recovery. Together they cover expiry, reuse, concurrent changes, targets that became
 * invalid, and disposal in the middle of a change.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import DesktopPluginsService, { type DesktopPluginsBootstrap } from './desktop-plugins.ts'
import { bundleMarkFiles } from './disabled-bundles.ts'

const REMOTE = 'kvr-plugin-velquarin-remote'
/**
 * Builds a mark file with a single profile entry, which is why reading the marks back looks only
 * at the first one.
 */
const marked = (...disabledBundles: string[]) => ({ version: 1, profiles: [{ profileName: 'work', disabledBundles }] })

/** A running profile with these bundles, and a clock that stands still until it is moved. */
async function running(
  bundles: string[],
  { user = [], recovered = [] }: { user?: string[]; recovered?: string[] } = {},
) {
  // An empty list makes the spread a number, which adds no key, so that mark file does not exist
  // at the start.
  const folder = testFolder({
    'home/profiles/work/package.json': { kvr: { profile: { bundles } } },
    ...(user.length && { 'data/plugin-management/state.json': marked(...user) }),
    ...(recovered.length && { 'data/startup-recovery/state.json': marked(...recovered) }),
  })
  const clock = { now: Date.parse('2030-01-02T03:04:05.678Z') }
  const installLog = { knownManifest: '' }
  const bootstrap: DesktopPluginsBootstrap = {
    profileName: 'work',
    homeDir: path.join(folder, 'home'),
    userData: path.join(folder, 'data'),
    installAnchor: path.join(folder, 'package.json'),
    installRecovery: {
      // Stands in for the install log: it reads the manifest only after the work is done, so
      // `knownManifest` shows what the rewrite left. It stays empty when a change does not come
      // through here.
      async rewriteProfile(work) {
        const result = await work()
        installLog.knownManifest = readFileSync(path.join(folder, 'home/profiles/work/package.json'), 'utf8')
        return result
      },
    },
    // Read anew at each call, so moving `clock.now` takes effect in the running service.
    now: () => clock.now,
  }
  const ctx = new Context()
  ctx.logger.exporter({ export() {} })
  const fiber = await ctx.plugin(DesktopPluginsService, bootstrap)
  const plugins = ctx.desktopPlugins
  // Ids are looked up from the current rows; a name that is not listed makes this throw.
  const idOf = (name: string) => plugins.list().find((row) => row.packageName === name)!.bundleId
  // Undefined stands for both a missing file and a file without profile entries, so the tests do
  // not depend on which of them is left.
  const marksIn = (file: string) =>
    existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).profiles[0]?.disabledBundles : undefined
  const [own, recovery] = bundleMarkFiles(bootstrap.userData)
  const marks = () => ({ user: marksIn(own), recovery: marksIn(recovery) })
  return { plugins, fiber, clock, bootstrap, installLog, idOf, marks }
}

/**
 * One error covers an expired, a used, a displaced and a mismatched confirmation; a caller cannot
 * tell them apart.
 */
const expired = { code: 'preview-expired', message: 'The Desktop plugin confirmation expired or was already used.' }

test('a bundle is switched off and on in two steps, each of which counts once', async () => {
  const { plugins, idOf, marks } = await running(['y', 'kvr-plugin-browser', 'x'])
  const rows = plugins.list()
  expect(rows).toEqual([
    { packageName: 'y', status: 'active', mutable: true, bundleId: expect.stringMatching(/^bundle_[\w-]{32}$/) },
    { packageName: 'kvr-plugin-browser', status: 'active', mutable: false, bundleId: expect.any(String) },
    { packageName: 'x', status: 'active', mutable: true, bundleId: expect.any(String) },
  ])
  expect(new Set(rows.map((row) => row.bundleId)).size).toBe(3)

  const preview = plugins.previewDisable(rows[2]!.bundleId)
  // The 43 characters are 32 random bytes in base64url without padding. The clock stands at
  // 03:04:05.678, and 300,000 ms later is 03:09:05.678.
  expect(preview).toEqual({
    previewId: expect.stringMatching(/^disable_[\w-]{43}$/),
    profileName: 'work',
    packageName: 'x',
    expiresAt: '2030-01-02T03:09:05.678Z',
  })
  // A preview alone must not write a mark.
  expect(marks().user).toBeUndefined()
  expect(await plugins.executeDisable(preview.previewId)).toEqual({ packageName: 'x' })
  // The id was spent by the first call, so the same one is refused although no time has passed.
  await expect(plugins.executeDisable(preview.previewId)).rejects.toMatchObject(expired)
  expect(marks().user).toEqual(['x'])
  // Order and ids stay the same over a change; only the status differs.
  expect(plugins.list()).toEqual([rows[0], rows[1], { ...rows[2], status: 'disabled' }])
  expect([plugins.isDisabled('x'), plugins.isDisabled('y')]).toEqual([true, false])

  await plugins.executeEnable(plugins.previewEnable(idOf('x')).previewId)
  expect(marks().user).toBeUndefined()
})

test('what a recovery switched off is switched on in its own file, after the mark of the user', async () => {
  const { plugins, idOf, marks } = await running(['x', 'y', REMOTE], {
    user: ['x'],
    recovered: ['gone', REMOTE, 'x', 'y'],
  })
  // `gone` is reported although the profile does not list it, while the remote bundle is left out
  // although the recovery file marks it.
  expect(plugins.disabledPackageNames()).toEqual(['gone', 'x', 'y'])
  const enable = (name: string) => plugins.executeEnable(plugins.previewEnable(idOf(name)).previewId)
  await enable('y')
  // `y` was marked only by the recovery, so just that file changes, and the marks beside it stay.
  expect(marks()).toEqual({ user: ['x'], recovery: ['gone', REMOTE, 'x'] })
  await enable('x')
  // `x` is marked in both files. The first enable takes away the user's mark only, so `x` is still
  // disabled and can be enabled once more.
  expect(marks()).toEqual({ user: undefined, recovery: ['gone', REMOTE, 'x'] })
  await enable('x')
  expect(marks().recovery).toEqual(['gone', REMOTE])
})

test('remote control is on while the profile lists it, which the log of an earlier install follows', async () => {
  const { plugins, idOf, installLog } = await running([REMOTE, 'x'], { user: [REMOTE] })
  // The user's file marks the remote bundle, yet it counts as active because the manifest lists
  // it.
  expect(() => plugins.previewEnable(idOf(REMOTE))).toThrow(expect.objectContaining({ code: 'already-active' }))
  await plugins.executeDisable(plugins.previewDisable(idOf(REMOTE)).previewId)
  // Disabling it removes it from the manifest instead of adding a mark, so its row disappears as
  // well.
  expect(plugins.list().map((row) => row.packageName)).toEqual(['x'])
  // The captured text already lacks the bundle, which shows that the manifest was rewritten inside
  // `rewriteProfile`.
  expect(JSON.parse(installLog.knownManifest)).toEqual({ kvr: { profile: { bundles: ['x'] } } })
})

test('a confirmation holds for five minutes, for its own action, and while it is among the last 256', async () => {
  const { plugins, idOf, clock, marks } = await running(['x', 'y'], { user: ['y'] })
  const old = plugins.previewDisable(idOf('x')).previewId
  // Exactly the lifetime: a confirmation must end later than now, so at 300,000 ms it is already
  // void.
  clock.now += 300_000
  await expect(plugins.executeDisable(old)).rejects.toMatchObject(expired)

  const enable = plugins.previewEnable(idOf('y')).previewId
  // An id from an enable preview must not carry out a disable.
  await expect(plugins.executeDisable(enable)).rejects.toMatchObject(expired)
  const [first, second] = Array.from({ length: 256 }, () => plugins.previewDisable(idOf('x')).previewId)
  await expect(plugins.executeEnable(enable)).rejects.toMatchObject(expired)
  // This is the 257th preview in a row with 256 places, so the first of them has to make room and
  // the second becomes the oldest.
  plugins.previewDisable(idOf('x'))
  await expect(plugins.executeDisable(first!)).rejects.toMatchObject(expired)
  // One millisecond before the end of the lifetime, the second one still works.
  clock.now += 299_999
  await plugins.executeDisable(second!)
  expect(marks().user).toEqual(['x', 'y'])
})

test('one change runs at a time; the refused one can be confirmed again', async () => {
  const { plugins, idOf, marks } = await running(['x', 'y'], { user: ['y'] })
  const disable = plugins.previewDisable(idOf('x')).previewId
  const enable = plugins.previewEnable(idOf('y')).previewId
  // Not awaited, so this change is still running when the next one is tried.
  const first = plugins.executeDisable(disable)
  await expect(plugins.executeEnable(enable)).rejects.toMatchObject({
    code: 'persistence-failed',
    message: 'Another Desktop plugin change is already running.',
  })
  // The refusal came before the confirmation was spent, so the same `enable` id works once the
  // first change is done.
  await first
  await plugins.executeEnable(enable)
  expect(marks().user).toEqual(['x'])
})

test('what makes no sense is refused, also when it came to be so after the preview', async () => {
  const { plugins, idOf, bootstrap, marks } = await running(['x', 'y', 'kvr-plugin-browser'], { user: ['y'] })
  const browser = idOf('kvr-plugin-browser')
  // Previews and queries throw at once instead of rejecting, so the call is wrapped in a function.
  // The message is compared only where one is given.
  const refused = (change: () => unknown, code: string, message?: string) =>
    expect(change).toThrow(expect.objectContaining({ code, ...(message && { message }) }))
  refused(() => plugins.previewDisable('x'), 'invalid-target')
  // Has the shape of a bundle id but belongs to no row; the call before it passes a package name
  // where an id is expected.
  refused(() => plugins.previewDisable(`bundle_${'a'.repeat(32)}`), 'invalid-target')
  refused(() => plugins.previewDisable(browser), 'immutable-target', 'This Desktop bundle cannot be disabled.')
  refused(() => plugins.previewEnable(browser), 'immutable-target', 'This Desktop bundle cannot be enabled.')
  refused(() => plugins.previewDisable(idOf('y')), 'already-disabled')
  refused(() => plugins.previewEnable(idOf('x')), 'already-active')
  refused(() => plugins.isDisabled('X y'), 'invalid-target', 'The Desktop plugin package name is invalid.')

  // Both previews are valid when made. The second fails only on execution, which shows that the
  // status is checked again there.
  const twice = [plugins.previewDisable(idOf('x')), plugins.previewDisable(idOf('x'))]
  await plugins.executeDisable(twice[0]!.previewId)
  await expect(plugins.executeDisable(twice[1]!.previewId)).rejects.toMatchObject({ code: 'already-disabled' })

  const late = plugins.previewEnable(idOf('x')).previewId
  const manifest = path.join(bootstrap.homeDir, 'profiles/work/package.json')
  // An empty manifest lists no bundles, so the target of the waiting confirmation is gone. The
  // marks must stay at `x` and `y`.
  writeFileSync(manifest, '{}')
  await expect(plugins.executeEnable(late)).rejects.toMatchObject({ code: 'invalid-target' })
  expect(marks().user).toEqual(['x', 'y'])
})

test('after its generation the service does nothing, not even what waits for a file', async () => {
  const { plugins, fiber, idOf, bootstrap, marks } = await running(['x'], { user: ['y'] })
  const { previewId } = plugins.previewDisable(idOf('x'))
  // The test holds the lock of the user's mark file, so the change has to wait for it while the
  // service is disposed.
  const waiting = await withFileLock(bundleMarkFiles(bootstrap.userData)[0], async () => {
    const change = plugins.executeDisable(previewId)
    await fiber.dispose()
    // Wrapped in an object, because an async function that returns the bare promise would wait for
    // it. The change needs the lock that is released only after this function ends, so neither
    // would finish.
    return { change }
  })
  await expect(waiting.change).rejects.toMatchObject({
    code: 'persistence-failed',
    message: 'Unable to persist the Desktop plugin change.',
  })
  // The change got its turn at the lock after disposal and must not have added `x`.
  expect(marks().user).toEqual(['y'])
  const disposed = 'kvr-plugin-desktop: desktopPlugins service disposed'
  // `x` is not a valid bundle id, but the disposal error has to come before any check of the
  // target.
  for (const call of [() => plugins.list(), () => plugins.disabledPackageNames(), () => plugins.previewEnable('x')]) {
    expect(call).toThrow(disposed)
  }
  await expect(plugins.executeEnable(previewId)).rejects.toThrow(disposed)
})

// Each row spoils one field of an otherwise valid bootstrap. `/a\0b` is absolute, so it is the NUL
// that must be caught there.
test.each([
  [{ profileName: '..' }, /profile name/],
  [{ homeDir: 'home' }, 'Vantrel home must be an absolute path without NUL'],
  [{ userData: '/a\0b' }, 'user data directory must be an absolute path without NUL'],
  [{ installAnchor: '' }, 'install anchor must be an absolute path without NUL'],
])('a launcher that passes %j is refused', async (wrong, message) => {
  const { bootstrap } = await running([])
  const ctx = new Context()
  expect(() => new DesktopPluginsService(ctx, { ...bootstrap, ...wrong })).toThrow(message)
  // A constructor that throws must not leave a service registered in the context.
  expect(ctx.get('desktopPlugins')).toBeUndefined()
})
