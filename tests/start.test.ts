/*
 * Starts the whole application as separate processes and judges it from outside, by exit code,
 * output and log files. A test takes start and its folders from machine(), so it can put damage in
 * place before a start, and two starts from one machine() meet in the same user data. A function
 * given to run is turned into source and rebuilt in the main process, so it sees only ctx, page
 * and windows and the arguments passed along, not the test's variables. Each test that calls run
 * awaits healthy first.
 */
import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { lockInstance } from '../platform/webview/src/instance-lock.ts'
import { writeFiles } from '../src/common/test-folder.ts'
import { hasScreen, machine, startScreen } from './desktop.ts'

test('an interrupted start ends in order, and says nothing of a failure', async () => {
  const desktop = await machine().start()
  await desktop.booting()
  // A process ended by a signal reports 128 plus its number, and SIGINT is 2, hence 130. The
  // signal follows booting, not healthy, so it meets an unfinished start.
  expect(await desktop.stop('SIGINT')).toBe(130)
  expect(desktop.output()).not.toMatch(/Error|could not start/)
})

test('a browser that ends at once fails the start', async () => {
  // Both programs end at once with a failure code; Windows has no /bin/false, so where.exe without
  // arguments does the same there.
  const desktop = await machine().start({ KVR_CHROMIUM: process.platform === 'win32' ? 'where.exe' : '/bin/false' })
  expect(await desktop.exited).toBe(1)
  expect(desktop.output()).toContain('child process gone (type: browser, reason: abnormal-exit')
})

// Each key is a path below the user data. In the first two rows a plain file lies where a folder
// is needed, '{{' is not valid YAML, and the last row parses but names a plugin that is not
// installed.
test.each([
  { stage: 'runtime-bootstrap', damage: { 'runtime-commands': 'no folder' } },
  { stage: 'profile-selection', damage: { 'profile-selection': 'no folder' } },
  { stage: 'profile-composition', damage: { 'kvr-home/settings.yaml': '{{' } },
  { stage: 'host-boot', damage: { 'kvr-home/ravlin.patch.yml': '[{ insert: [{ id: bad, name: not-installed }] }]' } },
])('a failure in $stage ends the start in its recovery, and leaves the way free for the next', async (failure) => {
  const { start, userData } = machine()
  writeFiles(userData, failure.damage)
  const failed = await start()
  expect(await failed.exited).toBe(1)
  expect(failed.output()).toContain(`could not start`)
  expect(failed.output()).toContain(`(${failure.stage})`)
  // The next start uses the same user data and would meet the damage again. Without force, rmSync
  // throws when a file is missing, so this also shows that the failed start did not remove it.
  for (const name of Object.keys(failure.damage)) rmSync(path.join(userData, name))
  await (await start()).healthy()
})

test('without log files, what the host logs reaches the terminal, but no secret does', async () => {
  const { start, userData } = machine()
  // A plain file takes the place of the logs folder, so no log file can be created in it.
  writeFiles(userData, { logs: 'no folder' })
  const desktop = await start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => ctx.logger.error('password=hunter2'))
  // Waiting for the masked line first gives the next check its meaning: before the line is
  // printed, the secret would be absent anyway.
  await desktop.says('password=****')
  expect(desktop.output()).not.toContain('hunter2')
})

test('an uncaught error ends the application in its recovery', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  // The timer lets run get its answer first, and leaves the rejection with nobody to catch it. A
  // promise returned from here would be caught by the probe and sent back as an ordinary error.
  await desktop.run(() => void setTimeout(() => Promise.reject(new Error('stray'))))
  expect(await desktop.exited).toBe(1)
  expect(desktop.output()).toMatch(/could not start\n[\s\S]*stray/)
})

test('a page whose plugin fails ends the start, although it never finishes loading', async () => {
  const { start, hostHome, userData } = machine()
  const broken = path.join(hostHome, 'profiles', 'desktop', 'node_modules', 'broken-page')
  mkdirSync(broken, { recursive: true })
  const manifest = {
    name: 'broken-page',
    version: '1.0.0',
    type: 'module',
    exports: { '.': './index.js', './client': { default: './client.js' }, './package.json': './package.json' },
    kvr: { client: { platform: 'web', inject: [] } },
  }
  writeFileSync(path.join(broken, 'package.json'), JSON.stringify(manifest))
  // The handler's promise never settles, so a request for /never stays open for as long as the
  // page lives.
  writeFileSync(
    path.join(broken, 'index.js'),
    `export const inject = ['webServer']
    export function apply(ctx) {
      const never = { kind: 'exact', path: '/never', handler: () => new Promise(() => undefined) }
      ctx.effect(() => ctx.webServer.register(never))
    }`,
  )
  // The order matters: the image is appended before the throw, so its pending request already
  // holds back the page's load event when the plugin fails. A start that waited for that event
  // alone would hang here.
  writeFileSync(
    path.join(broken, 'client.js'),
    `__ModuleLoader__.load({ id: 'broken-page', factory: () => ({ apply() {
      document.body.append(Object.assign(new Image(), { src: '/never' }))
      throw new Error('page trouble')
    } }) })`,
  )
  const patch = path.join(hostHome, 'ravlin.patch.yml')
  const rows = [{ insert: [{ id: 'broken-page', name: 'broken-page' }] }]
  // The patch is read and written as JSON, which YAML also accepts. The rows already there are
  // kept, and the new one goes last.
  writeFileSync(patch, JSON.stringify([...JSON.parse(readFileSync(patch, 'utf8')), ...rows]))

  const desktop = await start()
  expect(await desktop.exited).toBe(1)
  expect(desktop.output()).toContain('Renderer entries did not activate: broken-page.')
  const logs = globSync(path.join(userData, 'logs', '*.error.log')).map((file) => readFileSync(file, 'utf8'))
  expect(logs.join()).toContain('renderer boot failed')
  // A masked token passes, since an asterisk follows the equals sign; any other character there
  // means that a token leaked into the logs or the output.
  expect(logs.join() + desktop.output()).not.toMatch(/kvr-token=[^*]/)
})

