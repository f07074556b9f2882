import path from 'node:path'
import type { SubprocessExit, SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import type { Context } from '@kestrove-ai/ravlin'
import { folderOf } from './folder.ts'
import type { Tool } from './tool.ts'
import { defineTool } from './tool.ts'

const DEFAULT_TIMEOUT_MS = 120_000
const LONGEST_TIMEOUT_MS = 3_600_000
const OUTPUT_BYTES = 30_000
/** For the rest of a stopped command's processes to end. */
const LONGEST_END_MS = 3_000

interface Run {
  output: string
  exit: SubprocessExit
  /** Set when the command was stopped because its time was over. */
  timeoutMs?: number
  /** Something that the command started is still there. */
  goesOn: boolean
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
      timeoutMs: { type: 'integer', description: `How long it may take, ${DEFAULT_TIMEOUT_MS} unless given.` },
    },
    output: { render: (run: Run) => [{ type: 'text', text: textOf(run) }] },
    execute: async ({ command, workdir = '.', timeoutMs = DEFAULT_TIMEOUT_MS }, call): Promise<Run> => {
      const timeout = AbortSignal.timeout(Math.min(Math.max(1, timeoutMs), LONGEST_TIMEOUT_MS))
      const handle = ctx.subprocess.spawn({
        argv: [...(await shell(ctx, platform)), command],
        cwd: path.resolve(await folderOf(ctx, call), workdir),
        stdio: { stdin: 'ignore', stdout: { maxBytes: OUTPUT_BYTES }, stderr: { maxBytes: OUTPUT_BYTES } },
        graceMs: 2_000,
      })
      // Only until the command ends: a server that it left behind runs on, and ends with the application.
      const limit = AbortSignal.any([call.signal, timeout])
      const stop = () => handle.terminate()
      limit.addEventListener('abort', stop)
      if (limit.aborted) stop()
      const exit = await handle.done
      limit.removeEventListener('abort', stop)
      const goesOn = !(await handle.waitForExit(AbortSignal.timeout(limit.aborted ? LONGEST_END_MS : 20)))
      return { output: outputOf(handle), exit, timeoutMs: timeout.aborted ? timeoutMs : undefined, goesOn }
    },
  })
}

function textOf({ output, exit, timeoutMs, goesOn }: Run): string {
  const notes: string[] = []
  if (timeoutMs) notes.push(`Stopped after ${timeoutMs} ms.`)
  else if (exit.exitCode === null) notes.push(`Ended by ${exit.signal}.`)
  else if (exit.exitCode) notes.push(`Failed with exit code ${exit.exitCode}.`)
  else if (!output) notes.push('Done, without output.')
  if (goesOn) notes.push('Something that it started is still running.')
  return [output.trimEnd(), notes.length && `[${notes.join(' ')}]`].filter(Boolean).join('\n')
}

async function shell({ subprocess }: Context, platform: NodeJS.Platform): Promise<string[]> {
  if (platform !== 'win32') return [await subprocess.resolveExecutable('bash').catch(() => '/bin/sh'), '-c']
  const executable = await subprocess.resolveExecutable('pwsh').catch(() => 'powershell.exe')
  return [executable, '-NoLogo', '-NoProfile', '-NonInteractive', '-Command']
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
