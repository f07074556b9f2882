import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Context } from '@kestrove-ai/ravlin'
import type { Page, Window } from 'desktop-webview'
import executable from 'desktop-webview/executable'
import { onTestFinished, vi } from 'vitest'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))

const probe = pathToFileURL(path.join(root, 'tests', 'window-probe.mjs')).href

interface Inside {
  ctx: Context
  page(): Page | undefined
  windows(): Window[]
}

/** A user's machine: a home of its own, with a probe in every profile that the desktop starts. */
export function machine(environment: NodeJS.ProcessEnv = {}) {
  const home = mkdtempSync(path.join(tmpdir(), 'velquarin-desktop-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  const config = process.platform === 'win32' ? home : path.join(home, 'config')
  const userData = path.join(config, 'Velquarin-dev')
  const hostHome = path.join(userData, 'kvr-home')
  mkdirSync(hostHome, { recursive: true })
  writeFileSync(path.join(hostHome, 'ravlin.patch.yml'), JSON.stringify([{ insert: [{ id: 'probe', name: probe }] }]))
  const env = {
    ...process.env,
    HOME: home,
    USERPROFILE: home,
    XDG_CONFIG_HOME: config,
    KVR_HOME: '',
    // The developer who runs the tests may have the real one, and a browser that it steers.
    TABWRIGHT_COMMAND: path.join(home, 'no-twk'),
    ...environment,
  }
  return {
    home,
    hostHome,
    userData,
    start: (more: NodeJS.ProcessEnv = {}, program = 'main.js') => startDesktop({ ...env, ...more }, program),
  }
}

export const hasScreen = existsSync('/usr/bin/Xvfb')

/** A screen without a monitor, by the name that programs know it by. */
export async function startScreen(): Promise<string> {
  const screen = spawn('Xvfb', ['-displayfd', '1'], { stdio: ['ignore', 'pipe', 'ignore'] })
  onTestFinished(() => void screen.kill())
  const [number] = await once(screen.stdout, 'data')
  return `:${String(number).trim()}`
}

export const hasSession = hasScreen && ['xfwm4', 'xfce4-panel'].every((name) => existsSync(`/usr/bin/${name}`))

/** A desktop as people have it: with a window manager, a tray and notifications. Answers how programs find it. */
export async function startSession(): Promise<{ DISPLAY: string; DBUS_SESSION_BUS_ADDRESS: string }> {
  const DISPLAY = await startScreen()
  const home = mkdtempSync(path.join(tmpdir(), 'velquarin-session-'))
  // The tray comes last.
  const ping = 'dbus-send --print-reply --dest=org.kde.StatusNotifierWatcher / org.freedesktop.DBus.Peer.Ping'
  const programs = `xfwm4 & xfce4-panel & until ${ping}; do sleep 0.1; done; echo "$DBUS_SESSION_BUS_ADDRESS" >&3; wait`
  const session = spawn('dbus-run-session', ['--', 'sh', '-c', programs], {
    env: { ...process.env, DISPLAY, HOME: home, XDG_CONFIG_HOME: home, XDG_CACHE_HOME: home },
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    detached: true,
  })
  onTestFinished(async () => {
    process.kill(-session.pid!)
    await once(session, 'exit')
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  })
  const [address] = await once(session.stdio[3]!, 'data')
  return { DISPLAY, DBUS_SESSION_BUS_ADDRESS: String(address).trim() }
}

export type Desktop = Awaited<ReturnType<typeof startDesktop>>

/** Presses a button of the window's page as soon as it is there and can be pressed. */
export const press = (desktop: Desktop, label: string, within = 'body') =>
  vi.waitFor(async () => {
    const source = `{
      const button = [...document.querySelectorAll('${within} button:not(:disabled, [aria-disabled])')]
        .find(({ ariaLabel, innerText }) => [ariaLabel, innerText].includes(${JSON.stringify(label)}))
      button?.focus()
      button?.click()
      !!button
    }`
    const isPressed = await desktop.run(({ page }, script) => page()!.runScript(script), source)
    if (!isPressed) throw new Error(`nothing to press is called ${label}`)
  })

/** Drags files of the system to the middle of the element and lets go. */
export const drop = (desktop: Desktop, selector: string, ...files: string[]) =>
  desktop.run(
    async ({ page }, selector, files) => {
      const { debugger: input } = page()!
      const at = await page()!.runScript<{ x: number; y: number }>(
        `{ const { x, y, width, height } = document.querySelector('${selector}').getBoundingClientRect();
          ({ x: x + width / 2, y: y + height / 2 }) }`,
      )
      if (!input.attached) await input.attach()
      for (const type of ['dragEnter', 'dragOver', 'drop'])
        await input.send('Input.dispatchDragEvent', { type, ...at, data: { items: [], files, dragOperationsMask: 1 } })
    },
    selector,
    files,
  )

async function startDesktop(env: NodeJS.ProcessEnv, program: string) {
  const child = spawn(executable, ['--import', probe, path.resolve(root, 'lib', program)], {
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream!.on('data', (data) => (output += data))
  const exited = new Promise<number | null>((resolve) => child.once('exit', resolve))
  const ended = new Promise<void>((resolve) => child.once('close', () => resolve()))
  onTestFinished(async () => {
    // In order: a browser that outlives the application would write into the home that is removed next.
    child.kill()
    const patienceEnds = setTimeout(() => child.kill('SIGKILL'), 8000)
    await exited
    clearTimeout(patienceEnds)
  })
  const waiting = new Map<number, (answer: { value?: unknown; error?: string }) => void>()
  const probed = new Promise<void>((resolve) => waiting.set(0, () => resolve()))
  child.on('message', (answer: { id: number; value?: unknown; error?: string }) => waiting.get(answer.id)?.(answer))
  const gone = exited.then((code) => {
    throw new Error(`the desktop ended with ${code}:\n${output}`)
  })
  gone.catch(() => undefined)

  let last = 0
  return {
    output: () => output,
    /** Leaves the output unread from now on, as when a terminal closes. */
    stopReading() {
      child.stdout!.destroy()
      child.stderr!.destroy()
    },
    /** Settles when the host loads its plugins; the window is still to come. */
    booting: () => Promise.race([probed, gone]),
    exited,
    /** Settles when every process that took over the output has ended too. */
    ended,
    /** Settles when the start has been committed. */
    async healthy() {
      await Promise.race([gone, this.says('healthy start')])
    },
    async says(text: string) {
      await vi.waitFor(() => {
        if (!output.includes(text)) throw new Error(output)
      })
    },
    /** Runs a function inside the main process; it sees nothing but its arguments. */
    async run<Args extends unknown[], Value>(
      work: (inside: Inside, ...args: Args) => Value,
      ...args: Args
    ): Promise<Awaited<Value>> {
      last += 1
      const id = last
      const answered = new Promise<{ value?: unknown; error?: string }>((resolve) => waiting.set(id, resolve))
      child.send({ id, source: work.toString(), args })
      const { value, error } = await Promise.race([answered, gone])
      if (error) throw new Error(`${error}\n${output}`)
      return value as Awaited<Value>
    },
    /** The desktop starts nothing else that lasts. */
    killBrowser(signal: NodeJS.Signals = 'SIGKILL') {
      const children = readFileSync(`/proc/${child.pid}/task/${child.pid}/children`, 'utf8')
      for (const pid of children.trim().split(' ')) process.kill(Number(pid), signal)
    },
    async stop(signal: NodeJS.Signals = 'SIGTERM') {
      child.kill(signal)
      return exited
    },
  }
}
