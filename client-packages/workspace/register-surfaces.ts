/*
 * Puts the components of the package into the slots of the page and gives each the actions and
 * stores it works with. The actions and hooks of the browser are built first, from the page
 * context and the parts the caller hands in; then one slot after another is filled. Components get
 * state as stores under `hooks` and change it through the functions beside them. Stores are shared
 * between surfaces: both row buttons, for instance, read the same `archived`.
 */
import { accept } from '@kestrove-ai/kvr-api-remotes'
import type { PageContext, SlotDeclaration, SlotOptions } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import { createSnapshotStore, derive, type ExternalStore, type SnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { ComponentType } from 'react'
import {
  type Notify,
  NS,
  type SessionArchiveRequest,
  type WorkspaceActionRequest,
  type WorkspaceToastNotice,
} from './model/requests.ts'
import type { createSessionActions } from './model/session-actions.ts'
import type { WorkspaceShortcutControls } from './model/shortcut-controls.ts'
import type { BrowserActions, BrowserHooks } from './model/surfaces.ts'
import type { UiWorkspaceService } from './model/ui-workspace-service.ts'
import type { ViewStore } from './model/view-store.ts'
import { WorkspacePicker, WorkspacePickerFactory } from './projects/WorkspacePicker.tsx'
import { SessionArchiveConfirmDialog, SessionRenameDialog } from './sessions/SessionDialogs.tsx'
import { SESSION_MENU_ITEM, SessionMenu } from './sessions/SessionMenu.tsx'
import { ArchiveSessionRowButton, PinSessionRowButton } from './sessions/session-menu-items.tsx'
import { RowActionToast } from './sessions/toasts.tsx'
import { WorkspaceBrowser } from './WorkspaceBrowser.tsx'

interface Parts {
  uiWorkspace: UiWorkspaceService
  view: ViewStore
  controls: WorkspaceShortcutControls
  actions: ReturnType<typeof createSessionActions>
  pinned: ExternalStore<ReadonlySet<string>>
  archived: ExternalStore<ReadonlySet<string>>
  /**
   * This store and the two below hold one request or notice at a time, and null when there is
   * none.
   */
  archiveRequest: SnapshotStore<SessionArchiveRequest | null>
  actionRequest: SnapshotStore<WorkspaceActionRequest | null>
  toast: SnapshotStore<WorkspaceToastNotice | null>
  notify: Notify
}

const single: SlotDeclaration = { kind: 'single', scope: 'root' }
const list: SlotDeclaration = { kind: 'list', scope: 'root' }
const inline: SlotDeclaration = { ...list, inline: true }

/** Gives the page every component of the package, with what it needs. */
export function registerSurfaces(ctx: PageContext, parts: Parts): void {
  const { slots, shortcuts } = ctx
  const { controls, actions, pinned, archived } = parts
  const browser = browserActionsOf(ctx, parts)
  // Called once out here and not within `inject`, since each call makes a store and adds a
  // listener to the context.
  const browserHooks = browserHooksOf(ctx, parts)
  const { createWorkspace } = browser
  // The component is typed with `any` props, so TypeScript does not check that `inject` gives what
  // it needs; that has to be kept in step by hand. The label takes the id, or else the key: the
  // pin button is `ui-workspace: pin in sidebar.workspaces.session.row.action`, and the session
  // menu has `session` in that place.
  const fill = (options: SlotOptions, component: ComponentType<any>) =>
    ctx.effect(
      () => slots.inject(options.name, () => slots.register(options, component)),
      `ui-workspace: ${options.id ?? options.key ?? ''} in ${options.name}`,
    )

  fill(
    {
      name: 'sidebar.workspaces',
      locale: NS,
      store: { create: () => parts.view },
      inject: () => ({ ...browser, hooks: browserHooks }),
      children: {
        'sidebar.workspaces.directoryFlow': single,
        'sidebar.workspaces.session.row.action': list,
        'sidebar.session.row.leading': inline,
        'sidebar.session.row.trailing': inline,
        'sidebar.session.row.hover': list,
        'workspace.delete.notice': list,
      },
    },
    WorkspaceBrowser,
  )
  fill(
    {
      name: 'contextMenu.content',
      key: 'session',
      inject: () => ({ hooks: { shortcuts: shortcuts.catalog } }),
      children: { [SESSION_MENU_ITEM]: list },
    },
    SessionMenu,
  )
  // The slot is one of the children the browser declares above. The archive and pin buttons share
  // its name and are told apart by their ids.
  fill(
    {
      name: 'sidebar.workspaces.session.row.action',
      id: 'archive',
      order: 100,
      locale: NS,
      inject: () => ({
        archiveSession: actions.archiveSession,
        unarchiveSession: actions.unarchiveSession,
        hooks: { archived },
      }),
    },
    ArchiveSessionRowButton,
  )
  fill(
    {
      name: 'sidebar.workspaces.session.row.action',
      id: 'pin',
      order: 200,
      locale: NS,
      inject: () => ({
        pinSession: actions.pinSession,
        unpinSession: actions.unpinSession,
        hooks: { pinned, archived },
      }),
    },
    PinSessionRowButton,
  )
  fill(
    {
      name: 'shell.overlay',
      id: 'workspace.session-rename',
      locale: NS,
      // Unlike the archive request, the rename request has no store of its own among the parts. It
      // is derived from `renameTarget` in the state of the shortcut controls.
      inject: () => ({
        settleSessionRename: actions.settleSessionRename,
        renameSession: actions.renameSession,
        hooks: { renameRequest: derive(controls.state, ({ renameTarget }) => renameTarget) },
      }),
    },
    SessionRenameDialog,
  )
  fill(
    {
      name: 'shell.overlay',
      id: 'workspace.session-archive',
      locale: NS,
      inject: () => ({
        settleSessionArchive: actions.settleSessionArchive,
        stopAndArchiveSession: actions.stopAndArchiveSession,
        hooks: { archiveRequest: parts.archiveRequest },
      }),
    },
    SessionArchiveConfirmDialog,
  )
  fill(
    {
      name: 'shell.overlay',
      id: 'workspace.row-toast',
      // Dismissing sets the very store the toast reads, so whoever sent the notice has nothing to
      // clean up.
      inject: () => ({ dismissToast: () => parts.toast.set(null), hooks: { toast: parts.toast } }),
      children: { 'workspace.toast': { kind: 'keyed', scope: 'root' } },
    },
    RowActionToast,
  )

  // The options both pickers share. `flow` names the child slot and also the slot whose filling
  // `directoryFlow` reports. It has to be the name the component gives to `renderSlot`:
  // `WorkspacePicker` renders `conversation.hero.workspace.directoryFlow`, so exactly that is
  // passed below. With another name the picker would render a slot that is not declared here.
  const picker = (flow: string): Omit<SlotOptions, 'name'> => ({
    locale: NS,
    inject: () => ({ createWorkspace, hooks: { directoryFlow: filled(ctx, flow) } }),
    children: { [flow]: single },
  })
  fill({ name: 'conversation.hero.workspace', ...picker('conversation.hero.workspace.directoryFlow') }, WorkspacePicker)
  // This one is registered as a factory and not as the filling of a slot, so it cannot go through
  // `fill`.
  ctx.effect(
    () => slots.registerFactory('workspace.picker', picker('workspace.picker.directoryFlow'), WorkspacePickerFactory),
    'ui-workspace: picker for everybody',
  )
}

/**
 * Gathers what the browser can do from several owners under one set of names. The functions of
 * `controls` are handed over bare, so they must work without `controls` as their `this`; the
 * services are called through arrow functions and keep theirs.
 */
function browserActionsOf(ctx: PageContext, { uiWorkspace, controls, actionRequest, notify }: Parts): BrowserActions {
  const { sessions, workspaces } = ctx
  return {
    startSession: (workspaceId, options) => uiWorkspace.startSession(workspaceId, options),
    // The words go to the conversation before the session is opened. `uiConversation` may be
    // absent; the session then opens all the same, without the words being looked up.
    open(sessionId, words) {
      if (words) ctx.get('uiConversation')?.find(sessionId, words)
      uiWorkspace.openSession(sessionId)
    },
    searchSessions: async (query, signal) => accept(await sessions.search(query, signal)),
    searchResultLimit: sessions.searchResultLimit,
    requestSessionRename: controls.rename,
    notifyArchivedNotOpenable: () => notify({ kind: 'archivedNotOpenable' }),
    unarchiveSession: (sessionId) => uiWorkspace.unarchiveSession(sessionId),
    // The pickers get this same function, so a workspace is created alike from the browser and
    // from them.
    createWorkspace: (input) => workspaces.create(input),
    renameWorkspace: (id, title) => workspaces.rename(id, title),
    deleteWorkspace: (id) => workspaces.delete(id),
    insertWorkspaceBefore: (id, anchorId) => workspaces.insertBefore(id, anchorId),
    // Clears the store the browser reads as `workspaceActionRequest`, which ends the pending
    // request.
    settleWorkspaceAction: () => actionRequest.set(null),
    requestSearch: controls.search,
    requestAddWorkspace: controls.add,
    closeAddWorkspace: controls.closeAdd,
    setDirectoryBusy: controls.directoryBusy,
  }
}

function browserHooksOf(ctx: PageContext, { controls, actionRequest }: Parts): BrowserHooks {
  const hostInfo = createSnapshotStore(ctx.remote.$host)
  // `$host` is read as a plain value, so the store keeps what it was at that time. Reading it
  // again at each reset keeps the browser from showing the host of an earlier connection.
  ctx.on('connection/reset', () => hostInfo.set(ctx.remote.$host))
  return {
    workspaceActionRequest: actionRequest,
    directoryFlow: filled(ctx, 'sidebar.workspaces.directoryFlow'),
    hostInfo,
    workspaceShortcuts: controls.state,
    shortcuts: ctx.shortcuts.catalog,
  }
}

/** Whether somebody fills the slot. */
function filled({ slots }: PageContext, name: string): ExternalStore<boolean> {
  // The answer follows the entries of the slot as they come and go. It is only a boolean: a second
  // entry beside the first leaves it true, and it turns false when the last one is gone.
  return {
    getSnapshot: () => slots.entries(name).length > 0,
    subscribe: (listener) => slots.subscribe(name, listener),
  }
}
