import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { Context } from '@kestrove-ai/ravlin'
import { stateOf } from './job-tools.ts'
import type { Jobs } from './jobs.ts'

const LONGEST_OUTPUT = 4_000

/** An agent that did not wait for its job gets a message when that has ended by itself. */
export function reportToAgents(ctx: Context, jobs: Jobs): () => void {
  return jobs.events.subscribe({}, ({ type, awaited, job }) => {
    if (type !== 'settled' || awaited || job.status === 'ended') return
    const agent = ctx.get('agents')?.get(job.owner)
    const lastTurn = agent?.session.events.findLast((event) => event.type === 'turn/end')
    // Whoever has stopped the agent does not want it to begin again by itself.
    if (!agent || (agent.status === 'idle' && lastTurn?.data.reason.kind === 'aborted')) return
    const output = jobs.output(job.id, job.owner).text.trim().slice(-LONGEST_OUTPUT)
    const text = `The background job ${job.id} is over. ${stateOf(job)}\n\n${job.title}\n\nIts last output:\n\n${output || '(none)'}`
    const source = { kind: 'job-settled', jobId: job.id, deliveryContext: job.deliveryContext }
    agent.join(createUserMessage({ content: [{ type: 'text', text }], source }))
  })
}
