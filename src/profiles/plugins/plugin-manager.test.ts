/*
 * Drives the plugin manager on a temporary profile and checks both the result it returns and what
 * is left on disk. The bundle list, the mark files and the child process are real, while the
 * package manager is a small script that a test writes as pnpm.mjs and the install log is a fake
 * that notes its calls in `steps`. The tests build on one setup function, whose folder serves as
 * home and as user data at once. The table of notices needs no manager, since it calls the summary
 * function directly.
 */
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { PluginChange } from '@kestrove-ai/kvr-plugin-manager'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { bundleMarkFiles } from './disabled-bundles.ts'
import type { PluginInstallLog } from './plugin-changes.ts'
import DesktopPluginManager, { summarizePluginChange } from './plugin-manager.ts'

/**
 * Both names have to match the constants in product-bundles.ts. The manager shows the first as a
 * part of the product that can be switched, and hides and refuses the second.
 */
const REMOTE = 'kvr-plugin-velquarin-remote'
const LEGACY_REMOTE = '@farline/kvr-bridge-next'
/**
 * Content of a mark file for the one profile "work", so marked('x', 'y') says that x and y stay
 * off there. Both mark files take this shape.
 */
const marked = (...disabledBundles: string[]) => ({ version: 1, profiles: [{ profileName: 'work', disabledBundles }] })

/** The manager on a profile with these bundles, beside a loader with rows of these modules. */
async function managing(bundles: string[], modules: string[] = []) {
  const folder = testFolder({ 'profiles/work/package.json': { kvr: { profile: { bundles } } } })
  const dir = path.join(folder, 'profiles/work')
  // Reads the manifest from disk at each call, so a test sees what was really written and not what
  // the manager remembers.
  const listed = (): string[] => JSON.parse(readFileSync(path.join(dir, 'package.json'), 'utf8')).kvr.profile.bundles
  const ctx = new Context()
  // Node itself runs the script, which works in the profile's directory and finds the requested
  // target as its last argument. A test that installs or removes has to write pnpm.mjs first.
  const packageManager = { command: process.execPath, args: [path.join(folder, 'pnpm.mjs')], env: {} }
  ctx.provide('profileContext', { dir, home: folder, packageManager } as never)
  // Registered before the first plugin loads, so the context is disposed of even when the rest of
  // the setup throws.
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(LocalSubprocessRuntime)
  const manifest = { kvr: { bundle: {} } }
  // Any name counts as an installed package with a bundle, so names such as x and y need no files
  // in node_modules.
  ctx.provide('pluginPackages', { packageOf: (name: string) => ({ name, dir: folder, manifest }) } as never)
  // Row ids follow the order of the modules: the first becomes row0, the second row1.
  const entries = modules.map((name, index) => ({ id: `row${index}`, options: { id: `row${index}`, name } }))
  ctx.provide('loader', { entries } as never)
  const [statePath, recoveryStatePath] = bundleMarkFiles(folder)
  const known: string[][] = []
  const steps: string[] = []
  const step = (name: string) => async () => void steps.push(name)
  const installRecovery: PluginInstallLog = {
    // The log is free until a seal is noted. A first install therefore begins a transaction, and
    // one that follows a sealed install goes on without a second begin.
    isFree: async () => !steps.includes('seal'),
    begin: async () => step('begin')().then(() => ({ transactionId: 'one' })),
    seal: step('seal'),
    takeBack: step('take back'),
    // Notes the bundle list after the work is done but before the caller gets its result, which
    // shows what a log could record at that moment.
    async rewriteProfile(work) {
      const result = await work()
      known.push(listed())
      return result
    },
  }
  // Noted under a name of its own because it isn't part of the log: a failed removal restores
  // packages without any step of the log.
  const restorePackages = step('packages')
  const profile = { profileName: 'work', profileDir: dir, userData: folder, installRecovery, restorePackages }
  // Has to be provided before the manager is loaded, as the manager names this service among those
  // it injects.
  ctx.provide('desktopPluginState', profile)
  await ctx.plugin(DesktopPluginManager)
  return { folder, dir, manager: ctx.pluginManager, listed, known, steps, statePath, recoveryStatePath }
}

/**
 * Collects console warnings instead of printing them. The array is filled later, so call this
 * before the code that warns.
 */
