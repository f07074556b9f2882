#!/usr/bin/env node
import { spawn } from 'node:child_process'
import { readFileSync, realpathSync } from 'node:fs'
import { cp, mkdtemp, open, readdir, readFile, rename, rm, stat } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { LAUNCHER_COPY, RESTART_FILE } from '../common/launcher-copy.ts'
import { messageOf, stackOf } from '../common/message-of.ts'
import { builtModule, packageFile } from '../common/package-paths.ts'
import { formatDesktopExitCode } from '../diagnostics/exit-code.ts'
import { defaultDesktopUserDataDirectory, desktopAppIdentity } from './app-identity.ts'

export const DESKTOP_CLI_HELP = `Usage: kvr-plugin-desktop [options]

Launch Velquarin with the selected Web-capable profile.

Options:
  --export-diagnostics  export logs and crash evidence without launching the app
  -h, --help            display help
  -V, --version         display version
`

type Action = 'launch' | 'export-diagnostics' | 'help' | 'version'

export function parseDesktopCli(args: readonly string[]): Action {
  const [only] = args
  if (only === undefined) return 'launch'
  if (args.length === 1 && only === '--export-diagnostics') return 'export-diagnostics'
  if (args.length === 1 && (only === '--help' || only === '-h')) return 'help'
  if (args.length === 1 && (only === '--version' || only === '-V')) return 'version'
  throw new Error(`unknown arguments: ${args.join(' ')}`)
}

/** Answers a small request itself, or starts the desktop and passes its exit code on. */
export async function runDesktopCli(args: readonly string[]): Promise<number> {
  let action: Action
  try {
    action = parseDesktopCli(args)
  } catch (error) {
    process.stderr.write(`kvr-plugin-desktop: ${messageOf(error)}\n${DESKTOP_CLI_HELP}`)
    return 1
  }
  if (action === 'export-diagnostics') return await exportDiagnostics()
  if (action === 'launch') return await launchDesktopRuntime()
  process.stdout.write(action === 'help' ? DESKTOP_CLI_HELP : `${packageVersion()}\n`)
  return 0
}

function packageVersion(): string {
  const { version }: { version?: unknown } = JSON.parse(readFileSync(packageFile('package.json'), 'utf8'))
  if (typeof version !== 'string') throw new Error('package.json has no string version')
  return version
}

/** Starts no desktop: that may be what is broken. */
async function exportDiagnostics(): Promise<number> {
  // A machine's own Node may be too old for this code. The one that the desktop runs on is not.
  const executable = 'escape' in RegExp ? undefined : await runtimeExecutable()
  if (executable) return await runDesktop(executable, [fileURLToPath(import.meta.url), '--export-diagnostics'])
  const { exportDesktopDiagnostics } = await import('../diagnostics/diagnostic-export.ts')
  const options = { appVersion: packageVersion() }
  const identity = desktopAppIdentity(await isPackaged(), '')
  const userData = defaultDesktopUserDataDirectory(process.platform, process.env, homedir(), identity)
  process.stdout.write(`${await exportDesktopDiagnostics(userData, options)}\n`)
  return 0
}

/** A release has the packed archive in its path, if there is anything to know it by. */
async function isPackaged(): Promise<boolean> {
  try {
    const { ARCHIVE_SEGMENT, UNPACKED_SEGMENT } = await import('desktop-webview/constants')
    const segments = packageFile('package.json').split(path.sep)
    return segments.includes(ARCHIVE_SEGMENT) || segments.includes(UNPACKED_SEGMENT)
  } catch {
    return false
  }
}

const RUNTIME_PACKAGE = 'desktop-webview'
/** The exit code of a desktop that Ctrl-C has ended, which is no failure. */
const INTERRUPTED = 130
const LONGEST_COPY_MS = 10 * 60_000

