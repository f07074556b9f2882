import { createUserMessage } from '@kestrove-ai/kvr-llm'
import { defineTool, textOutput } from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import type { Agent, Agents } from './agents.ts'

type DeliveryContext = Record<string, object>

interface Delegation {
  parent: Agent
  child: Agent
  title: string
  deliveryContext: DeliveryContext
}

/** The service `subagents`: child sessions that work for an agent beside its own turns. */
export class Subagents {
  readonly #ctx: Context
  readonly #agents: Agents
  readonly #contexts = new Map<string, (agent: Agent) => object | undefined>()

  constructor(ctx: Context, agents: Agents) {
    this.#ctx = ctx
    this.#agents = agents
  }

  /** Starts a child; when it is done it sends its parent a message of the kind "subagent-settled". */
  async start(
    parent: Agent,
    { title, prompt }: { title: string; prompt: string },
    signal?: AbortSignal,
  ): Promise<Agent> {
    const deliveryContext = this.#contextFor(parent)
    const { cwd, agentPreset } = parent.session.header
    const meta = { cwd, agentPreset, parentSession: parent.id, origin: 'subagent' } as const
    const { agent: child } = await this.#agents.create({ meta, agentOptions: parent.model.current() })
    if (signal?.aborted) {
      // Whoever stopped the parent could not know of this one.
      const { sessions, sessionPersistence } = this.#ctx
      await sessions.without(child.id, () => sessionPersistence.deleteSession(child.id))
      throw signal.reason
    }
    child.session.append({ type: 'session/title', data: { title, source: { kind: 'automatic' } } })
    this.#ctx.emit('subagent/start', { id: child.id, parentSessionId: parent.id })
    child.followup(
      createUserMessage({
        content: [{ type: 'text', text: prompt }],
        source: { kind: 'parent-agent', deliveryContext },
      }),
    )
    void this.#report({ parent, child, title, deliveryContext })
    return child
  }

  /**
   * What the messages between an agent and its children say under `key` of their source's
   * `deliveryContext`; asked for when a child is started.
   */
  deliverWith(key: string, contextOf: (agent: Agent) => object | undefined): () => void {
    this.#contexts.set(key, contextOf)
    return () => {
      if (this.#contexts.get(key) === contextOf) this.#contexts.delete(key)
    }
  }

  /** Stops the child's turn on behalf of an agent above it, and what waits for the child does not start another. */
  interrupt(id: string, { agent }: { kind: 'ancestor'; agent: Agent }): void {
    this.#agents.get(id)?.cancel({ kind: 'parent', agent }, { keepInbox: true })
  }

  #contextFor(agent: Agent): DeliveryContext {
    const entries = [...this.#contexts].map(([key, contextOf]) => [key, contextOf(agent)] as const)
    return Object.fromEntries(entries.filter((entry) => entry[1] !== undefined)) as DeliveryContext
  }

  async #report({ parent, child, title, deliveryContext }: Delegation): Promise<void> {
    const text = await child.whenIdle().then(
      () =>
        `The subagent "${title}" ${wasStopped(child) ? 'was stopped' : 'has ended'}. Its last words:\n\n${lastWords(child)}`,
      (error) => `The subagent "${title}" has failed: ${error.message}`,
    )
    this.#ctx.emit('subagent/end', { id: child.id, parentSessionId: parent.id })
    // The parent may have been closed meanwhile.
    if (this.#agents.get(parent.id) !== parent) return
    const source = { kind: 'subagent-settled', senderSessionId: child.id, deliveryContext }
    parent.followup(createUserMessage({ content: [{ type: 'text', text }], source }))
  }
}

export function subagentTool(subagents: Subagents) {
  return defineTool({
    name: 'subagent',
    description:
      'Let another agent do a task of its own beside your work. It sees nothing of this conversation, so tell it everything it needs. Its result comes to you as a message: do not wait for it, end your turn when nothing else is left to do.',
    parameters: {
      title: { type: 'string', required: true, description: 'The task in a few words.' },
      prompt: { type: 'string', required: true, description: 'The whole task.' },
    },
    output: textOutput,
    // One level is enough, and a model cannot fill the machine with agents.
    allows: ({ session }) => session.header.origin !== 'subagent',
    presentCall: () => ({ title: 'Delegate to subagent', kind: 'other' }),
    execute: async (task, { agent, signal }) => {
      if (!agent) throw new Error('Only an agent can start a subagent.')
      const child = await subagents.start(agent, task, signal)
      return `Started as session ${child.id}.`
    },
  })
}

function wasStopped({ session }: Agent): boolean {
  return session.events.findLast((event) => event.type === 'turn/end')?.data.reason.kind === 'aborted'
}

function lastWords({ session }: Agent): string {
  const last = session.events.findLast((event) => event.type === 'assistant/message')
  const texts = last?.data.message.content.flatMap((part) => (part.type === 'text' ? [part.text] : []))
  return texts?.join('\n').trim() || '(nothing)'
}