function warnings(): string[] {
  const texts: string[] = []
  const warn = vi.spyOn(console, 'warn').mockImplementation((text) => void texts.push(text))
  onTestFinished(() => warn.mockRestore())
  return texts
}

test("the product's own parts are out of reach", async () => {
  // The first three rows stay changeable: x is an ordinary package, and the other two are files
  // that yield no package name. The last three are the remote part, a base bundle, and a name
  // whose capital letter fails the package name pattern.
  const modules = ['x/plugin', './own.mjs', 'file:///own.mjs', `${REMOTE}/row`, 'kvr-plugin-browser', 'Odd']
  const { manager, listed } = await managing(['kvr-plugin-browser', LEGACY_REMOTE, REMOTE, 'x'], modules)
  // Four bundles go in and two come out, since the browser bundle and the legacy remote are
  // filtered away.
  expect(await manager.listBundles()).toMatchObject([
    { name: REMOTE, official: true, installed: false, removable: false, enabled: true },
    { name: 'x', enabled: true },
  ])
  expect(await manager.readBundleDetail(REMOTE, 'en')).toEqual({ status: 'none' })
  const rows = await manager.listPlugins()
  expect(rows.slice(0, 3).map((row) => [row.patchId, row.readOnlyReason])).toEqual([
    ['row0', undefined],
    ['row1', undefined],
    ['row2', undefined],
  ])
  for (const row of rows.slice(3)) {
    // Without a patchId there is nothing to pass to setPluginEnabled, so the row can only be
    // looked at.
    expect(row).not.toHaveProperty('patchId')
    expect(row.readOnlyReason).toBe('management-required')
  }

  const refusal = { changed: false, application: 'failed', stage: 'enable', error: { code: 'management-required' } }
  // A base bundle is refused only when switched off, the legacy remote in both directions.
  for (const [target, enabled] of [
    ['kvr-plugin-browser', false],
    [LEGACY_REMOTE, false],
    [LEGACY_REMOTE, true],
  ] as const) {
    expect(await manager.setBundleEnabled(target, enabled)).toEqual({ ...refusal, target, enabled })
  }
  expect(listed()).toHaveLength(4)
  // The current remote may be switched off although its row is read-only, and a base bundle may be
  // switched on. The one leaves the list and the other joins its end.
  await manager.setBundleEnabled(REMOTE, false)
  expect(await manager.setBundleEnabled('kvr-plugin-knowledge', true)).toMatchObject({ changed: true })
  expect(listed()).toEqual(['kvr-plugin-browser', LEGACY_REMOTE, 'x', 'kvr-plugin-knowledge'])
})

test('a bundle that is switched on loses the marks that would keep it from loading', async () => {
  const { folder, manager, statePath, recoveryStatePath } = await managing(['x', 'y'])
  writeFiles(folder, { 'plugin-management/state.json': marked('x', 'y'), 'startup-recovery/state.json': marked('x') })
  const shown = async () => (await manager.listBundles()).map((entry) => entry.enabled)
  // x is off because of the recovery's mark. y is marked only in the plugin management file, which
  // doesn't count here because no desktopPlugins service is provided.
  expect(await shown()).toEqual([false, true])

  const result = { stage: 'enable', target: 'x', enabled: true }
  // The profile listed x all along, so `changed` is true only because a mark was taken back. The
  // same call below finds no mark and reports false.
  expect(await manager.setBundleEnabled('x', true)).toEqual({ ...result, changed: true, application: 'restart' })
  expect(JSON.parse(readFileSync(statePath, 'utf8'))).toEqual(marked('y'))
  // x was the only mark of this profile in the recovery file, so the whole profile entry goes
  // rather than staying with an empty list.
  expect(JSON.parse(readFileSync(recoveryStatePath, 'utf8')).profiles).toEqual([])
  expect(await shown()).toEqual([true, true])
  expect(await manager.setBundleEnabled('x', true)).toMatchObject({ changed: false, application: 'restart' })

  // Taking back marks now throws, and the manager turns that into a failed result although the
  // profile's list itself was in order.
  writeFiles(folder, { 'startup-recovery/state.json': 'damaged' })
  expect(await manager.setBundleEnabled('x', true)).toEqual({
    ...result,
    changed: false,
    application: 'failed',
    error: { code: 'enable-failed', diagnostic: 'Unable to persist the Desktop plugin change.' },
  })
})

