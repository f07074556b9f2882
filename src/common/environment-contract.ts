/** What the main process tells the page of its window. Absent in an ordinary browser. */
export interface DesktopClientEnvironment {
  mode: 'compatibility' | 'advanced'
  platform: 'darwin' | 'win32' | 'linux'
}

export const DESKTOP_CLIENT_ENVIRONMENT_GLOBAL = '__KVR_DESKTOP_ENVIRONMENT__'

const MODES = new Set(['compatibility', 'advanced'])
const PLATFORMS = new Set(['darwin', 'win32', 'linux'])

/** The window's address carries a mode and platform too, but only the global counts. */
export function parseDesktopClientEnvironment(_search: string): DesktopClientEnvironment | undefined {
  const found = (globalThis as Record<string, unknown>)[DESKTOP_CLIENT_ENVIRONMENT_GLOBAL]
  if (found === undefined) return undefined
  const { mode, platform } = found as DesktopClientEnvironment
  if (!MODES.has(mode)) throw new Error(`kvr-plugin-desktop: invalid injected desktop mode ${JSON.stringify(mode)}`)
  if (!PLATFORMS.has(platform))
    throw new Error(`kvr-plugin-desktop: invalid injected desktop platform ${JSON.stringify(platform)}`)
  return { mode, platform }
}
