import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { userInfo } from 'node:os'
import path from 'node:path'
import { KVR_ENV_PREFIX, SENSITIVE_ENV_PATTERN, scrubbedParentEnv } from '@kestrove-ai/kvr-subprocess'

export const DEFAULT_CAPTURE_TIMEOUT_MS = 2000
export const MAX_CAPTURE_BYTES = 1024 * 1024

/** How each shell runs a command after all of its start-up files. */
export const SUPPORTED_SHELL_ARGUMENTS = new Map([
  ['bash', ['-ilc']],
  ['zsh', ['-ilc']],
  ['fish', ['--login', '--interactive', '--command']],
])

/** What tools and version managers read. Nothing else of a shell belongs to this application. */
export const DESKTOP_SHELL_ENVIRONMENT_KEYS = new Set(
  `ANDROID_HOME ANDROID_SDK_ROOT ASDF_DATA_DIR ASDF_DIR BUN_INSTALL CARGO_HOME CONDA_DEFAULT_ENV CONDA_PREFIX
  DENO_INSTALL DOTNET_ROOT FLUTTER_ROOT GEM_HOME GEM_PATH GOBIN GOMODCACHE GOPATH GOROOT HOMEBREW_CELLAR
  HOMEBREW_PREFIX HOMEBREW_REPOSITORY JAVA_HOME LANG LANGUAGE MISE_CACHE_DIR MISE_CONFIG_DIR MISE_DATA_DIR
  MISE_STATE_DIR NVM_BIN NVM_DIR NVM_INC PNPM_HOME PYENV_ROOT RBENV_ROOT RUSTUP_HOME SDKMAN_DIR SDKROOT TZ
  VIRTUAL_ENV VOLTA_HOME`.split(/\s+/),
)

type Environment = Readonly<Record<string, string | undefined>>

export interface DesktopShellEnvironmentResolution {
  /** To be set in this process. */
  updates: Record<string, string>
  source: 'login-shell' | 'process'
  /** Why the process keeps the environment that it has. */
  fallbackReason?:
    | 'not-packaged'
    | 'windows'
    | 'unsupported-platform'
    | 'missing-shell'
    | 'unsupported-shell'
    | 'missing-path'
    | 'capture-failed'
}

interface ShellEnvironmentOptions {
  environment: Environment
  home: string
  isPackaged: boolean
  platform: NodeJS.Platform
  shell?: string
  scrubParent?: () => Record<string, string>
  capture?: typeof captureLoginShellEnvironment
  timeoutMs?: number
}

/**
 * An application that starts from the Dock or a menu has not read the user's shell start-up files, and would
 * miss the tools that they put on `PATH`. Never fails: without an answer things stay as they are.
 */
export async function resolveDesktopShellEnvironment(
  options: ShellEnvironmentOptions,
): Promise<DesktopShellEnvironmentResolution> {
  const { environment, home, isPackaged, platform, timeoutMs } = options
  const { scrubParent = scrubbedParentEnv, capture = captureLoginShellEnvironment } = options
  if (!isPackaged) return keepProcess('not-packaged')
  if (platform === 'win32') return keepProcess('windows')
  if (platform !== 'darwin' && platform !== 'linux') return keepProcess('unsupported-platform')
  const shell = options.shell ?? (accountShell() || environment.SHELL)
  if (!shell) return keepProcess('missing-shell')
  if (!path.isAbsolute(shell) || !shellArguments(shell)) return keepProcess('unsupported-shell')
  try {
    const captured = await capture(shell, home, { ...scrubParent(), HOME: home, SHELL: shell }, timeoutMs)
    const updates = selectDesktopShellEnvironment(captured, environment)
    return updates.PATH ? { updates, source: 'login-shell' } : keepProcess('missing-path')
  } catch {
    return keepProcess('capture-failed')
  }
}