test('a bundle that is installed anew loses its marks too', async () => {
  const { folder, manager, statePath, recoveryStatePath } = await managing(['x'])
  writeFiles(folder, {
    'plugin-management/state.json': marked('x', 'y'),
    'startup-recovery/state.json': marked('x'),
    'pnpm.mjs': `import { writeFileSync } from 'node:fs'
      if (process.argv.at(-1) === 'y') process.exit(1)
      writeFileSync('package.json', JSON.stringify({ dependencies: { x: '1.0.0' }, kvr: { profile: { bundles: ['x'] } } }))`,
  })
  // Marks go only after a successful install, so a failed one has to leave both entries as they
  // were.
  expect(await manager.install('y')).toMatchObject({ application: 'failed' })
  expect(JSON.parse(readFileSync(statePath, 'utf8'))).toEqual(marked('x', 'y'))
  expect(await manager.install('x@1.0.0')).toMatchObject({ changed: true, application: 'restart' })
  expect(JSON.parse(readFileSync(statePath, 'utf8'))).toEqual(marked('y'))
  expect(JSON.parse(readFileSync(recoveryStatePath, 'utf8')).profiles).toEqual([])
})

test('packages come and go as a whole, and the next start verifies what came', async () => {
  const { folder, dir, manager, steps } = await managing(['x'])
  const manifest = () => readFileSync(path.join(dir, 'package.json'), 'utf8')
  const change = (exitCode: number) =>
    writeFiles(folder, {
      'pnpm.mjs': `import { writeFileSync } from 'node:fs'
        writeFileSync('package.json', JSON.stringify({ dependencies: { y: process.argv.at(-1) }, kvr: { profile: { bundles: [] } } }))
        writeFileSync('pnpm-lock.yaml', 'new')
        process.exit(${exitCode})`,
    })
  // Kept as text, so the later comparison also notices a manifest that was rewritten with the same
  // content but other formatting.
  const before = manifest()
  change(1)
  expect(await manager.install('y')).toMatchObject({ application: 'failed', error: { code: 'install-failed' } })
  // Emptying the array lets the next check see the steps of its own change only.
  expect(steps.splice(0)).toEqual(['begin', 'take back', 'packages'])
  expect(await manager.remove('x')).toMatchObject({ application: 'failed', error: { code: 'remove-failed' } })
  expect(steps.splice(0)).toEqual(['packages'])
  // The script wrote both files before it failed. The manifest has to return as it was, and the
  // lock file, which didn't exist before, has to go.
  expect([manifest(), existsSync(path.join(dir, 'pnpm-lock.yaml'))]).toEqual([before, false])

  change(0)
  expect(await manager.install('y@1')).toMatchObject({ changed: true, application: 'restart' })
  // The next start verifies both, and takes both back.
  expect(await manager.install('y@2')).toMatchObject({ changed: true, application: 'restart' })
  expect(steps).toEqual(['begin', 'seal'])
  expect(manifest()).toContain('y@2')
})

test('a change that fails takes nothing back of what another one does meanwhile', async () => {
  const { folder, dir, manager, steps } = await managing(['x'])
  writeFiles(folder, {
    'pnpm.mjs': `import { readFileSync, writeFileSync } from 'node:fs'
      import { setTimeout } from 'node:timers/promises'
      const target = process.argv.at(-1)
      const manifest = JSON.parse(readFileSync('package.json', 'utf8'))
      writeFileSync('package.json', JSON.stringify({ ...manifest, dependencies: { ...manifest.dependencies, [target]: '1' } }))
      await setTimeout(200)
      process.exit(Number(target === 'typo'))`,
  })
  // The script holds each change open for 200 ms. If two overlapped, the one that fails would
  // restore a manifest read before the other wrote, and y or z would be lost.
  const changes = [manager.remove('typo'), manager.install('y'), manager.install('z'), manager.install('typo')]
  const outcomes = (await Promise.all(changes)).map(({ application }) => application)
  expect(outcomes).toEqual(['failed', 'restart', 'restart', 'failed'])
  const { dependencies } = JSON.parse(readFileSync(path.join(dir, 'package.json'), 'utf8'))
  expect(Object.keys(dependencies).sort()).toEqual(['y', 'z'])
  // Only the first successful install is sealed, because the log is no longer free when the next
  // one comes.
  expect(steps.filter((step) => step === 'seal')).toHaveLength(1)
})

