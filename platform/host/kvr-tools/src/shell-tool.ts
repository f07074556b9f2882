import { locate, namesOwnFiles } from '@kestrove-ai/kvr-fs'
import type {} from '@kestrove-ai/kvr-jobs'
import type { PwshSpec } from '@kestrove-ai/kvr-pwsh-sandbox'
import type { SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import type { Context } from '@kestrove-ai/ravlin'
import { folderOf } from './folder.ts'
import type { Permission, Tool, ToolCall } from './tool.ts'
import { defineTool } from './tool.ts'

const DEFAULT_TIMEOUT_MS = 120_000
const LONGEST_TIMEOUT_MS = 3_600_000
const OUTPUT_BYTES = 30_000
/** For the rest of a command's processes to end, when it is over and when it was stopped. */
const END_MS = 250
const STOPPED_END_MS = 3_000

/** `value` of a result: how the command went. */
export type ShellOutcome =
  | {
      kind: 'foreground'
      exitCode: number | null
      signal: NodeJS.Signals | null
      timedOut: boolean
      aborted: boolean
      /** What the command has started and left running. */
      jobId?: string
    }
  | { kind: 'background'; jobId: string }

interface Run {
  outcome: ShellOutcome
  text: string
}

/** `bash`, or `pwsh` on Windows. Every command gets a shell of its own. */
export function shellTool(ctx: Context, platform = process.platform): Tool {
  const name = platform === 'win32' ? 'pwsh' : 'bash'
  return defineTool({
    name,
    description: `Run a command in a new ${platform === 'win32' ? 'PowerShell' : 'bash'} and read its output. It cannot ask questions.`,
    parameters: {
      command: { type: 'string', required: true },
      description: { type: 'string', description: 'What the command does, in a few words for the user.' },
      workdir: { type: 'string', description: 'Folder to run in; without it the working directory.' },
      timeoutMs: { type: 'number', description: `How long it may take, ${DEFAULT_TIMEOUT_MS} unless given.` },
      run_in_background: {
        type: 'boolean',
        description:
          'Do not wait for the end, for servers and long work. Follow the job with job_output, end it with job_kill.',
      },
    },
    output: { render: ({ text }: Run) => [{ type: 'text', text }], record: ({ outcome }) => outcome },
    permission: (input, call) => permissionOf(ctx, input, call),
    presentCall: ({ description }) => ({ title: description || 'Run command', kind: 'execute' }),
    execute: async ({ command, workdir, timeoutMs = DEFAULT_TIMEOUT_MS, run_in_background }, call): Promise<Run> => {
      // A link may lead elsewhere by now.
      const { displayReason } = await permissionOf(ctx, { command, workdir }, call)
      if (call.allowed?.displayReason.en !== displayReason.en)
        throw new Error('The folder of this command has changed since the user was asked. Try again.')
      const { agent } = call
      const jobs = agent && ctx.get('jobs')
      if (run_in_background && !jobs) throw new Error('Nothing can run in the background here.')
      const handle = await start(ctx, {
        platform,
        command,
        cwd: (await locate(await folderOf(ctx, call), workdir ?? '.')).named,
        stdio: { stdin: 'ignore', stdout: { maxBytes: OUTPUT_BYTES }, stderr: { maxBytes: OUTPUT_BYTES } },
        graceMs: 2_000,
      })
      if (run_in_background) {
        const { id: jobId } = jobs!.adopt({ agent: agent!, title: command, handle })
        const text = `Runs in the background as ${jobId}. Follow it with job_output, end it with job_kill.`
        return { outcome: { kind: 'background', jobId }, text }
      }
      const limitMs = Math.min(Math.max(1, timeoutMs), LONGEST_TIMEOUT_MS)
      const outcome = await waitForCommand(handle, call.signal, limitMs)
      const isStopped = outcome.timedOut || outcome.aborted
      const goesOn = !(await handle.waitForExit(AbortSignal.timeout(isStopped ? STOPPED_END_MS : END_MS)))
      // A server that it left behind ends with the application, and before that when somebody ends the job.
      if (goesOn && !isStopped) {
        outcome.jobId = jobs?.adopt({ agent: agent!, title: command, handle, leftBehind: true }).id
      }
      return { outcome, text: textOf(outputOf(handle), { outcome, limitMs, goesOn }) }
    },
  })
}

async function permissionOf(
  ctx: Context,
  { command, workdir = '.' }: { command: string; workdir?: string },
  call: Pick<ToolCall, 'agent' | 'signal'>,
): Promise<Permission> {
  const { target, realFolder } = await locate(await folderOf(ctx, call), workdir)
  if (await namesOwnFiles(command, target)) return permissionToReachIn(command, target)
  return permissionToRun(command, target, target === realFolder)
}

/** The reason must tell by itself what will run; the model's own description of it is no help there. */
function permissionToRun(command: string, folder: string, isUsual: boolean): Permission {
  return {
    displayReason: isUsual
      ? { en: `Run: ${command}`, zh: `运行：${command}` }
      : { en: `Run in ${folder}: ${command}`, zh: `在 ${folder} 中运行：${command}` },
    detail: command,
    covers: { kind: 'run', name: command, folder },
  }
}

/** The shell can read what no other tool may, so the user hears of it, each time. */
function permissionToReachIn(command: string, folder: string): Permission {
  const displayReason = {
    en: `Run in ${folder}, with access to the application's own keys or settings: ${command}`,
    zh: `在 ${folder} 中运行，可能读取本应用自己的密钥或设置：${command}`,
  }
  return { displayReason, detail: command }
}

type Foreground = Extract<ShellOutcome, { kind: 'foreground' }>

async function waitForCommand(handle: SubprocessHandle, signal: AbortSignal, timeoutMs: number): Promise<Foreground> {
  const timeout = AbortSignal.timeout(timeoutMs)
  const limit = AbortSignal.any([signal, timeout])
  const stop = () => handle.terminate()
  limit.addEventListener('abort', stop)
  if (limit.aborted) stop()
  const exit = await handle.done
  limit.removeEventListener('abort', stop)
  return { kind: 'foreground', ...exit, timedOut: timeout.aborted, aborted: signal.aborted }
}

function textOf(
  output: string,
  { outcome, limitMs, goesOn }: { outcome: Foreground; limitMs: number; goesOn: boolean },
): string {
  const { exitCode, signal, timedOut, jobId } = outcome
  const notes: string[] = []
  if (timedOut) notes.push(`Stopped after ${limitMs} ms.`)
  else if (exitCode === null) notes.push(`Ended by ${signal}.`)
  else if (exitCode) notes.push(`Failed with exit code ${exitCode}.`)
  else if (!output) notes.push('Done, without output.')
  if (jobId) notes.push(`What it has started still runs as ${jobId}: follow it with job_output, end it with job_kill.`)
  else if (goesOn) notes.push('Something that it started is still running.')
  return [output.trimEnd(), notes.length && `[${notes.join(' ')}]`].filter(Boolean).join('\n')
}

async function start(
  ctx: Context,
  { platform, command, ...settings }: { platform: NodeJS.Platform; command: string } & Omit<PwshSpec, 'env'>,
): Promise<SubprocessHandle> {
  const { subprocess } = ctx
  const spec = { ...settings, env: gitSettings() }
  if (platform === 'win32') {
    const pwsh = ctx.get('pwsh')
    if (!pwsh) throw new Error('PowerShell is switched off here.')
    return await pwsh.start(command, spec)
  }
  const bash = await subprocess.resolveExecutable('bash').catch(() => '/bin/sh')
  // Who ends the application by force means to end the commands of its agents, too.
  return subprocess.spawn({ ...spec, argv: [bash, '-c', command], isGuarded: true })
}

function gitSettings({ GIT_CONFIG_COUNT: before } = process.env): Record<string, string> {
  const count = Number(before) || 0
  return {
    // Nobody sees an editor. This one takes every text as it is.
    GIT_EDITOR: ':',
    GIT_SEQUENCE_EDITOR: ':',
    // Else any folder that an agent has written could pass for a repository, and its settings name programs.
    GIT_CONFIG_COUNT: `${count + 1}`,
    [`GIT_CONFIG_KEY_${count}`]: 'safe.bareRepository',
    [`GIT_CONFIG_VALUE_${count}`]: 'explicit',
  }
}

function outputOf({ collected }: SubprocessHandle): string {
  return [collected.stdout, collected.stderr]
    .map((stream) => {
      const { text = '', lossy = false } = stream?.readFrom(0) ?? {}
      return lossy ? `[The beginning is left out.]\n${text}` : text
    })
    .filter(Boolean)
    .join('\n')
}
