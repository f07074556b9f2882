import type { Awaitable } from '@kestrove-ai/ravlin'
import type { SessionEvent } from './contract.ts'
import type { SessionPersistence } from './persistence.ts'
import type { SessionController } from './session-controller.ts'
import type { SessionQuery } from './session-query.ts'
import type { SessionTitle } from './session-title.ts'
import type { Session, Sessions } from './sessions.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    sessions: Sessions
    sessionPersistence: SessionPersistence
    sessionController: SessionController
    sessionQuery: SessionQuery
    sessionTitle: SessionTitle
  }

  interface Events {
    'session/event': (session: Session, event: SessionEvent) => void
    /** The session is closed once every listener has finished. */
    'session/disposed': (session: Session) => Awaitable<void>
    /** Raised by whoever has removed a session for good. */
    'api-session/removed': (id: string) => void
    /** A row of the session list came, went or changed. */
    'sessions/changed': () => void
  }
}
