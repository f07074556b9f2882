/*
 * Makes sure that the Node and npm shipped with the app are present and match their pins, then
 * runs them for site projects. Preparation tests the files and both manifests, builds the runtime,
 * and only then writes the command shims, so a mismatch leaves no shims of its own behind. A run
 * goes one way: the request is checked, spec turns it into argv, environment and output limits,
 * and runSiteCommand gets that along with the timeout, the abort signal and the output listener.
 * The runtime object holds no state of a single run.
 */
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import type { SubprocessService, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { PRIVATE_PROGRAM, replacePrivateFileSync } from '../common/private-file.ts'
import { isRecord } from '../common/records.ts'
import { preparePrivateDirectory } from './command-files.ts'
import { npmShims } from './npm-shims.ts'
import { type CommandOutput, runSiteCommand, type SiteCommand } from './site-command.ts'
import { siteEnvironment } from './site-environment.ts'
import { SITE_OWNER_ENV } from './site-preload.ts'

export { WINDOWS_NODE_ARGV_TRAMPOLINE } from './npm-shims.ts'

export const SITE_NODE_VERSION = '24.21.0'
export const SITE_NPM_VERSION = '11.17.0'

/**
 * 65,536 bytes, set for stdout and stderr separately.
 */
const MAX_OUTPUT_BYTES = 64 * 1024
const GRACE_MS = 3_000
/**
 * Ten minutes, with the bound included: 600,000 ms is accepted and 600,001 is refused.
 */
const MAX_RUN_MS = 10 * 60_000

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** Absent on Linux, and wherever the shipped runtime could not be prepared. */
    desktopNpm: DesktopNpmRuntime
  }
}

/** Absolute paths by the rules of `platform`. */
export interface DesktopNpmRuntimeOptions {
  platform: NodeJS.Platform
  nodeExecutable: string
  npmCli: string
  /** Loaded by every Node process of a site before its own code. */
  preloadPath: string
  stateDir: string
  homeDir: string
}

export interface DesktopNpmRequest {
  cwd: string
  args: readonly string[]
  timeoutMs: number
  signal: AbortSignal
  /** Gets the output while the command runs. */
  onOutput?: (text: string) => void
}

/** Checks the shipped Node and npm against their pins and writes the `npm` command of site processes. */
export async function prepareDesktopNpmRuntime(options: DesktopNpmRuntimeOptions): Promise<DesktopNpmRuntime> {
  for (const file of [options.nodeExecutable, options.npmCli, options.preloadPath]) {
    // A path that is missing or can't be read counts the same as a directory: it is no file, and
    // preparation stops with its name.
    const isFile = await stat(file).then(
      (found) => found.isFile(),
      () => false,
    )
    if (!isFile) throw new Error(`Missing packaged site runtime: ${file}`)
  }
  // Two levels above the CLI script: /r/npm/bin/cli.js leads to /r/npm/package.json.
  const npm = await readManifest(path.join(path.dirname(path.dirname(options.npmCli)), 'package.json'))
  if (npm.version !== SITE_NPM_VERSION) {
    throw new Error('Packaged site npm version differs from its pinned manifest')
  }
  const node = await readManifest(path.join(path.dirname(options.nodeExecutable), 'version.json'))
  // The platform is compared with the options but the architecture with the running process. A
  // field missing from the manifest is undefined and so fails too.
  if (node.version !== SITE_NODE_VERSION || node.platform !== options.platform || node.arch !== process.arch) {
    throw new Error('Packaged site Node version or architecture differs from its pinned manifest')
  }
  // The constructor refuses relative paths, so it has to come before the first write.
  const runtime = new DesktopNpmRuntime(options)
  preparePrivateDirectory(runtime.commandsDir)
  for (const [name, text] of npmShims(options)) {
    replacePrivateFileSync(path.join(runtime.commandsDir, name), text, PRIVATE_PROGRAM)
  }
  return runtime
}

/** The shipped Node and npm, for commands in site projects and nothing else. */
export class DesktopNpmRuntime {
  readonly options: DesktopNpmRuntimeOptions
  readonly version = SITE_NPM_VERSION
  readonly commandsDir: string

  constructor(options: DesktopNpmRuntimeOptions) {
    // Whatever remains beside the platform is tested as a path, so an option that is no path must
    // be taken out here too.
    const { platform, ...paths } = options
    if (!Object.values(paths).every((file) => isPathOf(platform, file))) {
      throw new Error('Site runtime requires absolute paths')
    }
    this.options = options
    this.commandsDir = pathRules(platform).join(options.stateDir, 'bin')
  }

  /** What a site command changes in the environment that it inherits; a name without a value is removed. */
  environment(parent: NodeJS.ProcessEnv = process.env): Record<string, string | undefined> {
    return siteEnvironment(this.options, this.commandsDir, parent)
  }

  spec(command: SiteCommand, args: readonly string[], cwd: string, parent?: NodeJS.ProcessEnv): SubprocessSpec {
    const { nodeExecutable, npmCli } = this.options
    // For npm with the argument ci, argv is node, the npm CLI, ci. Any other command hands its
    // arguments straight to node.
    return {
      argv: [nodeExecutable, ...(command === 'npm' ? [npmCli] : []), ...args],
      cwd,
      env: this.environment(parent),
      stdio: { stdin: 'ignore', stdout: { maxBytes: MAX_OUTPUT_BYTES }, stderr: { maxBytes: MAX_OUTPUT_BYTES } },
      graceMs: GRACE_MS,
    }
  }

  /** Runs one command to the end of its whole process tree. */
  async run(command: SiteCommand, subprocess: SubprocessService, request: DesktopNpmRequest): Promise<CommandOutput> {
    const { cwd, args, timeoutMs, signal, onOutput } = request
    if (!isPathOf(this.options.platform, cwd)) throw new Error('npm requires an absolute working directory')
    if (!args.length || args.some((argument) => typeof argument !== 'string' || argument.includes('\0'))) {
      throw new Error('Invalid npm arguments')
    }
    // Written as a range that must hold, so that NaN is refused as well: each comparison with it
    // is false.
    if (!(timeoutMs > 0 && timeoutMs <= MAX_RUN_MS)) throw new Error('Invalid npm timeout')
    const { env, ...spec } = this.spec(command, args, cwd)
    // The owner's process id is spread in last, so it wins over an inherited value of the same
    // name.
    const owned = { ...spec, env: { ...env, [SITE_OWNER_ENV]: String(process.pid) } }
    return runSiteCommand(command, subprocess, owned, { timeoutMs, signal, onOutput })
  }

  runNpm(subprocess: SubprocessService, request: DesktopNpmRequest): Promise<CommandOutput> {
    return this.run('npm', subprocess, request)
  }
}

async function readManifest(file: string): Promise<Record<string, unknown>> {
  const manifest: unknown = JSON.parse(await readFile(file, 'utf8'))
  // JSON that is no record becomes an empty one, which then fails the version comparison.
  // Malformed JSON rejects instead.
  return isRecord(manifest) ? manifest : {}
}

function isPathOf(platform: NodeJS.Platform, file: string): boolean {
  return pathRules(platform).isAbsolute(file) && !/[\r\n\0]/.test(file)
}

/**
 * Chosen by the given platform and not by the host, so C:\state is absolute for win32 wherever
 * this runs.
 */
function pathRules(platform: NodeJS.Platform): path.PlatformPath {
  return platform === 'win32' ? path.win32 : path.posix
}
