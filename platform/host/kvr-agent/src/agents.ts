import type { AssistantMessage, NewSession, Session, SessionEvent, UserMessage } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'

/** The service `agents`: who works in the sessions that are open in this process. */
export interface Agents {
  /** The agent of an open session; its id is the session's. */
  get(id: string): Agent | undefined
  list(): Agent[]
  /** Starts a session and its agent. */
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
  readonly inbox: Inbox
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
export interface StopReason {
  kind: 'user' | 'parent' | 'shutdown'
}

export interface Inbox {
  /** Messages that wait for a turn, oldest first. */
  readonly nextTurn: readonly UserMessage[]
  remove(messageId: string): boolean
}

export interface AgentStep {
  agent: Agent
  /** The messages that this step is about to take; a handler may change the list in place. */
  messages: UserMessage[]
  signal: AbortSignal
}

export type StepAnswer = { kind: 'continue' | 'reject' }

declare module '@kestrove-ai/ravlin' {
  interface Services {
    agents: Agents
  }

  interface Events {
    'agent/created': (event: { agent: Agent }) => void
    'agent/disposed': (event: { agent: Agent }) => void
    'agent/status': (event: { agent: Agent; status: AgentStatus }) => void
    'agent/error': (event: { agent: Agent; error: unknown }) => void
    /** The answer under way grew; `parts` are the places of the parts that changed. */
    'agent/partial': (event: { agent: Agent; message: AssistantMessage; parts: number[] }) => void
    /** A waterfall before every step of a turn; answering "reject" instead of calling `next` ends the turn. */
    'agent/pre-step': (step: AgentStep, next: () => Promise<StepAnswer>) => Promise<StepAnswer>
    'agent/inbox/inserted': (event: { agent: Agent; message: UserMessage }) => void
    /** A message came to the inbox or left it. */
    'agent/inbox/changed': (event: { agent: Agent }) => void
    /** A turn has taken the message for good. */
    'agent/inbox/claimed': (event: { agent: Agent; message: UserMessage; turn: string }) => void
  }
}
