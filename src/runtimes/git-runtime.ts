/*
 * Turns a shipped Git tree into commands on a search path. The directory comes from a variable,
 * the resources folder or the package's own folder. The install takes the platform's layout, lets
 * the alias resolver swap the root where Windows needs it, checks that both programs exist and
 * runs Git once. The search path changes only after these checks, so a failed check leaves the
 * environment as it was. The result carries the final paths and a way to undo the change.
 */
import { spawnSync } from 'node:child_process'
import { lstatSync } from 'node:fs'
import path from 'node:path'
import { packageFile } from '../common/package-paths.ts'
import { type GitRuntimeAlias, type GitViewFileSystem, resolveGitRuntimeAlias } from './git-runtime-alias.ts'
import { assertScriptValues } from './script-values.ts'
import { installPathDirectory } from './search-path.ts'

export interface DesktopGitRuntimeOptions {
  platform: NodeJS.Platform
  /** The Git tree that came with the application. */
  runtimeDir: string
  /**
   * Without any, no view is tried and the staged tree is used even if its path is not ASCII.
   */
  aliasRoots?: readonly string[]
  aliasFileSystem?: GitViewFileSystem
  /** Whose search path gets the commands. */
  environment?: NodeJS.ProcessEnv
  run?: RunGit
}

type RunGit = (
  executable: string,
  args: readonly string[],
  environment: NodeJS.ProcessEnv,
) => { error?: Error; status: number | null }

export interface DesktopGitRuntime {
  runtimeDir: string
  /** Only when Git runs through a view of the tree. */
  runtimeAlias?: GitRuntimeAlias
  gitExecutable: string
  pathDirs: string[]
  dispose(): void
}

/**
 * When it runs out, spawnSync reports an error, and the install fails like any other self-check.
 */
const SELF_CHECK_TIMEOUT_MS = 30_000

export function resolveDesktopGitRuntimeDir(
  environment: NodeJS.ProcessEnv = process.env,
  resourcesPath?: string,
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): string {
  // A value of blanks counts as not set.
  const chosen = environment.VLQ_GIT_RUNTIME_DIR?.trim()
  if (chosen) return chosen
  const name = `${platform}-${arch}`
  return resourcesPath ? path.join(resourcesPath, 'git', name) : packageFile('.local', 'git-runtime', platform, name)
}

/** Makes the shipped Git and its credential manager commands of this process and its children. */
export function installDesktopGitRuntime(options: DesktopGitRuntimeOptions): DesktopGitRuntime {
  const { platform, environment = process.env, run = runGit } = options
  assertScriptValues('command runtime', { 'runtime directory': options.runtimeDir })
  // Comes before the alias, so that an unsupported platform throws before any view is made.
  const layout = gitRuntimeLayout(platform)
  const alias = resolveGitRuntimeAlias({
    platform,
    runtimeDir: options.runtimeDir,
    roots: options.aliasRoots ?? [],
    fileSystem: options.aliasFileSystem,
  })
  // Everything below goes through the alias root, so the checks and the self-check test the very
  // paths that are handed out.
  const inRuntime = (entry: string) => path.join(alias.root, entry)
  const gitExecutable = inRuntime(layout.executable)
  const pathDirs = layout.pathDirs.map(inRuntime)
  assertProgram('git executable', gitExecutable)
  assertProgram('credential manager', inRuntime(layout.credentialManager))

  // PATH is the whole environment of this run, so Git has to start without help from the user's
  // settings.
  const { error, status } = run(gitExecutable, ['--version'], { PATH: pathDirs.join(platform === 'win32' ? ';' : ':') })
  if (error || status !== 0) {
    throw new Error('kvr-plugin-desktop: packaged git runtime failed its version self-check', error && { cause: error })
  }

  // Each one goes in front of those before it.
  const releases = pathDirs.toReversed().map((directory) => installPathDirectory(environment, directory, platform))
  return {
    runtimeDir: alias.root,
    ...(alias.mode && { runtimeAlias: alias }),
    gitExecutable,
    pathDirs,
    dispose: () => {
      for (const release of releases) release()
    },
  }
}

function gitRuntimeLayout(platform: NodeJS.Platform) {
  if (platform === 'win32') {
    return {
      executable: 'cmd/git.exe',
      pathDirs: ['cmd', 'gcm'],
      credentialManager: 'gcm/git-credential-manager.exe',
    }
  }
  if (platform === 'darwin') {
    return {
      executable: 'bin/git',
      pathDirs: ['bin', 'libexec/git-core'],
      credentialManager: 'libexec/git-core/git-credential-manager',
    }
  }
  throw new Error(`kvr-plugin-desktop: git runtime is unsupported on ${platform}`)
}

function assertProgram(label: string, file: string): void {
  // Links are not followed, so a link in the place of the program counts as missing, as a
  // directory does.
  if (lstatSync(file, { throwIfNoEntry: false })?.isFile()) return
  throw new Error(`kvr-plugin-desktop: packaged git runtime ${label} is missing: ${file}`)
}

const runGit: RunGit = (executable, args, env) =>
  spawnSync(executable, args, {
    env,
    encoding: 'utf8',
    shell: false,
    windowsHide: true,
    timeout: SELF_CHECK_TIMEOUT_MS,
  })
