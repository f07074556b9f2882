import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { SessionEvent, SessionHeader } from './contract.ts'

/** The service `sessionPersistence`: where the logs of all sessions are kept. */
export interface SessionPersistence {
  /** Every stored session, without opening any or looking at logs that were known before. */
  list(): Promise<SessionInfo[]>
  /** Whether the list has all sessions: it passes over a log that can't be read. */
  readonly isWhole: boolean
  /** One of them, or nothing. */
  find(id: string): Promise<SessionInfo | undefined>
  /** Looks for what other programs have done to the logs; answers whether the list has changed by it. */
  refresh(): Promise<boolean>
  create(header: SessionHeader, events: readonly SessionEvent[]): Promise<SessionLog>
  /** Opens a log for writing. Fails with `SessionAlreadyOwnedError` while another process has it open. */
  open(id: string): Promise<SessionLog>
  /** Whether everything that was said in open sessions is stored. */
  flush(): Promise<boolean>
  /** Keeps the session from everybody else, whether it is stored or not; the answer lets it go. */
  claim(id: string): Promise<() => void>
  /** The log as it is stored, or nothing. `linesOf` reads it. */
  read(id: string): Promise<Buffer | undefined>
  /** The same, understood. */
  readLog(id: string): Promise<{ info: SessionInfo; events: readonly SessionEvent[] } | undefined>
  /** Keeps values beside what the list tells of a session that is not open. */
  project(id: string, projections: SessionInfo['projections']): void
  /** Succeeds for a session that is gone already, whole or in part. */
  deleteSession(id: string): Promise<void>
}

/** One open log. */
export interface SessionLog {
  readonly header: SessionHeader
  readonly info: SessionInfo
  /** Bytes that are stored. */
  readonly size: number
  /** What was stored when the log was opened. */
  readonly events: readonly SessionEvent[]
  /** Why the last events are not stored yet, in one sentence; nothing when they are. */
  readonly unsaved: string | undefined
  /** Called when that has changed. */
  onUnsaved: (() => void) | undefined
  /** The answer that a process was writing when it died. */
  readonly interrupted: AnswerUnderWay | undefined
  append(event: SessionEvent): void
  /** Keeps an answer that grows from call to call, until its event is appended. */
  keepAnswer(answer: AnswerUnderWay): void
  project(projections: SessionInfo['projections']): void
  /** Whether everything is stored. */
  flush(): Promise<boolean>
  close(): Promise<void>
}

/** Its message grows in place. */
export type AnswerUnderWay = Extract<SessionEvent, { type: 'assistant/message' }>['data']

/** What the session list tells of one session. */
export interface SessionInfo {
  header: SessionHeader
  title: string | null
  /** Nothing has been said in it yet. */
  blank: boolean
  /** Epoch milliseconds. It rises from change to change, also when the clock does not. */
  updatedAt: number
  /** What plugins have derived from the log, by the name of the projection. */
  projections?: Readonly<Record<string, { version: number; state?: unknown }>>
}

export function newSessionInfo(header: SessionHeader): SessionInfo {
  return { header, title: null, blank: true, updatedAt: Date.parse(header.createdAt) }
}

/** The information after one more event. */
export function followSession(info: SessionInfo, event: SessionEvent): SessionInfo {
  switch (event.type) {
    case 'session/title':
      return { ...info, title: event.data.title }
    case 'inbox/inserted':
    case 'turn/end':
      return {
        ...info,
        blank: false,
        updatedAt: Math.max(info.updatedAt, Date.parse(event.time), (event.after ?? 0) + 1),
      }
    default:
      return info
  }
}

/** One line after the other: a log of some months may be longer than a text can be. */
export function* linesOf(log: Buffer): Generator<string> {
  for (let start = 0, end = 0; start < log.length; start = end + 1) {
    const found = log.indexOf('\n', start)
    end = found < 0 ? log.length : found
    yield log.toString('utf8', start, end)
  }
}

export class SessionAlreadyOwnedError extends Error {
  constructor() {
    super(
      'This conversation is open in another process. Close the window that uses it and try again.' satisfies Sentence,
    )
    this.name = 'SessionAlreadyOwnedError'
  }
}
