/*
 * Registers an agent tool that runs the desktop's own Node or npm in the agent's current site,
 * along with the prompt section that explains it. A call finds the agent's folder, checks that it
 * is a registered workspace and a listed site that uses npm, then checks the arguments, builds a
 * command line and gives it to the agent's own shell tool. Changes to the environment are written
 * into that command line, so they reach this one process and its children. POSIX shells and
 * PowerShell have separate builders, because they quote and hand over arguments differently.
 */
import type {} from '@kestrove-ai/kvr-agent'
import { defineTool, type Tool, textOutput } from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { quoteForPosixShell, quoteForPowerShell } from '../../../common/shell-quote.ts'
import type { DesktopNpmRuntime } from '../../../runtimes/npm.ts'
import { RUN_NODE_AGAIN } from '../../../runtimes/npm-shims.ts'
import { sameLocalSiteProjectRoot } from '../../paths.ts'
import { detectLocalSitePackageManager } from '../../runtime/package-manager.ts'
import type { LocalSitesService } from '../local-sites.ts'
import { agentFolder, isRegisteredWorkspace, MAX_COMMAND_ARGUMENTS, runInAgentShell, shellWait } from './shell.ts'

/**
 * The text names the tool and its run_in_background parameter literally, so renaming either one
 * below means changing it here too.
 */
const PROMPT = `For a registered local npm website, use site_run to run Node or npm commands: it brings the desktop's shipped runtime. It keeps the normal shell approval and sandbox. Never install Node or npm globally, and never switch the project's package manager. The site runtime variables apply only to that command's process tree.
Run a dev server with run_in_background: true and follow the returned job with job_output. Check the job's status and error output before you probe it over HTTP, and between a bounded number of probes. When it exits, stop probing at once and diagnose the exit. Never wait in long shell sleeps or port-polling loops. Stop only the job that you started, with job_kill.`

/** Lets agents run the shipped Node and npm in the user's sites, with the rights of their own shell. */
export function registerSiteRuntimeTool(
  ctx: Context,
  runtime: DesktopNpmRuntime,
  sites: Pick<LocalSitesService, 'list'>,
): void {
  const prompt = { name: 'desktop:site-runtime', order: 8991, text: PROMPT }
  ctx.effect(() => ctx.systemPrompt.section(prompt), 'kvr-plugin-desktop: prompt of site_run')
  ctx.effect(
    () => ctx.tools.register(siteRuntimeTool(ctx, runtime, sites), { first: true }),
    'kvr-plugin-desktop: tool site_run',
  )
}

/**
 * The checks sit in execute and so run anew for each call: a site that has left the list or
 * changed its package manager since registration is refused at the next call.
 */
function siteRuntimeTool(ctx: Context, runtime: DesktopNpmRuntime, sites: Pick<LocalSitesService, 'list'>): Tool {
  return defineTool({
    name: 'site_run',
    description:
      'Run Node or npm inside the current registered npm website using the desktop runtime and the existing shell permissions. No system Node/npm installation is needed.',
    parameters: {
      command: { type: 'string', enum: ['node', 'npm'], required: true, description: 'Bundled command to execute.' },
      args: {
        type: 'array',
        items: { type: 'string' },
        required: true,
        description: 'Separate argv values, for example ["run", "build"]. Do not pass a shell command string.',
      },
      description: { type: 'string', required: true, description: 'Purpose of this command for the user.' },
      timeoutMs: {
        type: 'number',
        description:
          'Foreground wait, at most 180000 ms. If the shell returns a background job, follow that job instead of repeating the command.',
      },
      run_in_background: {
        type: 'boolean',
        description:
          'For dev servers, return a managed job ID immediately. Follow it with job_output and stop it with job_kill. Check process exit before waiting for HTTP.',
      },
      sandbox_permissions: {
        type: 'string',
        enum: ['workspace-write', 'danger-full-access'],
        description: 'Only after a sandbox denial, request the existing shell approval flow.',
      },
      justification: { type: 'string', description: 'Reason for the requested shell sandbox escalation.' },
    },
    output: textOutput,
    // An empty description gets the fixed title. One of blanks is shown as it stands, and execute
    // refuses it later.
    presentCall: ({ description }) => ({ title: description || 'Use the site’s Node', kind: 'execute' }),
    // What stays in `wish` is the description, the background flag and the two sandbox fields.
    // They go to the shell tool unchanged, and runInAgentShell drops those that are undefined.
    execute: async ({ command, args, timeoutMs, ...wish }, call) => {
      const root = await agentFolder(ctx, call.agent, call.signal)
      if (!root) throw new Error('site_run requires a website workspace')
      // A function, so that the sites are listed only once the folder has passed as a registered
      // workspace.
      const isSite = async () => (await sites.list()).some((site) => sameLocalSiteProjectRoot(site.root, root))
      if (!(await isRegisteredWorkspace(ctx, root)) || !(await isSite())) {
        throw new Error('Current workspace is not a registered website')
      }
      if ((await detectLocalSitePackageManager(root)) !== 'npm') {
        throw new Error('site_run is only available for npm websites; retain this project’s package manager')
      }
      // 256 arguments pass and 257 do not. The path of the npm script, added later, does not
      // count.
      if (args.length > MAX_COMMAND_ARGUMENTS || !wish.description.trim()) throw new Error('Invalid site command')
      // Without a wish this is 120000 ms. The range excludes 0 and includes 180000.
      const waitMs = shellWait(timeoutMs, 'Invalid site command timeout')
      // The platform must be the runtime's own. It chooses pwsh or bash here and the syntax in
      // siteRuntimeShellCommand, and a mismatch would send one shell the language of the other.
      return await runInAgentShell(ctx, call, {
        tool: 'site_run',
        callId: 'site-shell',
        platform: runtime.options.platform,
        signal: call.signal,
        input: {
          ...wish,
          workdir: root,
          timeoutMs: waitMs,
          command: siteRuntimeShellCommand(runtime, command, args, process.env),
        },
        failure: 'Site command was rejected or failed',
        exitFailure: 'Site command exited before completing successfully',
      })
    },
  })
}

