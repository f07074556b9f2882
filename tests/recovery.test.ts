/*
 * Breaks profiles, settings and plugins of real desktops and checks how the application recovers,
 * through the settings page, the recovery window or the next start. Most tests need a healthy
 * start first, because that is what a later restore goes back to. They then write a fault to disk,
 * start again and judge by the exit code, the output and the files left behind. Tests that click
 * in the recovery window need a screen; without one, a start that has to ask ends with exit code
 * 1.
 */
import { spawnSync } from 'node:child_process'
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeFiles } from '../src/common/test-folder.ts'
import { type Desktop, hasScreen, machine, startScreen } from './desktop.ts'

test('the settings page brings the profile back as it last started well, without loss of what came later', async () => {
  const { start, hostHome, userData } = machine()
  const profile = path.join(hostHome, 'profiles', 'desktop')
  const read = (name: string) => readFileSync(path.join(profile, name), 'utf8')
  const desktop = await start()
  await desktop.healthy()
  const before = read('package.json')
  // Still valid JSON, but no longer what the healthy start saw. The patch file below is new
  // altogether, so the restore meets both a changed and an added file.
  writeFileSync(path.join(profile, 'package.json'), before.replace('"private"', '"planned": true, "private"'))
  writeFileSync(path.join(profile, 'ravlin.patch.yml'), '- id: planned\n  disabled: true\n')

  const status = await desktop.run(({ page }) => {
    const request = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' }
    const script = `fetch('/api/desktop/profiles/rollback', ${JSON.stringify(request)}).then(({ status }) => status)`
    return page()!.runScript(script)
  })
  // 202 only says that the request was accepted. The restore itself shows in the exit, the output
  // and the files.
  expect(status).toBe(202)
  expect(await desktop.exited).toBe(0)
  await desktop.ended
  expect(desktop.output()).toContain('Last healthy configuration restored')
  expect(desktop.output()).toContain('started anew')
  expect(read('package.json')).toBe(before)
  // Sorted, so that the second path is the patch file, whose text is checked below.
  const aside = globSync(path.join(userData, 'health-snapshots/*/changed-*/*')).sort()
  expect(aside.map((file) => path.basename(file))).toEqual(['package.json', 'ravlin.patch.yml'])
  expect(readFileSync(aside[1]!, 'utf8')).toContain('planned')
})

test('a restore that died with the application is finished by the next start', async () => {
  const { start, hostHome, userData } = machine()
  const first = await start()
  await first.healthy()
  await first.stop()
  const [latest] = globSync(path.join(userData, 'health-snapshots/*/latest'))
  // What a restore leaves when the process dies midway: a marker beside the snapshot that still
  // says unfinished.
  const marker = {
    version: 1,
    failureGeneration: 'manual-1',
    attemptedAt: '2027-01-01T00:00:00.000Z',
    unfinished: true,
  }
  writeFileSync(path.join(latest!, 'restore-marker.json'), JSON.stringify(marker), { mode: 0o600 })
  const manifest = path.join(hostHome, 'profiles', 'desktop', 'package.json')
  const before = readFileSync(manifest, 'utf8')
  // Not JSON, like a file whose writing was cut off. The next start can become healthy only if it
  // puts the manifest back before it needs it.
  writeFileSync(manifest, 'half')

  const next = await start()
  await next.healthy()
  expect(readFileSync(manifest, 'utf8')).toBe(before)
})

/** Activates a control of the recovery window, as soon as it is there. */
async function press(desktop: Desktop, control: string) {
  // The window and its controls appear some time after the start, so this repeats until the
  // clicked link has given its text.
  await vi.waitFor(async () => {
    const label = await desktop.run(async ({ windows }, control) => {
      const recovery = windows().find(({ title, visible }) => visible && title === 'Velquarin Recovery')
      // The braces keep `link` local, so a repeated run in the same page does not declare it
      // twice. The selector stands between single quotes and therefore must not contain any.
      const press = `{ const link = document.querySelector('${control}'); link?.click(); link?.innerText }`
      return await recovery?.page.runScript<string>(press)
    }, control)
    expect(label).toBeTruthy()
  })
}

