import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'

/** "1" lets site servers and installs start their own programs without console windows on Windows. */
export const DESKTOP_LOCAL_SITE_BACKGROUND_ENV = 'KVR_DESKTOP_LOCAL_SITE_BACKGROUND'

/**
 * The module that a plain-script child loads before its entry. The child already runs in plain-script
 * mode; what it starts must not inherit that.
 */
export function clearEnvironmentModule(): string {
  return `for (const name of Object.keys(process.env)) {
  if (name.toUpperCase() === ${JSON.stringify(PLAIN_SCRIPT_SWITCH)}) delete process.env[name]
}

if (process.platform === 'win32' && process.env.${DESKTOP_LOCAL_SITE_BACKGROUND_ENV} === '1') {
  const { default: childProcess } = await import('node:child_process')
  const { syncBuiltinESMExports } = await import('node:module')
  const { spawn } = childProcess
  childProcess.spawn = (command, args, ...rest) => {
    if (args === undefined || args === null || Array.isArray(args)) {
      return spawn(command, args, { windowsHide: true, ...rest[0] })
    }
    if (typeof args === 'object') return spawn(command, { windowsHide: true, ...args })
    return spawn(command, args, ...rest)
  }
  syncBuiltinESMExports()
}
`
}
