import type { ModelChoice, SessionEvent, SessionEventBody, SessionHeader } from './contract.ts'
import type { SessionInfo } from './persistence.ts'

/** A session that is open in this process. */
export interface Session {
  readonly id: string
  readonly header: SessionHeader
  readonly events: readonly SessionEvent[]
  readonly info: SessionInfo
  /** The model that was asked last. */
  readonly request: ModelChoice | undefined
  /** Writes an event to the log and tells "session/event". */
  append(body: SessionEventBody): SessionEvent
}

/** The service `sessions`. */
export interface Sessions {
  get(id: string): Session | undefined
  /** Every session there is, open or not, newest first. */
  list(): Promise<SessionInfo[]>
  create(header: NewSession, events?: readonly SessionEventBody[]): Promise<Session>
  open(id: string): Promise<Session>
  /** Whether the session's log has reached the disk. */
  flush(session: Session): Promise<boolean>
  /** Tells "session/disposed", waits for its listeners and closes the log. */
  close(id: string): Promise<void>
}

export type NewSession = Omit<SessionHeader, 'version' | 'id' | 'createdAt'> & { id?: string }
