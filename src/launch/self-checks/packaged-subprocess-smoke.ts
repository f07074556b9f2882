/*
 * Starts the Git programs of a Windows release through the same subprocess service the host uses,
 * and fails if any is missing or answers wrongly. The files are looked for first, then a context
 * is built with the npm runtime and the subprocess runtime, and smokeGit sends its commands
 * through it. The default runtime refuses the fallbacks that would hide a broken release. On other
 * platforms nothing is done.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { SubprocessHandle, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { Context } from '@kestrove-ai/ravlin'
import { UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { DesktopNpmRuntime } from '../../runtimes/npm.ts'
import { appExecutable } from '../../system/plain-script.ts'
import { DesktopSubprocessRuntime } from '../../system/subprocess.ts'

const TIMEOUT_MS = 10_000
const GRACE_MS = 100
const OUTPUT = { maxBytes: 8192 }

/** Runs the shipped Git, its credential manager and its shell on Windows, as the host starts programs there. */
export async function smokePackagedWindowsSubprocess(
  resources: string,
  home: string,
  platform: NodeJS.Platform = process.platform,
  Runtime: typeof DesktopSubprocessRuntime = PackagedSubprocessSmokeRuntime,
): Promise<void> {
  if (platform !== 'win32') return
  if (!appExecutable) throw new Error('Packaged subprocess smoke requires the desktop runtime')
  const files = runtimeFiles(resources)
  // Values come in the order in which runtimeFiles lists them, so the first missing file is the
  // one reported.
  const missing = Object.values(files).find((file) => !existsSync(file))
  if (missing) throw new Error(`Packaged subprocess smoke missing runtime file: ${missing}`)

  const ctx = new Context()
  try {
    // This has to be provided before a command is spawned, because windowsRunnerInvocation reads
    // the Node and preload paths from it.
    ctx.provide(
      'desktopNpm',
      new DesktopNpmRuntime({
        platform,
        nodeExecutable: files.node,
        npmCli: path.join(resources, 'site-npm', 'bin', 'npm-cli.js'),
        preloadPath: files.preload,
        stateDir: home,
        homeDir: home,
      }),
    )
    await ctx.plugin(Runtime)
    await smokeGit(files, home, (argv) => run(ctx, argv, home))
  } finally {
    // The context is disposed of after a failure too, and before the caller removes the home
    // folder.
    await ctx.fiber.dispose()
  }
}

/** Without anything that a user or another program has set for Git. */
export function packagedGitSmokeEnvironment(
  home: string,
  parent: Readonly<Record<string, string | undefined>> = process.env,
): Record<string, string | undefined> {
  // Windows does not tell variable names apart by case, hence the i flag.
  const inherited = Object.keys(parent).filter((name) => /^(?:GIT|GCM)_/i.test(name))
  // The inherited names come first so that the fixed values below replace them: a parent's
  // GIT_TERMINAL_PROMPT of 1 ends as 0.
  return {
    ...Object.fromEntries(inherited.map((name) => [name, undefined])),
    GIT_CONFIG_NOSYSTEM: '1',
    // It does not exist.
    GIT_CONFIG_GLOBAL: path.join(home, 'empty.gitconfig'),
    GIT_TERMINAL_PROMPT: '0',
    GCM_INTERACTIVE: 'never',
  }
}

/** The desktop's own, which could also start programs in simpler ways: a release must not need them. */
export class PackagedSubprocessSmokeRuntime extends DesktopSubprocessRuntime {
  override spawn(spec: SubprocessSpec): SubprocessHandle {
    // Everywhere else the host starts them directly.
    if (process.platform !== 'win32') {
      throw new Error('Packaged subprocess smoke requires the Windows Job runner; direct-spawn fallback is not allowed')
    }
    return super.spawn(spec)
  }

