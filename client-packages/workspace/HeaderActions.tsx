/*
 * Renders the actions above the conversation list: the view menu in the wide layout only, the
 * button for adding a workspace, and the flow which that button asks for. Whether the flow is open
 * is not kept here. The button calls `requestAddWorkspace`, and the flow follows the
 * `addRequested` flag until `closeAddWorkspace` is called.
 */
import type { ShortcutRow } from '@kestrove-ai/kvr-client'
import { Tooltip } from '@kestrove-ai/kvr-client-ui-primitives'
import { clsx } from 'clsx'
import FolderPlus from 'lucide-react/icons/folder-plus'
import { useRef } from 'react'
import { browserStyles as styles } from './kit/style-modules.ts'
import type { ActiveOrders } from './model/session-orders.ts'
import type { BrowserProps } from './model/surfaces.ts'
import type { WorkspaceView } from './model/view-store.ts'
import { useDesktopCreateProjectAvailable } from './projects/desktop-create-project.ts'
import { WorkspacePickFlow } from './projects/WorkspacePicker.tsx'
import { ViewOptionsMenu } from './ViewOptionsMenu.tsx'

type HeaderActionsProps = BrowserProps & {
  view: Pick<WorkspaceView, 'groupBy' | 'orderBy' | 'archivedFilter'>
  /** What the lists show, which becomes the user's own order when he asks for one. */
  orders: ActiveOrders
  /**
   * Only adds a class. The buttons and the flow stay rendered, so an open flow is not torn down by
   * hiding.
   */
  isHidden: boolean
  addShortcut?: ShortcutRow
}

/** How the conversations are shown, and the way to another workspace. */
export function HeaderActions(props: HeaderActionsProps) {
  const { wide, actions, orders, isHidden, addShortcut, closeAddWorkspace, t } = props
  // Anchors the flow to the button. It is null while the button is not rendered.
  const addButton = useRef<HTMLButtonElement>(null)
  // One of the two abilities is enough for the button to show. Both hooks run on each render,
  // ahead of any condition, as React demands.
  const canBrowse = props.useDirectoryFlow()
  const canCreate = useDesktopCreateProjectAvailable()
  const isAdding = props.useWorkspaceShortcuts(({ addRequested }) => addRequested)
  return (
    <div className={clsx(styles.headerActions, isHidden && styles.headerActionsHidden)}>
      {wide && (
        <ViewOptionsMenu
          view={props.view}
          onGroupBy={actions.setGroupBy}
          onOrderBy={(orderBy) => actions.setOrderBy(orderBy, orders.all())}
          onArchivedFilter={actions.setArchivedFilter}
          t={t}
        />
      )}
      {(canBrowse || canCreate) && (
        <Tooltip label={t('workspace.add')} keys={addShortcut?.keys}>
          <button
            ref={addButton}
            type="button"
            className={styles.iconButton}
            aria-label={t('workspace.add')}
            aria-keyshortcuts={addShortcut?.aria || undefined}
            onClick={props.requestAddWorkspace}
          >
            <FolderPlus size={wide ? 16 : 18} aria-hidden />
          </button>
        </Tooltip>
      )}
      <WorkspacePickFlow
        {...props}
        addOnly
        open={isAdding}
        anchorRef={addButton}
        side="right"
        onBusyChange={props.setDirectoryBusy}
        renderDirectoryFlow={(owner) => props.renderSlot('sidebar.workspaces.directoryFlow', { ...owner })}
        onPick={(workspaceId) => {
          // The request is withdrawn first and the start is not awaited, so the flow does not stay
          // open while the session is being started.
          closeAddWorkspace()
          void props.startSession(workspaceId, { clearPreviousDraft: false })
        }}
        onClose={closeAddWorkspace}
      />
    </div>
  )
}
