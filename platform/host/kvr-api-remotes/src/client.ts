import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { ConfigForms } from './config-forms.ts'
import type { RemoteAccess } from './remote-access.ts'
import type { SessionList, Sessions } from './sessions.ts'
import type { Workspaces } from './workspaces.ts'

export type { ConfigForm, ConfigForms } from './config-forms.ts'
export type { RemoteAccess } from './remote-access.ts'
export type {
  Session,
  SessionBinding,
  SessionList,
  SessionReference,
  SessionRow,
  SessionState,
  Sessions,
} from './sessions.ts'
export type { Workspaces, WorkspacesState } from './workspaces.ts'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    sessions: Sessions
    workspaces: Workspaces
    configForms: ConfigForms
    remoteAccess: RemoteAccess
  }
  interface RootHooks {
    sessions: ExternalStore<SessionList>
    sessionAccess: (sessionId: string, action: string) => ExternalStore<boolean>
  }
}