/** What the user's login shell exports after it has run its start-up files. */
export async function captureLoginShellEnvironment(
  shell: string,
  home: string,
  environment: Environment,
  timeoutMs = DEFAULT_CAPTURE_TIMEOUT_MS,
): Promise<Record<string, string>> {
  if (!path.isAbsolute(shell)) throw new Error('desktop shell environment requires an absolute shell path')
  const shellArgs = shellArguments(shell)
  if (!shellArgs) throw new Error('desktop shell environment does not support this shell')
  // Start-up files print what they like; none of it can be taken for these.
  const mark = randomBytes(16).toString('hex')
  const start = `kvr-shell-env-start-${mark}`
  const end = `kvr-shell-env-end-${mark}`
  const print = String.raw`/usr/bin/printf '%s\0'`
  const command = `${print} '${start}'; /usr/bin/env -0; ${print} '${end}'`
  const output = await outputUntil(`${end}\0`, timeoutMs, () =>
    spawn(shell, [...shellArgs, command], {
      cwd: home,
      env: environment,
      // A group of its own, which can be ended as one.
      detached: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    }),
  )
  return parseShellEnvironment(output, start, end)
}

export function parseShellEnvironment(output: Buffer, start: string, end: string): Record<string, string> {
  const text = output.toString('utf8')
  const opening = text.indexOf(`${start}\0`)
  if (opening < 0) throw new Error('desktop shell environment did not emit its start marker')
  const from = opening + start.length + 1
  const to = text.indexOf(`${end}\0`, from)
  if (to < 0) throw new Error('desktop shell environment did not emit its end marker')
  const records = text.slice(from, to).split('\0').filter(Boolean)
  return Object.fromEntries(
    records.map((record) => {
      const nameEnd = record.indexOf('=')
      if (nameEnd < 1) throw new Error('desktop shell environment emitted an invalid record')
      return [record.slice(0, nameEnd), record.slice(nameEnd + 1)]
    }),
  )
}

/** Only `PATH` is replaced; whatever else the launch has set, it has set on purpose. */
export function selectDesktopShellEnvironment(captured: Environment, launch: Environment): Record<string, string> {
  const updates: Record<string, string> = {}
  for (const [name, value] of Object.entries(captured)) {
    if (value === undefined || SENSITIVE_ENV_PATTERN.test(name)) continue
    if (name.toUpperCase().startsWith(KVR_ENV_PREFIX)) continue
    if (name === 'PATH') {
      if (value) updates.PATH = value
    } else if (name.startsWith('LC_') || DESKTOP_SHELL_ENVIRONMENT_KEYS.has(name)) {
      if (launch[name] === undefined) updates[name] = value
    }
  }
  return updates
}

function keepProcess(
  fallbackReason: NonNullable<DesktopShellEnvironmentResolution['fallbackReason']>,
): DesktopShellEnvironmentResolution {
  return { updates: {}, source: 'process', fallbackReason }
}

function accountShell(): string | null {
  try {
    return userInfo().shell
  } catch {
    return null
  }
}

function shellArguments(shell: string): string[] | undefined {
  return SUPPORTED_SHELL_ARGUMENTS.get(path.basename(shell).toLowerCase())
}

/**
 * Reads until the text has come or the output has ended. What start-up files leave running keeps the output
 * open, and lives on. An interactive shell ignores every polite request to end, so a late one is killed.
 */
function outputUntil(text: string, timeoutMs: number, start: () => ChildProcess): Promise<Buffer> {
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>()
  const child = start()
  const { stdout } = child
  const fail = (error: Error) => {
    reject(error)
    stdout?.destroy()
    killGroup(child)
  }
  const late = () => fail(new Error(`desktop shell environment timed out after ${timeoutMs}ms`))
  const timer = setTimeout(late, timeoutMs)
  const chunks: Buffer[] = []
  let size = 0
  let recent = Buffer.alloc(0)
  child.on('error', fail)
  child.once('close', () => resolve(Buffer.concat(chunks)))
  if (!stdout) fail(new Error('desktop shell environment has no capture stream'))
  stdout?.on('error', fail)
  stdout?.on('data', (chunk: Buffer) => {
    chunks.push(chunk)
    size += chunk.length
    if (size > MAX_CAPTURE_BYTES) fail(new Error(`desktop shell environment exceeded ${MAX_CAPTURE_BYTES} bytes`))
    recent = Buffer.concat([recent, chunk])
    if (recent.includes(text)) {
      resolve(Buffer.concat(chunks))
      stdout.destroy()
      child.unref()
    }
    recent = recent.subarray(-text.length)
  })
  return promise.finally(() => clearTimeout(timer))
}

function killGroup(child: ChildProcess): void {
  try {
    if (child.pid !== undefined) process.kill(-child.pid, 'SIGKILL')
  } catch {
    child.kill('SIGKILL')
  }
}