  protected override windowsRunnerInvocation(): readonly [executable: string, script: string] {
    // The helper is expected beside the preload script, so lib/site-node-preload.js leads to
    // lib/subprocess-runner.js.
    const { nodeExecutable, preloadPath } = this.ctx.desktopNpm.options
    const runner = super.windowsRunnerInvocation()
    const helper = path.join(path.dirname(preloadPath), 'subprocess-runner.js')
    // No runner at all fails the first comparison, since undefined is not the Node path, so the
    // second is only reached with a runner in hand.
    if (runner?.[0] !== nodeExecutable || runner[1] !== helper) {
      throw new Error(
        'Packaged subprocess smoke requires the packaged Node and helper; default runner fallback is not allowed',
      )
    }
    return runner
  }
}

/** In the order in which they are missed. */
function runtimeFiles(resources: string) {
  const lib = path.join(resources, UNPACKED_SEGMENT, 'lib')
  const git = path.join(resources, 'git', `win32-${process.arch}`)
  return {
    node: path.join(resources, 'site-node', process.arch, 'node.exe'),
    runner: path.join(lib, 'subprocess-runner.js'),
    preload: path.join(lib, 'site-node-preload.js'),
    git: path.join(git, 'cmd', 'git.exe'),
    credentialManager: path.join(git, 'gcm', 'git-credential-manager.exe'),
    shell: path.join(git, 'mingw64', 'bin', 'sh.exe'),
  }
}

/**
 * Goes from the simplest demand to the hardest: Git answers, the credential manager answers, Git
 * can start a shell, and Git can work on a repository. Any command that exits with an error
 * already throws in run, so the tests here concern only the output.
 */
async function smokeGit(
  { git, credentialManager }: ReturnType<typeof runtimeFiles>,
  home: string,
  run: (argv: readonly string[]) => Promise<string>,
): Promise<void> {
  if (!(await run([git, '--version'])).startsWith('git version ')) {
    throw new Error('Packaged subprocess smoke did not receive Git output')
  }
  // Any text will do, because the manager prints a version without a fixed word to look for.
  if (!(await run([credentialManager, '--version']))) {
    throw new Error('Packaged subprocess smoke did not receive GCM output')
  }
  // Git runs such an alias in the shell that its credential helpers need too.
  const alias = ['-c', 'alias.vlq-shell-check=!echo vlq-shell-ok', 'vlq-shell-check']
  // The comparison can be exact because run trims the line break that echo adds.
  if ((await run([git, ...alias])) !== 'vlq-shell-ok') {
    throw new Error('Packaged subprocess smoke could not start the Git credential-helper shell')
  }
  // A bare repository in the scratch folder serves as the remote, so no network is needed.
  const remote = path.join(home, 'remote.git')
  await run([git, '-c', 'init.defaultBranch=main', 'init', '--bare', '--quiet', remote])
  // An empty repository has no refs to list, so success shows in the exit code alone. The -- keeps
  // the path from being read as an option.
  await run([git, 'ls-remote', '--', remote])
}

/**
 * Runs one command to its end and returns its trimmed output. Every failure, be it a refused
 * spawn, a timeout or a bad exit code, leaves as one error that names the program and its first
 * argument, with the details in the cause.
 */
async function run(ctx: Context, argv: readonly string[], home: string): Promise<string> {
  try {
    const child = ctx.subprocess.spawn({
      argv,
      cwd: home,
      env: packagedGitSmokeEnvironment(home),
      stdio: { stdin: 'ignore', stdout: OUTPUT, stderr: OUTPUT },
      graceMs: GRACE_MS,
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    const { exitCode } = await child.done
    await child.waitForExit()
    const [stdout, stderr] = [child.collected.stdout, child.collected.stderr].map((output) => output!.readFrom(0).text)
    // Thrown inside the try on purpose of the wrapping below, so the exit code and the error
    // output end up in the cause.
    if (exitCode !== 0) throw new Error(`exit ${exitCode}; ${stderr}`)
    return stdout!.trim()
  } catch (cause) {
    throw new Error(`Packaged subprocess smoke failed: ${argv.slice(0, 2).join(' ')}`, { cause })
  }
}
