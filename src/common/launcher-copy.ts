import path from 'node:path'

/**
 * A running program locks its files on Windows, so the launcher runs the desktop from a copy: `dist` in a temporary
 * folder whose name begins so.
 */
export const LAUNCHER_COPY = 'velquarin-desktop-webview-'

/** That folder, for a program in such a copy. */
export function launcherCopyOf(executable: string): string | undefined {
  const copy = path.dirname(path.dirname(executable))
  return path.basename(copy).startsWith(LAUNCHER_COPY) ? copy : undefined
}

/** In that folder: the arguments with which the launcher is to start the desktop once more when it has ended. */
export const RESTART_FILE = 'restart.json'
