/*
 * Mounts WorkspaceBrowser for tests, with snapshot stores and mocks where the application would
 * be. openBrowser puts the view into localStorage, creates the stores, wraps them as the hooks
 * that the component takes as props, and draws it in a box of fixed size. The stores and mocks it
 * returns are the same ones the component uses, so a test can change what is shown, look at the
 * calls and redraw through setWide.
 */
import type { SessionList, SessionStatuses, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import type { ContextMenuTarget } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { onTestFinished, vi } from 'vitest'
import type { WorkspaceActionRequest } from './model/requests.ts'
import type { WorkspaceListItem } from './model/session-model.ts'
import { createWorkspaceShortcutControls } from './model/shortcut-controls.ts'
import type { BrowserProps } from './model/surfaces.ts'
import { draw, hook, t } from './model/test-page.tsx'
import { viewStore, type WorkspaceView } from './model/view-store.ts'
import { WorkspaceBrowser } from './WorkspaceBrowser.tsx'

/** The sidebar's section on the page, as wide and high as in a usual window, with the stores that it reads. */
export function openBrowser(
  sessions: SessionList,
  items: WorkspaceListItem[],
  options: {
    view?: Partial<WorkspaceView>
    statuses?: SessionStatuses
    wide?: boolean
  } & Partial<WorkspacesState> = {},
) {
  // What remains in rest are fields of the workspaces' state. They are spread after the defaults
  // below, so a given pinnedSessionIds replaces the empty list.
  const { view: shown = {}, statuses = {}, wide = true, ...rest } = options
  // Comes before viewStore.create(), so that the view is already in storage when the store is
  // made.
  localStorage.setItem('kvr.workspace.view.v5', JSON.stringify(shown))
  onTestFinished(() => localStorage.clear())
  const view = viewStore.create()
  const controls = createWorkspaceShortcutControls()
  const stores = {
    sessions: createSnapshotStore(sessions),
    statuses: createSnapshotStore(statuses),
    workspaces: createSnapshotStore<WorkspacesState>({
      phase: 'ready',
      state: 'ready',
      items,
      pinnedSessionIds: [],
      archivedSessionIds: [],
      ...rest,
    }),
    panel: createSnapshotStore<{ activePanelId: string | null }>({ activePanelId: null }),
  }
  // The mocks that stand for requests return promises, as their callers may chain on the result:
  // useWorkspaceDrag calls catch on what insertBefore gives back.
  const calls = {
    open: vi.fn(),
    startSession: vi.fn(async () => undefined),
    searchSessions: vi.fn<BrowserProps['searchSessions']>(async () => ({ items: [], hasMore: false })),
    requestSessionRename: vi.fn(),
    notifyArchivedNotOpenable: vi.fn(),
    unarchiveSession: vi.fn(async () => undefined),
    insertWorkspaceBefore: vi.fn(async () => undefined),
    expandSidebar: vi.fn(),
  }
  // The cast at the end keeps the compiler from comparing this object with BrowserProps, so a prop
  // that the component newly needs has to be added here by hand.
  const props = {
    ...calls,
    t,
    wide,
    searchResultLimit: 20,
    requestSearch: controls.search,
    requestAddWorkspace: controls.add,
    closeAddWorkspace: controls.closeAdd,
    setDirectoryBusy: controls.directoryBusy,
    actions: view.actions,
    renderSlot: () => null,
    renderFactorySlot: () => null,
    useStore: hook(view),
    useSessions: hook(stores.sessions),
    useSessionStatus: hook(stores.statuses),
    useWorkspaces: hook(stores.workspaces),
    usePanelInfo: hook(stores.panel),
    useWorkspaceShortcuts: hook(controls.state),
    useShortcuts: hook(createSnapshotStore([])),
    useHostInfo: hook(createSnapshotStore({ home: '/home/ada' })),
    useDirectoryFlow: () => true,
    useWorkspaceActionRequest: hook(createSnapshotStore<WorkspaceActionRequest | null>(null)),
    // Hands back only the key handler, so a right click opens no menu in these tests.
    useContextMenu: () => ({ getTriggerProps: (_: unknown, onKeyDown: unknown) => ({ onKeyDown }) }),
    useContextMenuTarget: hook(createSnapshotStore<ContextMenuTarget | null>(null)),
    useSessionAccess: () => true,
    useWorkspaceAccess: () => true,
    // The hook gives a scroller, and the scroller does nothing, hence the two arrows.
    useSectionScroller: () => () => undefined,
  } as unknown as BrowserProps

  const style = document.head.appendChild(document.createElement('style'))
  // Padding counts as part of a width: a box of 260 pixels with 10 on each side stays 260 wide and
  // leaves 240 for its content.
  style.textContent = '*, ::before, ::after { box-sizing: border-box }'
  onTestFinished(() => style.remove())
  // The argument comes after the spread props and so overrides the wide among them, which is what
  // setWide relies on.
  const section = (wide: boolean) => (
    <div style={SECTION as object}>
      <WorkspaceBrowser {...props} wide={wide} />
    </div>
  )
  const again = draw(section(wide))
  return { ...stores, ...calls, view, controls, setWide: (next: boolean) => again(section(next)) }
}

/**
 * With containerType "size" the content can't stretch the box, so both width and height must be
 * given. Container queries inside are then measured against 260 by 700.
 */
const SECTION = {
  '--kvr-sidebar-inline-padding': '10px',
  '--kvr-sidebar-row-padding': '10px',
  '--kvr-sidebar-label-gap': '10px',
  '--kvr-sidebar-paint-inset': '0px',
  '--kvr-scrollbar-width': '8px',
  position: 'fixed',
  inset: '0 auto auto 10px',
  display: 'flex',
  flexDirection: 'column',
  containerType: 'size',
  width: 260,
  height: 700,
  font: '14px sans-serif',
}