/** The command line that runs one of the shipped commands, for the shell of the runtime's platform. */
export function siteRuntimeShellCommand(
  runtime: DesktopNpmRuntime,
  command: 'node' | 'npm',
  args: readonly string[],
  parent: NodeJS.ProcessEnv,
): string {
  // Arguments and environment values end at a NUL when they are handed to a process, so such an
  // argument could not arrive whole.
  if (args.some((argument) => argument.includes('\0'))) throw new Error('Site command arguments cannot contain NUL')
  const { platform, nodeExecutable, npmCli } = runtime.options
  // In this record, undefined means that the variable is to be removed. The loop below adds such
  // entries before a builder reads them.
  const changes = runtime.environment(parent)
  // A site has no business in the application's own folder.
  for (const name of Object.keys({ ...parent, ...changes })) {
    // Windows ignores the case of these names, so a parent's `Velquarin_Home` is removed under its
    // own spelling. The parent's names have to be looked through as well, since the shell could
    // inherit a variable that the changes do not mention.
    if (name.toUpperCase() === 'VELQUARIN_HOME') changes[name] = undefined
  }
  // npm is a script that Node runs: `npm run build` becomes Node with the npm script, `run` and
  // `build`.
  const argv = [...(command === 'npm' ? [npmCli] : []), ...args]
  const environment = Object.entries(changes)
  // The PowerShell builder gets no executable. Its script calls `$env:VLQ_SITE_NODE`, which the
  // environment must therefore set.
  return platform === 'win32' ? forPowerShell(environment, argv) : forPosixShell(environment, [nodeExecutable, ...argv])
}

type Environment = [name: string, value: string | undefined][]

/**
 * Names are written unquoted and have to be plain identifiers, while values and arguments are
 * quoted.
 */
function forPosixShell(environment: Environment, argv: string[]): string {
  const removed = environment.filter(([, value]) => value === undefined)
  const set = environment.filter((entry): entry is [string, string] => entry[1] !== undefined)
  // `exec` puts the program in the shell's place, so its exit code is the command's own. It must
  // stay last, as nothing after it would run.
  return [
    ...removed.map(([name]) => `unset ${name}`),
    ...set.map(([name, value]) => `export ${name}=${quoteForPosixShell(value)}`),
    `exec ${argv.map(quoteForPosixShell).join(' ')}`,
  ].join('\n')
}

/** Run by the shipped Node with `-e`: PowerShell would take the arguments apart on a command line. */
export const WINDOWS_SITE_ARGV_RUNNER = [
  'const args=JSON.parse(process.env.VLQ_SITE_RUN_ARGV)',
  'delete process.env.VLQ_SITE_RUN_ARGV',
  RUN_NODE_AGAIN,
].join(';')

/**
 * The arguments travel as JSON in a variable that is set after the environment, so no entry there
 * can replace it. `-InputObject` keeps a single argument a list, where a pipe would unroll it to a
 * bare string. The `finally` block clears the variable even if the call throws, and a missing exit
 * code counts as 1.
 */
function forPowerShell(environment: Environment, argv: string[]): string {
  return [
    "$ErrorActionPreference = 'Stop'",
    ...environment.map(([name, value]) =>
      value === undefined
        ? `Remove-Item -LiteralPath 'Env:${name}' -ErrorAction SilentlyContinue`
        : `$env:${name} = ${quoteForPowerShell(value)}`,
    ),
    `$siteArgv = [string[]]@(${argv.map(quoteForPowerShell).join(', ')})`,
    '$env:VLQ_SITE_RUN_ARGV = ConvertTo-Json -InputObject $siteArgv -Compress',
    'try {',
    `  & $env:VLQ_SITE_NODE -e ${quoteForPowerShell(WINDOWS_SITE_ARGV_RUNNER)}`,
    '  if ($null -eq $LASTEXITCODE) { exit 1 }',
    '  exit $LASTEXITCODE',
    '} finally {',
    "  Remove-Item -LiteralPath 'Env:VLQ_SITE_RUN_ARGV' -ErrorAction SilentlyContinue",
    '}',
  ].join('\n')
}
