import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { createSnapshotStore, derive } from '@kestrove-ai/kvr-client-store'
import { registerMenuIcons } from './kit/menu-icons.tsx'
import {
  type Notify,
  NS,
  type SessionArchiveRequest,
  type WorkspaceActionRequest,
  type WorkspaceToastNotice,
} from './model/requests.ts'
import { createSessionActions } from './model/session-actions.ts'
import { createWorkspaceShortcutControls } from './model/shortcut-controls.ts'
import { installWorkspaceShortcuts } from './model/shortcuts.ts'
import { UiWorkspaceService } from './model/ui-workspace-service.ts'
import { viewStore } from './model/view-store.ts'
import { registerWorkspaceMenu } from './projects/workspace-menu.ts'
import { registerSurfaces } from './register-surfaces.ts'
import { registerSessionMenus } from './sessions/session-menu-items.tsx'
import { registerToasts } from './sessions/toasts.tsx'
import { fileManagers } from './texts/file-managers.ts'
import { dictionaries } from './texts.ts'

export type { SessionArchiveRequest, WorkspaceActionRequest, WorkspaceToastNotice } from './model/requests.ts'
export { NS }

export const inject = [
  'contextMenus',
  'slots',
  'sessions',
  'workspaces',
  'locale',
  'remote',
  'remote.directoryPicker',
  'layout',
  'shortcuts',
  'remoteAccess',
]

/** Puts the conversations into the page's sidebar, and offers to everybody what opens and starts them. */
export function apply(ctx: PageContext): void {
  const { slots, sessions, workspaces } = ctx
  const view = viewStore.create()
  const toast = createSnapshotStore<WorkspaceToastNotice | null>(null)
  let seq = 0
  const notify: Notify = (notice) => {
    seq += 1
    toast.set({ ...notice, seq })
  }
  const uiWorkspace = new UiWorkspaceService(ctx, {
    directoryPicker: ctx.remote.directoryPicker,
    workspaces,
    sessions,
    view: view.actions,
    notify,
  })
  const access = (id: string, action?: string) =>
    action === undefined ? undefined : ctx.remoteAccess.source('workspace', id, action)
  ctx.effect(() => slots.provideRoot('workspaces', workspaces.list), 'ui-workspace: workspaces hook')
  ctx.effect(() => slots.provideRoot('workspaceAccess', access), 'ui-workspace: workspace access hook')
  ctx.effect(() => ctx.locale.register(NS, dictionaries), 'ui-workspace: dictionaries')
  ctx.effect(() => ctx.locale.register(NS, fileManagers), 'ui-workspace: names of file managers')

  const controls = createWorkspaceShortcutControls()
  const pinned = derive(workspaces.list, ({ pinnedSessionIds }) => new Set(pinnedSessionIds))
  const archived = derive(workspaces.list, ({ archivedSessionIds }) => new Set(archivedSessionIds))
  const archiveRequest = createSnapshotStore<SessionArchiveRequest | null>(null)
  const actionRequest = createSnapshotStore<WorkspaceActionRequest | null>(null)
  const actions = createSessionActions(ctx, { uiWorkspace, controls, archived, archiveRequest, notify })

  const followUp = (sessionId: string, notice?: { message: string; tone: string }) => {
    if (archived.getSnapshot().has(sessionId)) notify({ kind: 'archived', sessionId, ...notice })
  }
  ctx.on('workspace/archive-followup-failed', (sessionId: string, message: string) =>
    followUp(sessionId, { message, tone: 'warning' }),
  )
  ctx.on('workspace/archive-followup-settled', (sessionId: string) => followUp(sessionId))

  installWorkspaceShortcuts(ctx, uiWorkspace, controls, actions.archiveSession, (reason) =>
    notify({ kind: 'shortcutForkFailed', reason }),
  )
  registerToasts(ctx, view, {
    undoArchive: actions.unarchiveSession,
    showArchived: () => view.actions.setArchivedFilter('show'),
    openForkSource: actions.openForkSource,
  })
  registerMenuIcons(ctx)
  registerWorkspaceMenu(ctx, actionRequest.set)
  registerSurfaces(ctx, {
    uiWorkspace,
    view,
    controls,
    actions,
    pinned,
    archived,
    archiveRequest,
    actionRequest,
    toast,
    notify,
  })
  registerSessionMenus(ctx, actions)
}
