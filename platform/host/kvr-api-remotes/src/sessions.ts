import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type {
  AssistantMessage,
  SessionEvent,
  SessionHeader,
  SessionSummary,
  UserMessage,
} from '../../kvr-session/src/contract.ts'
import type { RemoteAnswer, RemoteFailure } from './index.ts'

export interface SessionRow extends SessionSummary {
  /** Who holds the session open, and how often. The one of `mainView` is the current conversation. */
  retainedBy: Record<string, number | undefined>
}

export interface SessionList {
  phase: 'pending' | 'ready'
  /** Newest first. */
  ids: readonly string[]
  byId: Readonly<Record<string, SessionRow>>
  projectionsBySession: Readonly<Record<string, { values: Record<string, unknown> }>>
}

/** A conversation as it stands. */
export interface SessionState {
  phase: 'loading' | 'ready'
  removed: boolean
  header?: SessionHeader
  events: readonly SessionEvent[]
  running: boolean
  /** Messages that wait for the agent's next turn. */
  queued: readonly UserMessage[]
  /** The answer under way. */
  partial?: AssistantMessage
}

export interface Session extends ExternalStore<SessionState> {
  rename(title: string): Promise<RemoteAnswer<void>>
  prompt(input: { text: string; attachmentIds?: string[] }): Promise<RemoteAnswer<{ messageId: string }>>
  stop(): Promise<RemoteAnswer<void>>
}

export interface SessionBinding {
  readonly sessionId: string
  readonly session: Session
  /** Events of this conversation only. */
  readonly scope: PageContext
}

export interface SessionReference {
  readonly sessionId: string
  /** Settles when the conversation has been read. */
  readonly ready: Promise<void>
  release(): void
}

export interface Sessions {
  readonly list: ExternalStore<SessionList>
  /** Answers the id of the new session, or of the blank one that the host used again. Fails with `SessionCreateError`. */
  create(input: { workspaceId?: string; sessionId?: string; agentPreset?: string }): Promise<string>
  /** Fails with `SessionForkError`. */
  fork(input: { sessionId: string; increaseTitle?: boolean }): Promise<string>
  search(
    query: string,
    signal?: AbortSignal,
  ): Promise<RemoteAnswer<{ items: { sessionId: string; snippet: string }[]; hasMore: boolean }>>
  /** Keeps a session open until the reference is released; its row and its binding show it at once. */
  retain(sessionId: string, options: { source: string }): SessionReference
  /** Holds the session open while `work` runs. */
  using<T>(sessionId: string, source: string, work: (binding: SessionBinding) => Promise<T>): Promise<T>
  /** The open session; nothing while nobody holds it. */
  binding(sessionId: string): SessionBinding | undefined
  scope(sessionId: string): PageContext | undefined
}

export class SessionCreateError extends Error {
  readonly rpcError: RemoteFailure

  constructor(rpcError: RemoteFailure) {
    super(rpcError.message)
    this.name = 'SessionCreateError'
    this.rpcError = rpcError
  }
}

export class SessionForkError extends Error {
  readonly rpcError: RemoteFailure

  constructor(rpcError: RemoteFailure) {
    super(rpcError.message)
    this.name = 'SessionForkError'
    this.rpcError = rpcError
  }
}