test.skipIf(!hasScreen).each([
  {
    fault: 'ends every start',
    source: 'process.exit()',
    error: 'broken: a plugin has called process.exit()',
    way: 'switched off',
    steps: ['li [href*=preview-disable]', '[href*=confirm-disable]'],
  },
  {
    fault: 'breaks every start',
    source: `export function apply() { throw new Error('broken as ever') }`,
    error: 'broken as ever',
    way: 'taken back with all that came since the last good start',
    steps: ['[href*=last-known-good]'],
  },
])('a plugin that $fault is $way in the recovery window', async ({ source, error, steps }) => {
  // This good start comes before the plugin is added, so the last good state does not know of it.
  const { start, hostHome } = machine()
  const first = await start()
  await first.healthy()
  await first.stop()
  const profile = path.join(hostHome, 'profiles', 'desktop')
  const manifest = JSON.parse(readFileSync(path.join(profile, 'package.json'), 'utf8'))
  manifest.kvr.profile.bundles.push('broken')
  const broken = {
    'package.json': { name: 'broken', type: 'module', exports: './index.js', kvr: { bundle: { patch: 'rows.yml' } } },
    'index.js': source,
    'rows.yml': '- insert: [{ id: broken, name: broken }]',
  }
  writeFiles(profile, { 'package.json': manifest })
  writeFiles(path.join(profile, 'node_modules', 'broken'), broken)

  const failing = await start({ DISPLAY: await startScreen() })
  // The order matters: where there are two steps, the second control confirms what the first one
  // has asked for.
  for (const step of steps) await press(failing, step)
  // It stands out once something was changed.
  await press(failing, '[data-variant=default] + [href$=restart]')
  expect(await failing.exited).toBe(0)
  await failing.ended
  expect(failing.output()).toContain(error)
  expect(failing.output()).toContain('started anew')
  // The failing start accounts for the one mention. A second would mean that the restarted
  // application had loaded the plugin again.
  expect(failing.output().match(/startup composition .*"broken"/g)).toHaveLength(1)
})

test.skipIf(!hasScreen)('a mistake in what every profile starts with is set aside in the recovery window', async () => {
  const { start, hostHome } = machine()
  // An unclosed list, which no YAML parser accepts.
  writeFiles(hostHome, { 'settings.yaml': 'a: [' })
  const failing = await start({ DISPLAY: await startScreen() })
  await press(failing, '[href$="set-file-aside?name=settings.yaml"]')
  await press(failing, '[data-variant=default] + [href$=restart]')
  expect(await failing.exited).toBe(0)
  await failing.ended
  expect(failing.output()).toContain('started anew')
  // The file is renamed and not deleted, so the user's text survives the recovery.
  const [aside] = globSync(path.join(hostHome, 'settings.yaml.aside-*'))
  expect(readFileSync(aside!, 'utf8')).toBe('a: [')
})

test('whatever a plugin does to the process, the next start tells of it; its removal settles the question', async () => {
  const { start, home, hostHome } = machine()
  const first = await start()
  await first.healthy()
  await first.stop()
  // Runs the built command line from lib, which must exist before this test. HOME and KVR_HOME
  // point it at the test's machine instead of the developer's own, and its stderr becomes the
  // message if it fails.
  const plugin = (...args: string[]) => {
    const cli = path.join(import.meta.dirname, '../lib/desktop-cli.js')
    const env = { ...process.env, HOME: home, KVR_HOME: hostHome }
    const { status, stderr } = spawnSync(process.execPath, [cli, 'plugin', '--profile', 'desktop', ...args], { env })
    expect(status, String(stderr)).toBe(0)
  }
  // Later steps rewrite index.js in this folder without adding the plugin again, and count on the
  // next start loading the new text.
  const add = (source: string, name = 'deadly') => {
    writeFiles(path.join(home, name), {
      'package.json': { name, type: 'module', exports: './index.js', kvr: { bundle: { patch: 'rows.yml' } } },
      'index.js': source,
      'rows.yml': [{ insert: [{ id: name, name }] }],
    })
    plugin('add', path.join(home, name))
  }
  // Nobody can answer here, so the start puts its question in the output and exits with 1 instead
  // of becoming healthy.
  const isAskedAbout = async (failure: string | RegExp) => {
    const asking = await start()
    expect(await asking.exited).toBe(1)
    expect(asking.output()).toMatch(failure)
  }

  // Throwing makes the start fail, and undoing the effect then kills the process before it can
  // finish its own handling. The throw is on the third line of this source, which is the
  // index.js:3 expected below.
  add(`export function apply(ctx) {
    ctx.effect(() => () => process.kill(process.pid, 'SIGKILL'))
    throw new Error('as ever')
  }`)
  // A process that a signal has ended has no exit code, hence null.
  expect(await (await start()).exited).toBe(null)
  // It stays until the user has decided.
  for (let time = 0; time < 2; time += 1) await isAskedAbout(/as ever\n.*deadly\/index\.js:3[\s\S]*recovery choice/)
  plugin('remove', 'deadly')
  const mended = await start()
  await mended.healthy()
  await mended.stop()

  add('')
  writeFiles(path.join(home, 'deadly'), { 'index.js': 'export function apply() {}' })
  const sound = await start()
  await sound.healthy()
  await sound.stop()
  // Now the process dies while the module is evaluated, before there is any `apply` to call, so no
  // error can be caught and told.
  writeFiles(path.join(home, 'deadly'), { 'index.js': 'process.abort()' })
  expect(await (await start()).exited).toBe(null)
  await isAskedAbout('ended while it loaded deadly')
  writeFiles(path.join(home, 'deadly'), {
    'index.js': 'export function apply() { setTimeout(process.abort, 5000) }',
  })
  const short = await start()
  await short.healthy()
  // Added while the application runs, so it had no part in the start that is about to end. The
  // question that follows has to speak of deadly.
  add('export function apply() {}', 'untried')
  expect(await short.exited).toBe(null)
  await isAskedAbout('moments after its last start, with deadly')
  // Nothing is removed this time: once the code is harmless, the next start becomes healthy.
  writeFiles(path.join(home, 'deadly'), { 'index.js': 'export function apply() {}' })
  await (await start()).healthy()
})

