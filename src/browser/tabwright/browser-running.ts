/*
 * Looks for a running browser in the system's process listing, with `ps` on macOS and a PowerShell
 * script on Windows. Either listing is limited in time and size. One that failed or was stopped
 * gives undefined rather than false, so a caller can tell "not open" from "not known".
 */
import path from 'node:path'
import { runToEnd } from '../../common/watched-process.ts'
import { windowsPowerShell, windowsPowerShellEnvironment } from '../../common/windows-powershell.ts'
import type { BrowserBootstrapTarget } from './browser-bootstrap.ts'

const LISTING_TIMEOUT_MS = 1500
const LONGEST_LISTING = 4 * 1024 * 1024

/** Whether the user has the browser open already, or nothing when the system doesn't tell. */
export async function isBrowserRunning(
  { browser, executablePath }: BrowserBootstrapTarget,
  platform: 'darwin' | 'win32',
  signal?: AbortSignal,
  run = runToEnd,
): Promise<boolean | undefined> {
  const limits = { timeoutMs: LISTING_TIMEOUT_MS, maxOutputBytes: LONGEST_LISTING, signal }
  if (platform === 'darwin') {
    // An application at `/Applications/X.app` gives `/Applications/X.app/Contents/MacOS/X`. Only a
    // line equal to this whole path counts, so a helper process under another path doesn't.
    const program = path.posix.join(executablePath, 'Contents/MacOS', path.posix.basename(executablePath, '.app'))
    const { exitCode, stopped, stdout } = await run('/bin/ps', ['-xo', 'comm='], limits)
    if (exitCode !== 0 || stopped) return undefined
    return stdout.split('\n').some((line) => line.trim() === program)
  }
  // One that has no window left only waits in the background, without its extensions.
  const name = browser === 'edge' ? 'msedge' : 'chrome'
  const script = `@(Get-Process -Name '${name}' -ErrorAction SilentlyContinue | Where-Object { $_.MainWindowHandle -ne 0 }).Count`
  const { exitCode, stopped, stdout } = await run(
    windowsPowerShell(),
    ['-NoProfile', '-NonInteractive', '-Command', script],
    { ...limits, env: windowsPowerShellEnvironment() },
  )
  const count = stdout.trim()
  // Empty output must not reach `Number`, which would make it 0 and so a false "not running".
  return exitCode === 0 && !stopped && /^\d+$/.test(count) ? Number(count) > 0 : undefined
}
