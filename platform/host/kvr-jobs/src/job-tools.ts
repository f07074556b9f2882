/*
 * Gives agents two tools over the job registry, one to read a job's output and one to end it, and
 * puts a job's state into words, also for the message about its end. Both tools pass the calling
 * agent's id as owner, so the registry refuses the jobs of others.
 */
import type { Tool, ToolCall } from '@kestrove-ai/kvr-tools'
import { defineTool, textOutput } from '@kestrove-ai/kvr-tools'
import type { Jobs } from './jobs.ts'
import type { Job, JobOffset } from './running-job.ts'

const LONGEST_WAIT_MS = 120_000
/** For a job to end after it was asked to. */
const KILL_MS = 10_000

const jobId = { type: 'string', required: true, description: 'As the shell has told it.' } as const

/** Each `job_output` goes on where the last one ended. */
export function jobTools(jobs: Jobs): Tool[] {
  // Keyed by the job object that the registry lists, so an offset can go when its job does.
  const read = new WeakMap<Job, JobOffset>()
  return [
    defineTool({
      name: 'job_output',
      description: 'Read what a background job has written since you last looked, and whether it still runs.',
      parameters: {
        jobId,
        waitMs: {
          type: 'integer',
          description: `Wait for its end first, but no longer than this, at most ${LONGEST_WAIT_MS}. Use it instead of sleeping in the shell.`,
        },
      },
      output: textOutput,
      presentCall: () => ({ title: 'Follow background job', kind: 'execute' }),
      execute: async ({ jobId: id, waitMs = 0 }, call) => {
        const owner = ownerOf(call)
        // A timeout is no error here: the output so far is read all the same. A job that ends
        // during the wait settles as awaited, so no message about it follows. A waitMs of 500000
        // waits 120000.
        if (waitMs > 0) await jobs.waitForEnd(id, owner, within(Math.min(waitMs, LONGEST_WAIT_MS), call))
        // Undefined for an unknown id; `jobs.output` then throws before `job!` is used.
        const job = jobs.list(owner).find((other) => other.id === id)
        const { text, next, lossy } = jobs.output(id, owner, job && read.get(job))
        read.set(job!, next)
        const beginning = lossy ? '[Some output is left out here.]\n' : ''
        return `${beginning}${text ? `${text.trimEnd()}\n` : ''}[${text ? '' : 'Nothing new. '}${stateOf(job!)}]`
      },
    }),
    defineTool({
      name: 'job_kill',
      description: 'End a background job with everything that it has started.',
      parameters: { jobId },
      output: textOutput,
      presentCall: () => ({ title: 'End background job', kind: 'execute' }),
      execute: async ({ jobId: id }, call) => {
        jobs.kill(id, ownerOf(call))
        // For a job that is already over, `kill` changes nothing and this is true at once.
        if (await jobs.waitForEnd(id, ownerOf(call), within(KILL_MS, call))) return `${id} has ended.`
        throw new Error(`${id} was asked to end but still runs.`)
      },
    }),
  ]
}

/** One sentence. */
export function stateOf({ status, exit, reason }: Job): string {
  if (status === 'running') return 'Still running.'
  if (status === 'stopping') return 'Is about to end.'
  if (reason) return `Was ended: ${reason}`
  // There is no exit for a command that left something behind.
  if (!exit || status === 'ended') return 'Has ended.'
  return exit.exitCode === null ? `Ended by ${exit.signal}.` : `Ended with exit code ${exit.exitCode}.`
}

function within(ms: number, { signal }: ToolCall): AbortSignal {
  return AbortSignal.any([signal, AbortSignal.timeout(ms)])
}

function ownerOf({ agent }: ToolCall): string {
  if (!agent) throw new Error('Only an agent has background jobs.')
  return agent.id
}
