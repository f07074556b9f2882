import type { SubprocessExit, SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { resolvePath } from './folder.ts'
import type { Tool } from './tools.ts'
import { defineTool } from './tools.ts'

const DEFAULT_TIMEOUT_MS = 120_000
const LONGEST_TIMEOUT_MS = 3_600_000
const OUTPUT_BYTES = 30_000

interface Run {
  output: string
  exit: SubprocessExit
  /** Set when the command was stopped because its time was over. */
  timeoutMs?: number
}

/** `bash`, or `pwsh` on Windows. Every command gets a shell of its own. */
export function shellTool(ctx: Context, platform = process.platform): Tool {
  const name = platform === 'win32' ? 'pwsh' : 'bash'
  return defineTool({
    name,
    description: `Run a command in a new ${platform === 'win32' ? 'PowerShell' : 'bash'} and read its output. It cannot ask questions.`,
    parameters: z.object({
      command: z.string().min(1),
      description: z.string().optional().describe('What the command does, in a few words for the user.'),
      workdir: z.string().optional().describe('Folder to run in; without it the working directory.'),
      timeoutMs: z.int().min(1).max(LONGEST_TIMEOUT_MS).default(DEFAULT_TIMEOUT_MS),
    }),
    execute: async ({ command, workdir, timeoutMs }, call): Promise<Run> => {
      const timeout = AbortSignal.timeout(timeoutMs)
      const handle = ctx.subprocess.spawn({
        argv: [...(await shell(ctx, platform)), command],
        cwd: await resolvePath(ctx, call, workdir),
        stdio: { stdin: 'ignore', stdout: { maxBytes: OUTPUT_BYTES }, stderr: { maxBytes: OUTPUT_BYTES } },
        graceMs: 2_000,
        signal: AbortSignal.any([call.signal, timeout]),
      })
      const exit = await handle.done
      return { output: outputOf(handle), exit, timeoutMs: timeout.aborted ? timeoutMs : undefined }
    },
    render: ({ output, exit, timeoutMs }) => {
      const end = timeoutMs
        ? `Stopped after ${timeoutMs} ms.`
        : exit.exitCode === null
          ? `Ended by ${exit.signal}.`
          : exit.exitCode
            ? `Failed with exit code ${exit.exitCode}.`
            : output
              ? ''
              : 'Done, without output.'
      return [output.trimEnd(), end && `[${end}]`].filter(Boolean).join('\n')
    },
  })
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
