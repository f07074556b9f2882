/*
 * Runs real programs on the runtime in processes of their own and judges them by what they print
 * and how they end. `start` runs the shared program, whose lines of JSON are read one at a time,
 * so a test has to take them in the order they come. `output` runs a short script instead and
 * collects all its text. Each user-data folder lies in one temporary folder, and a name used twice
 * means a second start of the same application.
 */
import type { ChildProcess } from 'node:child_process'
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import net from 'node:net'
import { hostname, tmpdir } from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { afterAll, expect, test, vi } from 'vitest'
import { findChromium } from './browser/find.ts'
import { ARCHIVE_SEGMENT } from './constants.ts'

/**
 * The programs load lib/index.js and not the sources in src, so a change there shows here only
 * once lib has it.
 */
const RUNTIME = new URL('../lib/index.js', import.meta.url).href

/** Opens a window, tells what it hears, and does what later starts ask for. */
const PROGRAM = `
const { app, createWindow } = await import(${JSON.stringify(RUNTIME)})
const say = (...words) => process.stdout.write(JSON.stringify(words) + '\\n')
const [folder, wish] = process.argv.slice(2)
app.setPath('userData', folder)
for (const event of ['beforeQuit', 'willQuit']) app.on(event, () => say(event))
if (wish === undefined) process.on('exit', () => say('end'))
app.on('secondInstance', async ({ data }) => {
  say('second', data)
  if (data === 'relaunch') app.relaunch([process.argv[1], folder, 'successor'])
  if (data === 'quit') app.quit()
  else if (data !== 'look') await app.exit(data === 'relaunch' ? 0 : 3)
})
if (await app.requestSingleInstanceLock(wish)) {
  const window = createWindow()
  await window.page.load('data:text/html,<h1>Hello')
  say('window', process.pid, wish)
} else say('refused')
if (wish !== undefined && wish !== 'successor') await app.exit(0)
`

const folder = mkdtempSync(path.join(tmpdir(), 'webview-life-'))
const program = path.join(folder, 'program.mjs')
writeFileSync(program, PROGRAM)
const started: ChildProcess[] = []

