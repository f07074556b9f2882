import { mkdirSync } from 'node:fs'
import { app } from './app.ts'

/**
 * Keeps what is left of a crash in the folder for it, on this machine only: minidumps of the browser's
 * processes (the browser writes them anyway), and Node's own report when the main process fails for good.
 */
export function startCrashDumps() {
  const directory = app.path('crashDumps')
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  // The environment may hold secrets.
  Object.assign(process.report, { directory, compact: true, excludeEnv: true, reportOnFatalError: true })
}
