import { realpath } from 'node:fs/promises'
import type { Agent } from '@kestrove-ai/kvr-agent'
import type { ShellOutcome, ToolCall, ToolRequest } from '@kestrove-ai/kvr-tools'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { sameLocalSiteProjectRoot } from '../../paths.ts'

/** What a tool lets its own command line run with. */
interface AgentShellCommand {
  /** The tool that makes the call, as the model knows it. */
  tool: string
  /** Of the nested call, after the tool's own. */
  callId: string
  platform: NodeJS.Platform
  input: AgentShellInput
  signal: AbortSignal
  /** Said of a failure without a text of its own. */
  failure: string
  /** The same of a command that has ended badly. Without it, the model judges that by the output. */
  exitFailure?: string
}

interface AgentShellInput {
  command: string
  workdir: string
  description: string
  timeoutMs: number
  run_in_background?: boolean
  sandbox_permissions?: string
  justification?: string
}

/**
 * Runs a command line through the agent's own shell tool, so that the user is asked and the sandbox holds as if the
 * agent had written it itself. Answers the output.
 */
export async function runInAgentShell(ctx: Context, call: ToolCall, command: AgentShellCommand): Promise<string> {
  const { agent, rootCallId, token: parent, toolSet } = call
  const { tool, callId, platform, input, signal, failure, exitFailure } = command
  const name = platform === 'win32' ? 'pwsh' : 'bash'
  assertShellTakes(ctx.tools.get(name, agent)?.parameters ?? {}, tool, input)
  const given = Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined))
  const request: ToolRequest = {
    callId: `${call.callId}:${callId}`,
    rootCallId,
    parent,
    toolSet,
    agent,
    signal,
    name,
    input: given,
  }
  const { dispatch, outcome } = await ctx.tools.prepare(request)
  const { result, contexts, concludesTurn } = await ctx.tools.complete(
    request,
    dispatch ? await ctx.tools.dispatch(dispatch) : outcome,
  )
  for (const context of contexts) call.deferContext(context)
  const text = result.content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
  if (result.failed) throw new Error(text || failure)
  if (exitFailure && hasFailed(result.value as ShellOutcome | undefined)) throw new Error(text || exitFailure)
  if (concludesTurn) call.concludeTurn()
  return text
}

/** The model may list no more, for any command. */
export const MAX_COMMAND_ARGUMENTS = 256

/** How long the shell may wait for a command, by the model's wish. Later it has to follow the job. */
export function shellWait(timeoutMs = 120_000, invalid: string): number {
  if (!(timeoutMs > 0 && timeoutMs <= 180_000)) throw new Error(invalid)
  return timeoutMs
}

/** The folder in which the agent works, behind all links. */
export async function agentFolder(
  ctx: Context,
  agent: Agent | undefined,
  signal: AbortSignal,
): Promise<string | undefined> {
  const folder = agent && (await ctx.workingDirectory.ensure(agent, signal))
  return folder && (await realpath(folder))
}

export async function isRegisteredWorkspace(ctx: Context, folder: string): Promise<boolean> {
  const folders = await Promise.all(ctx.workspaceRegistry.list().map(({ path }) => realpath(path).catch(() => path)))
  return folders.some((workspace) => sameLocalSiteProjectRoot(workspace, folder))
}

function assertShellTakes(parameters: object, tool: string, input: AgentShellInput): void {
  const takes = (name: keyof AgentShellInput) => Object.hasOwn(parameters, name)
  if (input.run_in_background && !takes('run_in_background')) {
    throw new Error(
      `The active shell does not support managed background jobs; ${tool} cannot start this background command`,
    )
  }
  if (input.sandbox_permissions !== undefined && !(takes('sandbox_permissions') && takes('justification'))) {
    throw new Error(
      `The active shell does not support per-call sandbox approval; ${tool} cannot apply this permission request`,
    )
  }
}

function hasFailed(outcome: ShellOutcome | undefined): boolean {
  if (outcome?.kind !== 'foreground') return false
  const { exitCode, signal, timedOut, aborted } = outcome
  return exitCode !== 0 || signal !== null || timedOut || aborted
}
