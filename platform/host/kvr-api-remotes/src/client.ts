import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import type { ConfigForms } from './config-forms.ts'
import { createConfigForms } from './config-forms.ts'
import type { RemoteAccess } from './remote-access.ts'
import { localAccess } from './remote-access.ts'
import type { SessionList } from './session-list.ts'
import type { SessionStatuses } from './session-status.ts'
import { followStatuses } from './session-status.ts'
import type { Sessions } from './sessions.ts'
import { createSessions } from './sessions.ts'
import type { Workspaces } from './workspaces.ts'
import { createWorkspaces } from './workspaces.ts'

export type { ConfigForm, ConfigFormState, ConfigForms } from './config-forms.ts'
export type { Session, SessionBinding, SessionState } from './open-session.ts'
export type { RemoteAccess } from './remote-access.ts'
export type { SessionList, SessionRow } from './session-list.ts'
export type { SessionStatus, SessionStatuses } from './session-status.ts'
export type { SessionCreateError, SessionForkError, SessionReference, Sessions, SubagentAddress } from './sessions.ts'
export type { WorkspaceArchiveError, Workspaces, WorkspacesState } from './workspaces.ts'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    sessions: Sessions
    workspaces: Workspaces
    configForms: ConfigForms
    remoteAccess: RemoteAccess
  }
  interface RootHooks {
    sessions: ExternalStore<SessionList>
    sessionStatus: ExternalStore<SessionStatuses>
    sessionAccess: (sessionId: string, action: string) => ExternalStore<boolean>
  }
}

export const inject = ['slots']

export function apply(ctx: PageContext): void {
  const { sessions, dispose: closeSessions } = createSessions(ctx)
  const { workspaces, dispose: closeWorkspaces } = createWorkspaces(ctx)
  const { statuses, cover, dispose: closeStatuses } = followStatuses(sessions.list, workspaces.list)
  const { configForms, dispose: closeForms } = createConfigForms(ctx)
  ctx.effect(() => closeSessions, 'sessions')
  ctx.effect(() => closeStatuses, 'session statuses')
  ctx.effect(() => closeWorkspaces, 'workspaces')
  ctx.effect(() => closeForms, 'configuration forms')
  ctx.effect(() => ctx.slots.provideRoot('sessions', sessions.list), 'sessions: root hook')
  ctx.effect(() => ctx.slots.provideRoot('sessionStatus', statuses), 'session statuses: root hook')
  ctx.effect(() => ctx.slots.provideRoot('sessionAccess', accessToSession), 'session access: root hook')
  ctx.provide('sessions', sessions)
  ctx.provide('workspaces', workspaces)
  ctx.provide('configForms', configForms)
  ctx.provide('remoteAccess', localAccess)
  ctx.inject(['layout'], (scope) => {
    const { panelInfo } = scope.layout
    const follow = () => cover(panelInfo.getSnapshot().activePanelId !== null)
    follow()
    scope.effect(() => panelInfo.subscribe(follow), 'session statuses: panels')
  })
}

const accessToSession = (id: string, action: string) => localAccess.source('session', id, action)
