import type { AssistantMessage, NewSession, Session, SessionEvent, UserMessage } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { Inbox } from './inbox.ts'
import { TurnAgent } from './turn-agent.ts'

/** The service `agents`: who works in the sessions that are open in this process. */
export interface Agents {
  /** The agent of an open session; its id is the session's. */
  get(id: string): Agent | undefined
  list(): Agent[]
  /** Starts a session and its agent. `past` is what the session goes on from. */
  create(header: NewSession, past?: readonly SessionEvent[]): Promise<Agent>
  /** The agent of a stored session, which is opened when it is not open yet. */
  open(id: string): Promise<Agent>
}

export interface Agent {
  readonly id: string
  /** A context with events of its own: "agent/pre-step" and "agent/inbox/…" are raised here. */
  readonly ctx: Context
  readonly session: Session
  readonly status: AgentStatus
  readonly inbox: Pick<Inbox, 'nextTurn' | 'remove'>
  /** The answer under way. */
  readonly partial: AssistantMessage | undefined
  /** Queues a message for a turn of its own. */
  followup(message: UserMessage): void
  /** Stops the turn under way. What is queued stays, and runs next. */
  cancel(reason: StopReason): void
  /** Settles when no turn runs and nothing is queued; fails when the last turn failed. */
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

export class AgentRegistry implements Agents {
  private readonly ctx: Context
  private readonly agents = new Map<string, TurnAgent>()

  constructor(ctx: Context) {
    this.ctx = ctx
    ctx.on('session/disposed', ({ id }) => this.dispose(id))
  }

  get(id: string): Agent | undefined {
    return this.agents.get(id)
  }

  list(): Agent[] {
    return [...this.agents.values()]
  }

  async create(header: NewSession, past?: readonly SessionEvent[]): Promise<Agent> {
    return this.enter(await this.ctx.sessions.create(header, past))
  }

  async open(id: string): Promise<Agent> {
    return this.enter(await this.ctx.sessions.open(id))
  }

  async disposeAll(): Promise<void> {
    await Promise.all([...this.agents.keys()].map((id) => this.dispose(id)))
  }

  private enter(session: Session): Agent {
    const known = this.agents.get(session.id)
    if (known) return known
    const agent = new TurnAgent(this.ctx, session)
    this.agents.set(session.id, agent)
    this.ctx.emit('agent/created', { agent })
    return agent
  }

  private async dispose(id: string): Promise<void> {
    const agent = this.agents.get(id)
    if (!agent) return
    await agent.dispose()
    if (this.agents.delete(id)) this.ctx.emit('agent/disposed', { agent })
  }
}