test('another port restarts the application, which begins when the first process has ended', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => ctx.get('settings')!.update('desktop-shell', { port: 0 }))
  expect(await desktop.exited).toBe(0)
  // The line checked next comes from the second process, which has no test connected, so the probe
  // prints it and quits. It may arrive after the first process has exited, hence this second wait.
  await desktop.ended
  expect(desktop.output()).toContain('started anew')
})

test.each([
  { end: 'happens', signal: undefined, code: 0 },
  { end: 'is taken back by an interrupt', signal: 'SIGINT' as const, code: 130 },
])('a restart that waits for a plugin which never stops $end', async ({ signal, code }) => {
  const desktop = await machine().start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => {
    // The cleanup returns a promise that never settles, so the first row passes only if the
    // restart goes ahead without it. In the second row SIGINT arrives during that wait.
    ctx.effect(() => () => new Promise<void>(() => undefined))
    void ctx.get('desktopRuntime')!.requestRestart()
  })
  if (signal) await desktop.stop(signal)
  expect(await desktop.exited).toBe(code)
  await desktop.ended
  // Code 0 must come with a second process, code 130 without one.
  expect(desktop.output().includes('started anew')).toBe(code === 0)
})

test('a start while the application ends waits for its end, and is one of its own', async () => {
  const { start } = machine()
  const desktop = await start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => {
    // The cleanup takes a second, which keeps the first process ending while the next start is
    // already under way.
    ctx.effect(() => () => new Promise((resolve) => setTimeout(resolve, 1000)))
    ctx.get('desktopRuntime')!.requestQuit(0)
  })
  await (await start()).healthy()
  expect(await desktop.exited).toBe(0)
})

test.skipIf(process.platform === 'win32')(
  'a browser that ends for good is told of, and ends the application',
  async () => {
    const desktop = await machine().start()
    await desktop.healthy()
    await desktop.run(() => {
      // The running browser is not touched by this. Only an attempt to launch another one, after
      // the kill, reads the variable and finds no program.
      process.env.KVR_CHROMIUM = '/nowhere'
    })
    desktop.killBrowser()
    expect(await desktop.exited).toBe(1)
    expect(desktop.output()).toMatch(/could not start\n[\s\S]*KVR_CHROMIUM names no program/)
  },
)

test.runIf(hasScreen)('an application that no display shows makes way for a start on one', async () => {
  const { start } = machine()
  const hidden = await start()
  await hidden.healthy()
  const shown = await start({ DISPLAY: await startScreen() })
  await shown.healthy()
  expect(await hidden.exited).toBe(0)
})

test('an application whose files were replaced says that there is a newer version, once', async () => {
  const { start, userData } = machine()
  const desktop = await start()
  await desktop.healthy()
  // Calls the lock from the test's own process, on the same user data, as a second start with the
  // given build time would.
  const startAgain = (builtAt: number) =>
    lockInstance(userData, { arguments: [], workingDirectory: '/', data: { builtAt } }, () => undefined)
  // One hour back, 3,600,000 ms, is older than the running application and must stay silent; the
  // two calls with the present time are newer.
  await startAgain(Date.now() - 3_600_000)
  expect(desktop.output()).not.toContain('newer version')
  await startAgain(Date.now())
  await startAgain(Date.now())
  await desktop.says('There is a newer version of Velquarin.')
  // Splitting gives one part more than there are matches, so two parts mean that the message came
  // once although two newer starts asked.
  expect(desktop.output().split('There is a newer version')).toHaveLength(2)
})

test('the launcher passes a termination on, and the exit code back', async () => {
  const { start, hostHome } = machine()
  rmSync(path.join(hostHome, 'ravlin.patch.yml'))
  const launcher = await start({}, 'bin.js')
  await launcher.says('healthy start')
  // SIGTERM is 15, and 128 + 15 = 143, which is 8f in hexadecimal, as the launcher's own line
  // prints it.
  expect(await launcher.stop()).toBe(143)
  expect(launcher.output()).toContain('exited (exitCode: 143 / 0x0000008f)')
})
