import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import type {} from '@kestrove-ai/kvr-agent-preset-registry'
import type {
  AgentOptions,
  AssistantMessage,
  NewSession,
  Session,
  SessionEvent,
  UserMessage,
} from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { AgentModel } from './agent-model.ts'
import type { Inbox } from './inbox.ts'
import { TurnAgent } from './turn-agent.ts'

/** The service `agents`: who works in the sessions that are open in this process. */
export interface Agents {
  /** The agent of an open session; its id is the session's. */
  get(id: string): Agent | undefined
  list(): Agent[]
  /** Starts a session and its agent. */
  create(options: NewAgent): Promise<{ agent: Agent }>
  /** The agent of a stored session, which is opened when it is not open yet. */
  open(id: string): Promise<Agent>
  /** Runs `work` on behalf of nobody: outside the asynchronous context of whoever calls, such as an agent's tool. */
  withoutInitiator<T>(work: () => T): T
}

export interface NewAgent {
  sessionId?: string
  /** What the session's header says of it. */
  meta: Omit<NewSession, 'id' | 'agentOptions'>
  /** The agent's model; without it the one of new conversations. */
  agentOptions?: AgentOptions
  /**
   * Runs with the agent's own context, where it may add tools, prompt sections and plugins, before the first turn. An
   * agent that was closed and comes back lacks them: "agent/created" is the place for what it must never be without.
   */
  setup?: (ctx: Context) => unknown
  /** What the session goes on from. */
  past?: readonly SessionEvent[]
}

export interface Agent {
  readonly id: string
  /** A context with events of its own: "agent/pre-step" and "agent/inbox/…" are raised here. */
  readonly ctx: Context
  readonly session: Session
  readonly status: AgentStatus
  readonly inbox: Pick<Inbox, 'nextTurn' | 'nextStep' | 'remove'>
  readonly model: Pick<AgentModel, 'current' | 'choose'>
  /** The answer under way. */
  readonly partial: AssistantMessage | undefined
  /** Why the model has to be asked once more, while it has not answered yet. */
  readonly delay: string | undefined
  /**
   * Queues a message for a turn of its own. What the user writes brings along what a stop has left in the queue, unless
   * it is sent `alone`: he may have asked for something else with a click.
   */
  followup(message: UserMessage, options?: { alone?: boolean }): void
  /** Brings a message into the turn under way, at its next step. It has a turn of its own when there is no such step. */
  join(message: UserMessage): void
  /** Stops the turn under way. What is queued runs next, or with `keepInbox` waits until the user sends something. */
  cancel(reason: StopReason, options?: { keepInbox?: boolean }): void
  /** Goes on after a stop or a failure: with what waits, else with the last turn, which nobody has to ask for again. */
  resume(): void
  /** Settles when no turn runs, though a stop may have left something in the queue; fails when the last turn failed. */
  whenIdle(): Promise<void>
}

export type AgentStatus = 'idle' | 'running'

/** The abort reason of a step's signal. */
export type StopReason = { kind: 'user' | 'shutdown' } | { kind: 'parent'; agent: Agent }

export interface AgentStep {
  agent: Agent
  /** The messages that this step is about to take; a handler may change the list in place. */
  messages: UserMessage[]
  signal: AbortSignal
}

export type StepAnswer = { kind: 'continue' | 'reject' }

/** That of the host's start, on which nobody's call has left anything. */
const outsideOfCalls = AsyncLocalStorage.snapshot()

export class AgentRegistry implements Agents {
  readonly #ctx: Context
  readonly #agents = new Map<string, TurnAgent>()
  readonly #entering = new Map<string, Promise<Agent>>()
  readonly #leaving = new Map<string, Promise<void>>()

  constructor(ctx: Context) {
    this.#ctx = ctx
    ctx.on('session/disposed', ({ id }) => this.#dispose(id))
    ctx.on('session/in-use', ({ id }) => this.#isWorking(id) || undefined)
  }

  get(id: string): Agent | undefined {
    return this.#agents.get(id)
  }

  list(): Agent[] {
    return [...this.#agents.values()]
  }

  async create({ sessionId: id = randomUUID(), meta, agentOptions, setup, past }: NewAgent): Promise<{ agent: Agent }> {
    const ctx = this.#contextOf(id)
    // What goes on from another conversation is the same kind of agent.
    const usual = past || meta.parentSession ? undefined : this.#ctx.agentPresets.resolve()?.id
    const header = { id, ...meta, agentPreset: meta.agentPreset ?? usual, agentOptions }
    try {
      await setup?.(ctx)
      if (header.agentPreset) await this.#ctx.agentPresets.mount(ctx, header.agentPreset)
      return { agent: this.#enter(ctx, await this.#ctx.sessions.create(header, past)) }
    } catch (error) {
      await ctx.fiber.dispose()
      throw error
    }
  }

  async open(id: string): Promise<Agent> {
    const session = await this.#ctx.sessions.open(id)
    const known = this.#agents.get(id) ?? this.#entering.get(id)
    if (known) return known
    const entering = this.#restore(session).finally(() => this.#entering.delete(id))
    this.#entering.set(id, entering)
    return entering
  }

  withoutInitiator<T>(work: () => T): T {
    return outsideOfCalls(work)
  }

  async disposeAll(): Promise<void> {
    await Promise.all([...this.#agents.keys()].map((id) => this.#dispose(id)))
  }

  /** A parent hears of the end of its subagents. */
  #isWorking(id: string): boolean {
    const family = this.list().filter((agent) => agent.id === id || agent.session.header.parentSession === id)
    return family.some(({ status }) => status === 'running')
  }

  async #restore(session: Session): Promise<Agent> {
    const ctx = this.#contextOf(session.id)
    const { agentPreset } = session.header
    try {
      if (agentPreset) await this.#ctx.agentPresets.mount(ctx, agentPreset)
    } catch (error) {
      // The preset may be gone for good, and the conversation must not go with it.
      this.#ctx.logger.warn(`session ${session.id} goes on without its preset:`, error)
    }
    return this.#enter(ctx, session)
  }

  /** Events, tools and prompt sections that are registered here count for this agent only. */
  #contextOf(id: string): Context {
    const { tools, systemPrompt } = this.#ctx
    return this.#ctx.isolate(`agent ${id}`).extend({ tools: tools.extend(), systemPrompt: systemPrompt.extend() })
  }

  #enter(ctx: Context, session: Session): Agent {
    const agent = new TurnAgent(this.#ctx, ctx, session)
    this.#agents.set(session.id, agent)
    this.#ctx.emit('agent/created', { agent })
    // What waited when the host stopped has its turn now, unless a listener took it out.
    agent.wake()
    return agent
  }

  async #dispose(id: string): Promise<void> {
    const agent = this.#agents.get(id)
    if (agent) {
      this.#agents.delete(id)
      const gone = agent.dispose().then(() => this.#ctx.emit('agent/disposed', { agent }))
      this.#leaving.set(
        id,
        gone.finally(() => this.#leaving.delete(id)),
      )
    }
    await this.#leaving.get(id)
  }
}