test('no plugin comes in by a name with which nobody could switch it off', async () => {
  const { folder, dir, manager, listed, steps } = await managing(['x'])
  // The package has to exist with a bundle in its manifest, since it is as a package of plugins
  // that the name is refused.
  writeFiles(dir, { 'node_modules/Odd/package.json': { kvr: { bundle: {} } } })
  writeFiles(folder, {
    'pnpm.mjs': `import { writeFileSync } from 'node:fs'
      writeFileSync('package.json', JSON.stringify({ dependencies: { Odd: '1.0.0' }, kvr: { profile: { bundles: ['x'] } } }))`,
  })
  const diagnostic = `A package of plugins can't be called "Odd".`
  expect(await manager.install('Odd')).toMatchObject({ changed: false, application: 'failed', error: { diagnostic } })
  // The package manager succeeds here, so the install is already sealed when the name is refused.
  // The seal has to be followed by a full take-back.
  expect([listed(), steps]).toEqual([['x'], ['begin', 'seal', 'take back', 'packages']])
})

test('the log of an earlier install knows which bundles are switched', async () => {
  const { manager, known } = await managing(['x', 'y'])
  await manager.setBundleEnabled('x', false)
  await manager.setBundleEnabled('x', true)
  // A bundle that is switched on again joins the end of the list, so x and y have changed places.
  expect(known).toEqual([['y'], ['y', 'x']])
})

const secret = 'a1b2c3d4e5f6a1b2c3d4e5f6a1b2c3d4'
/**
 * 50 times 5 characters less the last blank makes 249, well above the limit of 200.
 */
const long = 'word '.repeat(50).trim()

// An undefined third column means that the diagnostic passes unchanged. "at once" survives because
// no bracket or line number follows it. The long line is cut to 197 characters and an ellipsis.
// The 200 characters start at index 1 so that neither end is a blank, which trimming would remove.
test.each([
  ['a short line', 'it broke at once', undefined],
  ['lines', 'it broke\r\n  badly ', 'it broke badly'],
  ['a stack', 'Error: it broke\n    at run (/a/b.js:1:2)\n    at c', 'Error: it broke'],
  ['a stack without places', 'it broke\n\tat Object.run\nmore', 'it broke'],
  ['a stack in one line', 'it broke   at run (/a/b.js:1:2) at c', 'it broke'],
  ['a place in one line', 'it broke at /a/b.js:1:2', 'it broke'],
  ['a long line', long, `${long.slice(0, 197)}…`],
  ['200 characters', long.slice(1, 201), undefined],
  ['a secret', `no ${secret}`, 'no a1b****'],
])('a notice tells the gist of %s', (_name, diagnostic, brief) => {
  const texts = warnings()
  const result: PluginChange = {
    changed: true,
    application: 'failed',
    stage: 'enable',
    target: 'x',
    error: { code: 'odd', diagnostic },
  }
  const summary = summarizePluginChange(result)
  // The very same object comes back when there is nothing to shorten, hence toBe and not toEqual.
  if (brief === undefined) expect(summary).toBe(result)
  else expect(summary).toEqual({ ...result, error: { code: 'odd', diagnostic: brief } })
  // The warning keeps line breaks and stack, but the secret is masked there as well.
  const full = `[desktop-plugin-manager] ${diagnostic.replace(secret, 'a1b****')}`
  expect(texts).toEqual(brief === undefined ? [] : [full])
})

test('a plugin that fails to switch gives a notice too', async () => {
  const texts = warnings()
  const { manager } = await managing([])
  expect(await manager.setPluginEnabled('none', true)).toMatchObject({
    error: { diagnostic: "Error: none can't be switched" },
  })
  // The notice ends before the first stack frame, while the warning still holds the frames on
  // lines of their own.
  expect(texts).toEqual([expect.stringMatching(/^\[desktop-plugin-manager\] Error: none can't be switched\n {4}at /)])
})
