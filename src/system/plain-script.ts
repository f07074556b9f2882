import { fileURLToPath } from 'node:url'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import runtimeExecutable from 'desktop-webview/executable'
import { launcherCopyOf } from '../common/launcher-copy.ts'

const isDesktops = process.execPath === runtimeExecutable || launcherCopyOf(process.execPath) !== undefined

/** This process's own program when that is the desktop's, which opens no console and needs a switch to run scripts. */
export const appExecutable = isDesktops ? process.execPath : undefined

/** The environment of a child that is to run a script with the desktop's program. */
export function plainScriptEnvironment(
  environment: Readonly<Record<string, string | undefined>> = {},
): Record<string, string | undefined> {
  const others = Object.entries(environment).filter(([name]) => name.toUpperCase() !== PLAIN_SCRIPT_SWITCH)
  return { ...Object.fromEntries(others), [PLAIN_SCRIPT_SWITCH]: '1' }
}

/** The file of a module that the host starts by its path; nothing when this host has no such module. */
export function hostModuleFile(name: string): string | undefined {
  try {
    return fileURLToPath(import.meta.resolve(name))
  } catch {
    return undefined
  }
}
