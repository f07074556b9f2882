import type { Session } from './sessions.ts'

/** The service `sessionTitle`: a session is named after its first message until somebody renames it. */
export interface SessionTitle {
  rename(session: Session, title: string): void
}
