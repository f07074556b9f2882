import { spawn } from 'node:child_process'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as passes } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { sessionBus } from './dbus/bus.ts'
import { windowsProgram } from './windows-program.ts'

/** Hands an address to the system's default program for it. */
export async function openExternal(url: string): Promise<void> {
  await openWithSystem(new URL(url).href)
}

/** Opens a file or folder with its default program. Answers "" or why it could not. */
export async function openPath(target: string): Promise<string> {
  if (await isMissing(target)) return `There is no such file or folder: ${target}`
  try {
    await openWithSystem(path.resolve(target))
    return ''
  } catch (error) {
    return (error as Error).message
  }
}

/** A folder on a slow network may still come. */
async function isMissing(target: string): Promise<boolean> {
  const look = stat(target).then(
    () => false,
    ({ code }) => code === 'ENOENT' || code === 'ENOTDIR',
  )
  return await Promise.race([look, passes(PATIENCE_MS, false, { ref: false })])
}

/** Shows a file where it lies, selected where the file manager can do that. */
export async function revealFile(file: string): Promise<void> {
  if (process.platform === 'darwin') return await run('/usr/bin/open', ['-R', file])
  // The file manager exits with 1 although it has opened.
  if (process.platform === 'win32')
    return await run(windowsProgram('explorer.exe'), explorerSelection(file), true).catch(() => undefined)
  const bus = await sessionBus()
  const manager = {
    service: 'org.freedesktop.FileManager1',
    path: '/org/freedesktop/FileManager1',
    interface: 'org.freedesktop.FileManager1',
    member: 'ShowItems',
  }
  const shown = await bus?.call(manager, 'ass', [pathToFileURL(file).href], '').catch(() => undefined)
  if (!shown) await openWithSystem(path.dirname(file))
}

/** The file manager reads its command line by rules of its own: quotes around the whole of it would lead elsewhere. */
export function explorerSelection(file: string): string[] {
  return [`/select,"${path.win32.normalize(file)}"`]
}

export function beep() {
  if (process.platform === 'win32')
    spawn(windowsProgram('System32/rundll32.exe'), ['user32.dll,MessageBeep'], { stdio: 'ignore' }).on('error', ignore)
  else if (process.platform === 'darwin')
    spawn('/usr/bin/osascript', ['-e', 'beep'], { stdio: 'ignore' }).on('error', ignore)
  else spawn('canberra-gtk-play', ['--id=bell'], { stdio: 'ignore' }).on('error', ignore)
}

const ignore = () => undefined

const PATIENCE_MS = 2000

async function openWithSystem(target: string) {
  if (process.platform === 'darwin') await run('/usr/bin/open', [target])
  else if (process.platform === 'win32')
    await run(windowsProgram('System32/rundll32.exe'), ['url.dll,FileProtocolHandler', target])
  else await run('xdg-open', [target])
}

/** Programs that stay open have started well; those that can't open anything end soon, and say so. */
function run(program: string, args: string[], windowsVerbatimArguments = false): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true, windowsVerbatimArguments })
    const patience = setTimeout(resolve, PATIENCE_MS)
    child.once('error', (error) => {
      clearTimeout(patience)
      reject(error)
    })
    child.once('exit', (code) => {
      clearTimeout(patience)
      if (code) reject(new Error(`${program} could not open ${args.at(-1)} (code ${code})`))
      else resolve()
    })
    child.unref()
  })
}