test('a plugin that only a patch file names cannot end the application without a word', async () => {
  const { start, home, hostHome } = machine()
  // Left alone, process.exit() would end with 0 and say nothing. Exit code 1 and the plugin's name
  // in the output show that the call was intercepted.
  writeFiles(home, { 'mine.js': 'process.exit()' })
  writeFiles(hostHome, { 'ravlin.patch.yml': [{ insert: [{ id: 'mine', name: path.join(home, 'mine.js') }] }] })
  const failing = await start()
  expect(await failing.exited).toBe(1)
  expect(failing.output()).toContain('mine: a plugin has called process.exit()')
})

test('where a plugin has broken what the recovery needs, the next start asks', async () => {
  const { start, home, hostHome } = machine()
  // Replaces the global URL with an empty class before it throws, so code that builds addresses
  // afterwards gets objects without any. The question must still arrive, with the plugin's own
  // error and not a later one.
  const source = `export function apply() { globalThis.URL = class {}; throw new Error('odd') }`
  writeFiles(home, { 'mine.js': source })
  writeFiles(hostHome, { 'ravlin.patch.yml': [{ insert: [{ id: 'mine', name: path.join(home, 'mine.js') }] }] })
  const failing = await start()
  expect(await failing.exited).toBe(1)
  await failing.ended
  expect(failing.output()).toMatch(/could not be shown[\s\S]*Choose a recovery action\n.*mine: odd/)
})

test('a plugin that empties the window some time after a good start is named, but not while nobody looks', async () => {
  // On a display, the windows of other tests would take the focus.
  const { start, hostHome } = machine({ DISPLAY: '', WAYLAND_DISPLAY: '' })
  const manifest = {
    name: 'late',
    exports: { './client': { default: './client.js' }, './package.json': './package.json' },
    kvr: { client: { platform: 'web', inject: [] } },
  }
  // The client part empties the body two seconds after it was applied, since replaceChildren
  // without arguments removes every child.
  writeFiles(hostHome, {
    'profiles/desktop/package.json': { kvr: { profile: { bundles: [] } } },
    'profiles/desktop/ravlin.patch.yml': '- insert: [{ id: late, name: late }]',
    'profiles/desktop/node_modules/late/package.json': manifest,
    'profiles/desktop/node_modules/late/client.js': `__ModuleLoader__.load({ id: 'late', factory: () => ({
      apply: () => setTimeout(() => document.body.replaceChildren(), 2000),
    }) })`,
  })
  const desktop = await start()
  await desktop.healthy()
  // The window is closed before its page crashes, so the loss happens out of sight. Page.crash is
  // not awaited, because the renderer that would answer is gone.
  await desktop.run(async ({ windows }) => {
    const [window] = windows()
    window!.close()
    await window!.page.debugger.attach()
    window!.page.debugger.send('Page.crash').catch(() => undefined)
  })
  await desktop.says('renderer process gone')
  expect(desktop.output()).not.toContain('The reason may be')
  // Only when the window is shown again may the plugin be named.
  await desktop.run(({ ctx }) => ctx.get('desktopRuntime')!.show())
  await desktop.says('The reason may be late')
})

test('a host that hangs is left behind: the next start asks what follows', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => {
    // Its cleanup returns a promise that never settles, so an orderly shutdown would wait forever.
    ctx.effect(() => () => new Promise<void>(() => undefined))
    // Rejected from a timer, so the error belongs to no call that could catch it and reaches the
    // process as an unhandled rejection.
    setTimeout(() => Promise.reject(new Error('stray')))
  })
  expect(await desktop.exited).toBe(1)
  await desktop.ended
  expect(desktop.output()).toMatch(/could not start\n[\s\S]*stray/)
  expect(desktop.output()).not.toContain('started anew')
})
