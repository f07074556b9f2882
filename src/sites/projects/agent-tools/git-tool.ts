import type { Agent } from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-approval'
import type {} from '@kestrove-ai/kvr-jobs'
import { defineTool, type Tool, textOutput } from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { quoteForPosixShell, quoteForPowerShell } from '../../../common/shell-quote.ts'
import { SITE_GIT_CREDENTIAL_ARGS, SITE_GIT_MANNERS, siteGitEnvironment } from '../../git/credentials.ts'
import { refuse } from '../../git/refuse.ts'
import { assertTrustedRepository, gitOutputOrUndefined } from '../../git/runner.ts'
import { repositoryPermission } from '../../git/trust/repository-consents.ts'
import { whileUserWaits } from '../../git/trust/trust.ts'
import { duringGitPull } from '../../git/work-tree/git-pull.ts'
import { hasActiveJobs } from '../../session-jobs.ts'
import type { SiteOwnershipScope } from '../../sign-in.ts'
import type { LocalSiteGitRuntime } from '../../site.ts'
import { gitReader } from '../git.ts'
import type { LocalSitesService } from '../local-sites.ts'
import { agentFolder, isRegisteredWorkspace, MAX_COMMAND_ARGUMENTS, runInAgentShell, shellWait } from './shell.ts'

const COMMANDS = ['fetch', 'pull', 'push'] as const
type Command = (typeof COMMANDS)[number]

type Bootstrap = LocalSiteGitRuntime['bootstrap']

const PROMPT = `Use site_git for fetch, pull and push in the current Git workspace. No website-list association is needed. It uses the repository's own remote and branch configuration, and the same packaged Git and credential manager as the website list, through the normal shell approval and sandbox.
To push a review branch, pass an explicit remote and a branch or refspec; omit them to use Git's defaults.
Never read or export credentials, and never change credential helpers, accounts or stores to get round an error. When a sign-in is cancelled, credentials are rejected or access is denied, stop, explain the failure and wait for the user. Never repeat the authentication by yourself, and never ask for wider permissions after a repository has denied access.`

type Sites = Pick<LocalSitesService, 'withRepositoryGitAccess' | 'ownership'>

/** Fails when what the session was asked to do forbids the command, or is over. */
type AssertSessionCurrent = (sessionId: string, command?: Command) => void

/** Lets agents reach the remote of the repository in which they work, without ever seeing its credentials. */
export function registerSiteGitTool(
  ctx: Context,
  bootstrap: Bootstrap,
  platform: NodeJS.Platform,
  sites: Sites,
  assertSessionCurrent: AssertSessionCurrent = () => undefined,
): void {
  const tool = siteGitTool(ctx, { bootstrap, platform, sites, assertSessionCurrent })
  const prompt = { name: 'desktop:site-git', order: 8992, text: PROMPT }
  ctx.effect(() => ctx.systemPrompt.section(prompt), 'kvr-plugin-desktop: prompt of site_git')
  ctx.effect(() => ctx.tools.register(tool, { first: true }), 'kvr-plugin-desktop: tool site_git')
}

interface Parts {
  bootstrap: Bootstrap
  platform: NodeJS.Platform
  sites: Sites
  assertSessionCurrent: AssertSessionCurrent
}