/** Answers the exit code of the desktop. */
export async function launchDesktopRuntime({
  platform = process.platform,
  findExecutable = runtimeExecutable,
  run = runDesktop,
  move = rename,
} = {}): Promise<number> {
  const installed = await findExecutable()
  if (!installed) {
    process.stderr.write(
      [
        `kvr-plugin-desktop: ${RUNTIME_PACKAGE} is not available in this installation.`,
        `Install the desktop launcher globally (npm installs the ${RUNTIME_PACKAGE} peer automatically):`,
        '  npm install -g kvr-plugin-desktop',
        `Or add ${RUNTIME_PACKAGE} to the profile before launching:`,
        `  kvr plugin --profile <name> add ${RUNTIME_PACKAGE}`,
        'Or use the packaged Velquarin application.',
        '',
      ].join('\n'),
    )
    return 1
  }
  const program = [builtModule('main')]
  if (platform !== 'win32') return await run(installed, program)
  await removeAbandonedCopies(path.basename(installed))
  const copy = await mkdtemp(path.join(tmpdir(), LAUNCHER_COPY))
  try {
    await cp(path.dirname(installed), path.join(copy, 'dist'), { recursive: true })
    const executable = path.join(copy, 'dist', path.basename(installed))
    let code = await run(executable, program)
    for (let args = await takeRestart(copy); args; args = await takeRestart(copy)) code = await run(executable, args)
    return code
  } finally {
    try {
      // What the desktop has started may still run from there, and then Windows lets nobody move it.
      const unused = `${copy}-unused`
      await move(copy, unused)
      await rm(unused, { recursive: true, force: true, maxRetries: 3 })
    } catch (error) {
      process.stderr.write(
        `kvr-plugin-desktop: could not remove temporary ${RUNTIME_PACKAGE} runtime ${copy}: ${messageOf(error)}\n`,
      )
    }
  }
}

/** Whether the desktop has ended to start once more, and with which arguments. */
async function takeRestart(copy: string): Promise<string[] | undefined> {
  const file = path.join(copy, RESTART_FILE)
  const args = await readFile(file, 'utf8').catch(() => undefined)
  if (args === undefined) return undefined
  await rm(file)
  return JSON.parse(args)
}

/** A launcher whose console was closed has had no time to remove its own. */
async function removeAbandonedCopies(program: string): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const copy = path.join(tmpdir(), name)
    if (!name.startsWith(LAUNCHER_COPY) || (await isYoung(copy))) continue
    if (await isRunning(path.join(copy, 'dist', program))) continue
    await rm(copy, { recursive: true, force: true }).catch(() => undefined)
  }
}

/** Another launcher may be filling it. */
async function isYoung(copy: string): Promise<boolean> {
  const { mtimeMs } = await stat(copy).catch(() => ({ mtimeMs: Date.now() }))
  return Date.now() - mtimeMs < LONGEST_COPY_MS
}

/** Windows lets nobody write to a program that runs. */
async function isRunning(program: string): Promise<boolean> {
  try {
    await (await open(program, 'r+')).close()
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT'
  }
}

async function runtimeExecutable(): Promise<string | undefined> {
  try {
    const found: unknown = (await import('desktop-webview/executable')).default
    return typeof found === 'string' ? found : undefined
  } catch {
    return undefined
  }
}

async function runDesktop(executable: string, program: string[]): Promise<number> {
  const child = spawn(executable, program, { stdio: 'inherit' })
  // Both get a terminal's interrupt; the desktop ends in order, and its exit code is the answer.
  const waitForDesktop = () => undefined
  // Windows tells both that their console closes, and knows no signal but the one that kills.
  const passOn = process.platform === 'win32' ? waitForDesktop : (signal: NodeJS.Signals) => void child.kill(signal)
  process.on('SIGINT', waitForDesktop).on('SIGTERM', passOn).on('SIGHUP', passOn)
  try {
    const { code, signal } = await new Promise<{ code: number | null; signal: NodeJS.Signals | null }>(
      (resolve, reject) => {
        child.once('error', reject)
        child.once('exit', (code, signal) => resolve({ code, signal }))
      },
    )
    if (code === 0 || code === INTERRUPTED) return code
    const detail = code === null ? `signal: ${signal ?? 'unknown'}` : `exitCode: ${formatDesktopExitCode(code)}`
    process.stderr.write(`kvr-plugin-desktop: ${RUNTIME_PACKAGE} exited (${detail})\n`)
    return code ?? (signal ? 128 : 1)
  } finally {
    process.off('SIGINT', waitForDesktop).off('SIGTERM', passOn).off('SIGHUP', passOn)
  }
}

// Not by `realpath`, which answers in the spelling of the disk: Node has found this file by the spelling that it was given.
if (process.argv[1] && realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) {
  try {
    process.exitCode = await runDesktopCli(process.argv.slice(2))
  } catch (error) {
    process.stderr.write(`kvr-plugin-desktop: ${stackOf(error)}\n`)
    process.exitCode = 1
  }
}
