import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { packageFile } from '../../common/package-paths.ts'

/**
 * The program that drives the user's own browser. An application that is started from a desktop doesn't have the
 * search path of the login shell, so the usual places are looked through too.
 */
export function resolveTabwrightCommand(
  environment: NodeJS.ProcessEnv = process.env,
  resourcesPath?: string,
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): string {
  const isWindows = platform === 'win32'
  const rules = isWindows ? path.win32 : path.posix
  const name = isWindows ? 'twk.exe' : 'twk'

  const chosen = (environment.VLQ_TABWRIGHT_COMMAND ?? environment.TABWRIGHT_COMMAND)?.trim()
  if (chosen) return chosen
  if (resourcesPath) return rules.join(resourcesPath, 'tabwright', arch, name)
  const development = packageFile('.local', 'tabwright', platform, arch, name)
  if (isFile(development)) return development

  const hostHome = environment.KVR_HOME?.trim()
  const managed = hostHome && rules.join(hostHome, 'tabwright', 'bin', name)
  const searched = (environment.PATH ?? '')
    .split(rules.delimiter)
    .map((entry) => entry.trim().replace(/^"|"$/g, ''))
    .filter(Boolean)
    .map((folder) => rules.join(folder, name))
  const usual = [
    rules.join(environment.HOME || homedir(), '.local', 'bin', name),
    // On Windows anybody could make these.
    ...(isWindows ? [] : ['/opt/homebrew/bin/twk', '/usr/local/bin/twk']),
  ]
  const found = [managed, ...searched, ...usual].find((file) => file && isFile(file))
  // The managed one may be installed while the application runs, and is found then.
  return found || managed || name
}

function isFile(file: string): boolean {
  try {
    return statSync(file).isFile()
  } catch {
    return false
  }
}