// Processes have to go before the folder does. A SingletonLock anywhere below it means that a
// browser may still be writing there, so removal waits until none is left.
afterAll(async () => {
  for (const child of started) child.kill('SIGKILL')
  // Their browsers end a moment later, and write until then.
  const locks = () => readdirSync(folder, { recursive: true }).filter((file) => String(file).endsWith('SingletonLock'))
  await vi.waitFor(() => expect(locks()).toEqual([]))
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

/**
 * Without a wish the program stays and reports its end. With one it hands the wish to whoever has
 * the place and exits, except for `successor`, which stays too.
 */
function start(userData: string, ...wish: string[]) {
  const child = spawn(process.execPath, [program, path.join(folder, userData), ...wish], {
    env: { ...process.env, TMPDIR: folder },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  started.push(child)
  const lines = createInterface(child.stdout)[Symbol.asyncIterator]()
  // Listens from the beginning, as the exit may come long before a test asks for it. The signal is
  // null after an ordinary exit, so the code counts then.
  const ended = new Promise<unknown>((resolve) => child.once('exit', (code, signal) => resolve(signal ?? code)))
  const next = async (): Promise<unknown[]> => {
    const { value, done } = await lines.next()
    // Once the output has closed, every further call answers `ended` with the code or signal, so a
    // program that dies early fails a comparison instead of hanging the test.
    return done ? ['ended', await ended] : JSON.parse(value)
  }
  return { child, next, ended }
}

test('a second start hands over what it was given; quitting asks, tells and leaves nothing running', async () => {
  // Longer than the address of a socket may be.
  const one = 'eins '.repeat(20) + '一'.repeat(40)
  // The name takes 100 bytes for the Latin part and 40 times 3 for the rest. These 220 are too
  // many for a socket's address, but fit into the 255 that common file systems allow.
  const first = start(one)
  expect((await first.next())[0]).toBe('window')
  const second = start(one, 'look')
  expect(await second.next()).toEqual(['refused'])
  expect(await second.ended).toBe(0)
  expect(await first.next()).toEqual(['second', 'look'])

  start(one, 'quit')
  expect(await first.next()).toEqual(['second', 'quit'])
  expect(await first.next()).toEqual(['beforeQuit'])
  expect(await first.next()).toEqual(['willQuit'])
  expect(await first.ended).toBe(0)
  expect(existsSync(path.join(folder, one, 'browser', 'SingletonLock'))).toBe(false)
})

test('a relaunched application finds the place free, and ends with whoever started the first', async () => {
  const first = start('two')
  await first.next()
  start('two', 'relaunch')
  expect(await first.next()).toEqual(['second', 'relaunch'])
  expect(await first.next()).toEqual(['end'])
  // The successor writes to the output it inherited, so its line arrives through the first child's
  // reader. Its own pid tells it from the first process, which is still there although it has said
  // `end`.
  const [, pid, wish] = await first.next()
  expect([wish, pid !== first.child.pid]).toEqual(['successor', true])
  first.child.kill()
  expect(await first.ended).toBe('SIGTERM')
  // Signal 0 only asks whether the process exists. There is no waiting here: the successor must be
  // gone by the time the first has ended.
  expect(() => process.kill(pid as number, 0)).toThrow('ESRCH')
})

test('after a kill the next start takes over at once, whatever the old one left behind', async () => {
  const browser = path.join(folder, 'three', 'browser')
  mkdirSync(browser, { recursive: true })
  // From before a crash of the machine: the process has another owner by now.
  symlinkSync(`${hostname()}-${process.pid}`, path.join(browser, 'SingletonLock'))
  const first = start('three')
  await first.next()
  // A hand-over that breaks off has no line end, so it is never parsed. The instance must close
  // the connection without an answer and go on; `resume` reads the stream to its end, without
  // which no `close` would come.
  const cutOff = net.connect(path.join(folder, 'three', 'instance'))
  cutOff.end('{"arguments":["fir').resume()
  await once(cutOff, 'close')
  first.child.kill('SIGKILL')
  expect(await first.ended).toBe('SIGKILL')
  const next = start('three')
  expect((await next.next())[0]).toBe('window')
  next.child.kill('SIGTERM')
  expect(await next.ended).toBe('SIGTERM')
})

test.each([
  {
    missing: 'browser',
    env: { KVR_CHROMIUM: '/nowhere/chromium' },
    reason: 'KVR_CHROMIUM names no program: /nowhere/chromium',
  },
  { missing: 'display', env: { DISPLAY: ':9999' }, reason: 'The display :9999 does not answer' },
])('without a $missing the reason is one sentence', async ({ env, reason }) => {
  const userData = path.join(folder, 'four')
  // The script never exits by itself and even cancels quitting, yet `output` returns only after
  // the program's output has closed. So this also shows that a failed start ends the process. The
  // stack has to be the bare sentence, without a trace.
  const text = await output(
    `app.setPath('userData', ${JSON.stringify(userData)})
    app.on('beforeQuit', (event) => event.cancel())
    await app.whenReady().then(() => createWindow().page.load('about:blank')).catch((error) => say(error.stack))`,
    env,
  )
  expect(text).toBe(reason)
  // Both cases use this folder, and the second should find nothing of the first.
  rmSync(userData, { recursive: true, force: true })
})

test.skipIf(process.platform === 'win32')('a browser that never answers makes way, or ends with the rest', async () => {
  // Leaves its pid beside itself and then only sleeps. It can run no page, so an answer of
  // `complete` must come from another browser.
  const mute = path.join(folder, 'mute')
  writeFileSync(mute, '#!/bin/sh\necho $$ > "$0.pid"\nsleep 60', { mode: 0o755 })
  const startMute = (name: string, script: string, program = mute) =>
    output(`app.setPath('userData', ${JSON.stringify(path.join(folder, name))})\n${script}\nawait app.exit()`, {
      KVR_CHROMIUM: program,
    })
  const isThere = `process.getBuiltinModule('fs').existsSync(${JSON.stringify(`${mute}.pid`)})`
  // The same goes for one that stands still as soon as it has a window.
  const frozen = path.join(folder, 'frozen')
  // `exec` keeps the pid of the shell, so the file names the browser itself. The negative pid in
  // the script below stops its whole process group, which requires that the browser leads one.
  writeFileSync(frozen, `#!/bin/sh\necho $$ > "$0.pid"\nexec "${findChromium()}" "$@"`, { mode: 0o755 })
  // The first `runScript` makes sure that the browser is up and its pid written before it is
  // stopped. `gone` is set up earlier still, so that the event can't be missed.
  const freeze = `app.on('windowsClosed', () => {})
    const gone = new Promise((resolve) => app.once('childGone', resolve))
    const window = createWindow()
    await window.page.runScript('0')
    process.kill(-Number(process.getBuiltinModule('fs').readFileSync('${frozen}.pid', 'utf8')), 'SIGSTOP')
    await window.page.load('data:text/html,Tea').catch(() => say('lost, then '))
    await gone
    say(await createWindow().page.runScript('document.readyState'))`
  const ask = `say(await createWindow().page.runScript('document.readyState'))`
  const answers = [startMute('six', ask), startMute('eight', freeze, frozen)]
  expect(await Promise.all(answers)).toEqual(['complete', 'lost, then complete'])
  // Left by the first run. The next script waits for this file to appear and would otherwise go on
  // before its own browser had started.
  rmSync(`${mute}.pid`)

  // Exits while the browser has started but not answered. Each turn of the loop goes through
  // `setImmediate`, which lets the runtime do its work meanwhile.
  await startMute('seven', `createWindow()\nwhile (!${isThere}) await new Promise(setImmediate)`)
  const state = () =>
    spawnSync('ps', ['-o', 'stat=', '-p', readFileSync(`${mute}.pid`, 'utf8').trim()], { encoding: 'utf8' })
  // Nobody may have asked yet how it has ended.
  await vi.waitFor(() => expect(state().stdout).toMatch(/^(?:Z|$)/))
})

test.skipIf(process.platform !== 'linux')('pages are told which languages the user reads', async () => {
  const text = await output(
    `app.setPath('userData', ${JSON.stringify(path.join(folder, 'five'))})
    say(await createWindow().page.runScript('navigator.languages.join()') + ' ' + app.locale)
    await app.exit()`,
    { LANGUAGE: 'zh_CN:en', LANG: 'en_GB.UTF-8', LC_ALL: '' },
  )
  // LANGUAGE gives zh-CN and en, and LANG adds en-GB without its encoding. The first of them is
  // also the locale of the application.
  expect(text).toBe('zh-CN,en,en-GB zh-CN')
})

test('a packed application has the name of its build', () => {
  const packed = path.join(folder, ARCHIVE_SEGMENT)
  mkdirSync(packed)
  writeFileSync(path.join(packed, 'package.json'), '{ "name": "work", "productName": "Work-dev" }')
  const main = path.join(packed, 'main.mjs')
  writeFileSync(main, `process.stdout.write((await import(${JSON.stringify(RUNTIME)})).app.name)`)
  // The runtime lies outside this folder, so only the path of the main script leads to the
  // package.json. Its `productName` goes before its `name`.
  expect(spawnSync(process.execPath, [main], { encoding: 'utf8' }).stdout).toBe('Work-dev')
})

test('a session bus that never answers holds nothing up', async () => {
  const bus = path.join(folder, 'bus')
  // Accepts connections but never writes a byte, so the notification can fail only if the runtime
  // stops waiting.
  const server = net.createServer().listen(bus)
  const script = `showNotification({ title: 'a', body: 'b' }, undefined, () => { say('failed'); process.exit() })`
  expect(await output(script, { DBUS_SESSION_BUS_ADDRESS: `unix:path=${bus}` })).toBe('failed')
  server.close()
})

/** What a program says that uses the runtime. */
async function output(script: string, env: NodeJS.ProcessEnv): Promise<string> {
  const head = `
    const { app, createWindow, showNotification } = await import(${JSON.stringify(RUNTIME)})
    const say = (text) => process.stdout.write(text)`
  // The given variables come last and win over the inherited ones. These children are not in
  // `started`, so each script has to come to an end without help.
  const child = spawn(process.execPath, ['--input-type=module', '-e', `${head}\n${script}`], {
    env: { ...process.env, TMPDIR: folder, ...env },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let text = ''
  // Ends when the output closes, not at the first text, and the exit code is not looked at.
  for await (const part of child.stdout) text += part
  return text
}
