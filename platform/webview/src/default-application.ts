/*
 * Finds the program that opens addresses of a given scheme by asking the system's own tools. macOS
 * answers directly through a script, Windows through two registry lookups, and Linux through the
 * name of a desktop entry, whose `Exec` line is then resolved along the PATH. Each way runs its
 * programs through `ask`, which tests can replace. The result is undefined when nothing is found.
 */
import { execFile } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { windowsProgram } from './windows-program.ts'

type Ask = (program: string, args: string[]) => Promise<string>

/** The program, or on macOS the bundle, with which the system opens addresses like this one. */
export async function defaultApplicationPath(
  url: string,
  platform = process.platform,
  ask: Ask = answerOf,
): Promise<string | undefined> {
  const scheme = new URL(url).protocol.slice(0, -1)
  if (platform === 'darwin') return (await ask('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MAC, url])) || undefined
  return platform === 'win32' ? await onWindows(scheme, ask) : await onLinux(scheme, ask)
}

async function answerOf(program: string, args: string[]): Promise<string> {
  // Rejects when the program is missing, fails, or takes longer than ten seconds.
  const { stdout } = await promisify(execFile)(program, args, { timeout: 10_000, windowsHide: true })
  return stdout.trim()
}

const MAC = `
ObjC.import('AppKit')
function run([url]) {
  const application = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(url))
  return application.isNil() ? '' : application.path.js
}`

async function onWindows(scheme: string, ask: Ask): Promise<string | undefined> {
  const choices = 'HKCU\\Software\\Microsoft\\Windows\\Shell\\Associations\\UrlAssociations'
  // A missing key makes reg.exe fail, which counts as no value here, so that the next step can
  // fall back.
  const read = async (key: string, value: string[]) =>
    /REG_(?:EXPAND_)?SZ\s+(.+)/
      .exec(await ask(windowsProgram('System32/reg.exe'), ['query', key, ...value]).catch(() => ''))?.[1]
      ?.trim()
  const chosen = (await read(`${choices}\\${scheme}\\UserChoice`, ['/v', 'ProgId'])) ?? scheme
  const command = await read(`HKCR\\${chosen}\\shell\\open\\command`, ['/ve'])
  // Takes everything up to the first `.exe`, so a path with spaces stays whole even without
  // quotes, and the arguments fall away.
  const program = /^"?(.+?\.exe)\b/i.exec(command ?? '')?.[1]
  // A variable that isn't set stays as it is written.
  return program?.replace(/%([^%]+)%/g, (name, variable) => process.env[variable] ?? name)
}

async function onLinux(scheme: string, ask: Ask): Promise<string | undefined> {
  const entry = await ask('xdg-mime', ['query', 'default', `x-scheme-handler/${scheme}`])
  const { XDG_DATA_HOME, XDG_DATA_DIRS, PATH = '' } = process.env
  const folders = [
    XDG_DATA_HOME || path.join(homedir(), '.local/share'),
    ...(XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':'),
  ]
  // The user's own folder comes first and so wins over those of the system.
  const file = folders.map((folder) => path.join(folder, 'applications', entry)).find((place) => existsSync(place))
  const [, quoted, plain] = (entry && file && /^Exec=(?:"([^"]+)"|(\S+))/m.exec(readFileSync(file, 'utf8'))) || []
  const program = quoted ?? plain
  // A bare name such as `browser` still has to be looked up on the PATH.
  if (!program || path.isAbsolute(program)) return program
  return PATH.split(':')
    .map((folder) => path.join(folder, program))
    .find((place) => existsSync(place))
}