function siteGitTool(ctx: Context, { bootstrap, platform, sites, assertSessionCurrent }: Parts): Tool {
  const fences = new AgentFences()
  return defineTool({
    name: 'site_git',
    description:
      'Fetch, pull or push the current Git workspace using its remote configuration and the same Git/GCM login as the website list. No website-list association is required. Uses existing shell permissions; credentials stay in the native helper.',
    parameters: {
      command: { type: 'string', enum: COMMANDS, required: true, description: 'Git network operation.' },
      args: {
        type: 'array',
        items: { type: 'string' },
        required: true,
        description:
          'Separate Git arguments, e.g. ["-u", "origin", "review/my-change"]. Use [] for repository defaults.',
      },
      description: { type: 'string', required: true, description: 'Purpose of the operation.' },
      timeoutMs: {
        type: 'number',
        description:
          'Foreground wait, at most 180000 ms. If the shell reports a background job, follow that job; do not repeat the Git operation.',
      },
      sandbox_permissions: {
        type: 'string',
        enum: ['workspace-write', 'danger-full-access'],
        description: 'Only after a sandbox denial, use the existing shell approval flow.',
      },
      justification: { type: 'string', description: 'Reason for a shell sandbox escalation.' },
    },
    output: textOutput,
    presentCall: ({ description }) => ({ title: description || 'Use Git', kind: 'execute' }),
    execute: async ({ command, args, timeoutMs, ...wish }, call) => {
      const { agent, signal } = call
      const sessionId = agent?.session.header.id
      if (!agent || !sessionId) throw new Error('请在站点会话中操作。')
      fences.assertCurrent(agent)
      assertSessionCurrent(sessionId, command)
      signal.throwIfAborted()
      return await sites.ownership.run(async (scope) => {
        fences.hold(agent, scope)
        const root = await agentFolder(ctx, agent, signal)
        if (!root) throw new Error('site_git requires a Git workspace')
        assertSessionCurrent(sessionId)
        if (!(await isRegisteredWorkspace(ctx, root))) {
          throw new Error('Current directory is not a registered workspace')
        }
        const isInvalid = args.length > MAX_COMMAND_ARGUMENTS || args.some((argument) => argument.includes('\0'))
        if (isInvalid || !wish.description.trim()) throw new Error('Invalid site Git command')
        const waitMs = shellWait(timeoutMs, 'Invalid site Git timeout')
        signal.throwIfAborted()
        const admitted = authorizedSiteGitArgs(command, args)
        const run = async (_scope: SiteOwnershipScope, git: LocalSiteGitRuntime) => {
          assertSessionCurrent(sessionId)
          scope.assertCurrent()
          const settings = await assertTrustedRepository(git, root)
          if (command === 'pull') settings.push(...(await keepingIgnoredFiles(git, root)))
          const line = siteGitShellCommand(bootstrap, platform, root, command, admitted, settings)
          const jobs = ctx.get('jobs') ?? refuse('站点 Git 任务服务尚未就绪，请稍后重试。')
          const release = sites.ownership.trackJobs(jobs, sessionId)
          const runIt = () =>
            runInAgentShell(ctx, call, {
              tool: 'site_git',
              callId: 'site-git-shell',
              platform,
              signal: AbortSignal.any([signal, scope.signal]),
              input: { ...wish, command: line, workdir: root, timeoutMs: waitMs },
              failure: 'Site Git command was rejected or failed',
            })
          try {
            if (command !== 'pull') return await runIt()
            return await duringGitPull(gitReader(git, root), runIt, () => hasActiveJobs(jobs, sessionId))
          } finally {
            release()
          }
        }
        // In the conversation, where the question ends with the agent's work. Nobody may sit at the computer.
        const ask = async (folder: string, settings: readonly string[]) => {
          const decision = await ctx.get('approvals')?.decide({
            agent,
            callId: call.rootCallId,
            toolName: 'site_git',
            signal: AbortSignal.any([signal, scope.signal]),
            ...repositoryPermission(folder, settings),
          })
          return decision !== undefined && decision !== 'rejected'
        }
        return await whileUserWaits(() => sites.withRepositoryGitAccess(root, command, run, signal), ask)
      })
    },
  })
}

/** Binds all that an agent does in one go to the account and organisation for which it has begun. */
class AgentFences {
  readonly #scopes = new WeakMap<Agent, SiteOwnershipScope>()

  assertCurrent(agent: Agent): void {
    this.#scopes.get(agent)?.assertCurrent()
  }

