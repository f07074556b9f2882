#!/usr/bin/env node
import { spawn } from 'node:child_process'
import { cp, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { messageOf, stackOf } from '../common/message-of.ts'
import { builtModule } from '../common/package-paths.ts'
import { desktopProductVersion } from '../common/product-version.ts'
import { formatDesktopExitCode } from '../diagnostics/exit-code.ts'

export const DESKTOP_CLI_HELP = `Usage: kvr-plugin-desktop [options]

Launch Velquarin with the selected Web-capable profile.

Options:
  -h, --help            display help
  -V, --version         display version
`

type Action = 'launch' | 'help' | 'version'

export function parseDesktopCli(args: readonly string[]): Action {
  const [only] = args
  if (only === undefined) return 'launch'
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
  if (action === 'launch') return await launchDesktopRuntime()
  process.stdout.write(action === 'help' ? DESKTOP_CLI_HELP : `${desktopProductVersion()}\n`)
  return 0
}

const RUNTIME_PACKAGE = 'desktop-webview'

async function launchDesktopRuntime(): Promise<number> {
  const installed = await runtimeExecutable()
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
  const main = builtModule('main')
  if (process.platform !== 'win32') return await runDesktop(installed, main)
  // A running program locks its files on Windows; a copy leaves the installed one free for updates.
  const copy = await mkdtemp(path.join(tmpdir(), `velquarin-${RUNTIME_PACKAGE}-`))
  try {
    await cp(path.dirname(installed), path.join(copy, 'dist'), { recursive: true })
    return await runDesktop(path.join(copy, 'dist', path.basename(installed)), main)
  } finally {
    await rm(copy, { recursive: true, force: true, maxRetries: 3 }).catch((error) =>
      process.stderr.write(
        `kvr-plugin-desktop: could not remove temporary ${RUNTIME_PACKAGE} runtime ${copy}: ${messageOf(error)}\n`,
      ),
    )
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

async function runDesktop(executable: string, main: string): Promise<number> {
  const child = spawn(executable, [main], { stdio: 'inherit' })
  // Both get a terminal's interrupt; the desktop ends in order, and its exit code is the answer.
  const waitForDesktop = () => undefined
  process.on('SIGINT', waitForDesktop)
  const passOn = () => child.kill('SIGTERM')
  process.on('SIGTERM', passOn)
  try {
    const { code, signal } = await new Promise<{ code: number | null; signal: NodeJS.Signals | null }>(
      (resolve, reject) => {
        child.once('error', reject)
        child.once('exit', (code, signal) => resolve({ code, signal }))
      },
    )
    if (code === 0) return 0
    const detail = code === null ? `signal: ${signal ?? 'unknown'}` : `exitCode: ${formatDesktopExitCode(code)}`
    process.stderr.write(`kvr-plugin-desktop: ${RUNTIME_PACKAGE} exited (${detail})\n`)
    return code ?? (signal ? 128 : 1)
  } finally {
    process.off('SIGINT', waitForDesktop)
    process.off('SIGTERM', passOn)
  }
}

if (process.argv[1] && (await realpath(process.argv[1])) === fileURLToPath(import.meta.url)) {
  try {
    process.exitCode = await runDesktopCli(process.argv.slice(2))
  } catch (error) {
    process.stderr.write(`kvr-plugin-desktop: ${stackOf(error)}\n`)
    process.exitCode = 1
  }
}
