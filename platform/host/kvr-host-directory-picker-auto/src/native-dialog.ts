import { homedir } from 'node:os'
import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'

/** Programs that ask for a folder and print its path, best first. */
const DIALOGS: Partial<Record<NodeJS.Platform, string[][]>> = {
  darwin: [['osascript', '-e', 'POSIX path of (choose folder)']],
  linux: [
    // By itself it names itself, and begins with files that were used last, among which no folder can be chosen.
    ['zenity', '--file-selection', '--directory', '--title=Choose a folder', `--filename=${homedir()}/`],
    ['kdialog', '--getexistingdirectory', homedir()],
  ],
}

/** The folder that the user picked, or null when the dialog was cancelled. */
export async function pickDirectory(subprocess: SubprocessService, signal: AbortSignal): Promise<string | null> {
  for (const [program, ...args] of hasScreen() ? (DIALOGS[process.platform] ?? []) : []) {
    const executable = await subprocess.resolveExecutable(program!).catch(() => undefined)
    if (!executable) continue
    const kept = { maxBytes: 65_536 }
    const child = subprocess.spawn({
      argv: [executable, ...args],
      cwd: '/',
      stdio: { stdin: 'ignore', stdout: kept, stderr: kept },
      graceMs: 1_000,
      signal,
    })
    const { exitCode } = await child.done
    const text = child.collected.stdout!.readFrom(0).text.replace(/\n$/, '')
    return exitCode === 0 && text ? text : null
  }
  throw new RemoteError('directory/no-dialog', 'This system offers no folder dialog.')
}

function hasScreen(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}