  hold(agent: Agent, scope: SiteOwnershipScope): void {
    if (this.#scopes.has(agent)) return
    this.#scopes.set(agent, scope)
    const release = () => void this.#scopes.delete(agent)
    agent.whenIdle().then(release, release)
  }
}

const OPTIONS: Record<Command, readonly string[]> = {
  fetch: ['--prune', '--no-tags', '--tags', '--quiet', '--verbose'],
  pull: ['--ff-only', '--quiet', '--verbose'],
  push: ['--porcelain', '--dry-run', '--quiet', '--verbose', '-u', '--set-upstream'],
}

/** The arguments as Git gets them. Refuses all that could lose commits, here or in the cloud. */
export function authorizedSiteGitArgs(command: Command, args: readonly string[]): string[] {
  const options = args.filter((argument) => argument.startsWith('-'))
  const positional = args.filter((argument) => !argument.startsWith('-'))
  const isAllowed =
    options.every((option) => OPTIONS[command].includes(option)) &&
    positional.length <= 2 &&
    !losesCommits(command, positional[1])
  if (!isAllowed) refuse('site_git 只允许支持的 Git 选项、远程地址和分支参数。')
  const forward = command === 'pull' && !options.includes('--ff-only') ? ['--ff-only'] : []
  return [...options, '--recurse-submodules=no', ...forward, ...positional]
}

/** A plus overwrites the branch on the other side of the refspec, and a push of nothing deletes it. */
function losesCommits(command: Command, refspec = ''): boolean {
  if (command === 'push') return /^[+:]/.test(refspec)
  return refspec.startsWith('+') && !refspec.split(':')[1]?.startsWith('refs/remotes/')
}

/** A pull would write over the user's own files that Git ignores. Only a branch can be told not to. */
async function keepingIgnoredFiles(git: LocalSiteGitRuntime, root: string): Promise<string[]> {
  const branch = await gitOutputOrUndefined(git, root, ['symbolic-ref', '--quiet', '--short', 'HEAD'])
  return branch === undefined ? [] : ['-c', `branch.${branch}.mergeOptions=--no-overwrite-ignore`]
}

/** The command line that runs the packaged Git, for the platform's shell. */
export function siteGitShellCommand(
  bootstrap: Bootstrap,
  platform: NodeJS.Platform,
  root: string,
  command: Command,
  args: readonly string[],
  settings: readonly string[] = [],
): string {
  const environment = [...siteGitEnvironment(bootstrap, true, platform), ...Object.entries(SITE_GIT_MANNERS)]
  const argv = ['-C', root, ...SITE_GIT_CREDENTIAL_ARGS, ...settings, command, ...args]
  if (platform === 'win32') return forPowerShell(bootstrap.gitExecutable, environment, argv)
  return [
    '(',
    ...environment.map(([name, value]) =>
      value === undefined ? `unset ${name}` : `export ${name}=${quoteForPosixShell(value)}`,
    ),
    `exec ${[bootstrap.gitExecutable, ...argv].map(quoteForPosixShell).join(' ')}`,
    ')',
  ].join('\n')
}

/** In a PowerShell of its own, so that nothing of this stays in the agent's. */
function forPowerShell(
  gitExecutable: string,
  environment: (readonly [name: string, value: string | undefined])[],
  argv: string[],
): string {
  return `& (Join-Path $PSHOME $(if ($PSVersionTable.PSEdition -eq 'Core') { 'pwsh.exe' } else { 'powershell.exe' })) -NoProfile -NonInteractive -OutputFormat Text -Command {
  $ErrorActionPreference = 'Stop'
  $ProgressPreference = 'SilentlyContinue'
  $start = New-Object System.Diagnostics.ProcessStartInfo
${environment.map(([name, value]) => `  ${windowsVariable(name, value)}`).join('\n')}
  $start.FileName = ${quoteForPowerShell(gitExecutable)}
  $start.Arguments = ${quoteForPowerShell(argv.map(quoteForWindows).join(' '))}
  $start.UseShellExecute = $false
  $start.CreateNoWindow = $true
  $start.RedirectStandardOutput = $true
  $start.RedirectStandardError = $true
  $git = New-Object System.Diagnostics.Process
  try {
    $git.StartInfo = $start
    if (-not $git.Start()) { exit 1 }
    $output = $git.StandardOutput.BaseStream.CopyToAsync([Console]::OpenStandardOutput())
    $errors = $git.StandardError.BaseStream.CopyToAsync([Console]::OpenStandardError())
    $git.WaitForExit()
    [System.Threading.Tasks.Task]::WaitAll([System.Threading.Tasks.Task[]]@($output, $errors))
    exit $git.ExitCode
  } finally {
    $git.Dispose()
  }
}`
}

/** Set for Git alone: PowerShell's own variables can't be empty. */
function windowsVariable(name: string, value: string | undefined): string {
  const variables = '$start.EnvironmentVariables'
  if (value === undefined) return `${variables}.Remove('${name}')`
  return `${variables}['${name}'] = ${quoteForPowerShell(value)}`
}

/** One argument as Windows programs take their command line apart. */
function quoteForWindows(argument: string): string {
  return `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
}
