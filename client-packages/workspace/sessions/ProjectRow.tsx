/*
 * Draws the row that heads a group of conversations, with its folder icon, menu, hover card, drag
 * and button for a new conversation. ProjectRowItem chooses the path: the group without a
 * workspace gets no actions, while a workspace passes through WorkspaceProjectRow, which asks for
 * access and turns the answers into actions. Both end in ProjectRow, which draws them alike.
 * Whether the folder is available is read there, apart from the rights.
 */
import type { ShortcutRow } from '@kestrove-ai/kvr-client'
import { HoverCard, Tooltip, useRowDragPreview } from '@kestrove-ai/kvr-client-ui-primitives'
import { clsx } from 'clsx'
import ChevronRight from 'lucide-react/icons/chevron-right'
import Folder from 'lucide-react/icons/folder'
import FolderOpen from 'lucide-react/icons/folder-open'
import SquarePen from 'lucide-react/icons/square-pen'
import { type DragEvent, useId } from 'react'
import { DRAG_PREVIEW_PROPERTIES, rowStyles as styles } from '../kit/style-modules.ts'
import { abbreviateHomePath } from '../model/folder-names.ts'
import type { WorkspaceGroup } from '../model/session-model.ts'
import { desktopWorkspaceReason, useDesktopWorkspaces } from '../model/workspace-availability.ts'
import { createdLabel } from './row-texts.ts'
import { type PlaceInTree, placeProps, pressRow, type RowTools } from './row-tools.ts'
import { SessionStatusDots } from './SessionRow.tsx'

interface ProjectRowProps extends RowTools {
  group: WorkspaceGroup
  place: PlaceInTree
  /** Tells of a conversation that waits for the user, where its own row is out of sight. */
  hiddenQuestion?: string
  /** A workspace below this one has the conversation of the main view. */
  containsCurrentDescendant?: boolean
  onToggle: () => void
  /** There when the list lets its workspaces be dragged. */
  drag?: { start: () => void; end: (event: DragEvent) => void }
  newShortcut?: ShortcutRow
  /**
   * Without the right to create, create is absent and no button is drawn. An unavailable folder
   * leaves the button in place but disabled.
   */
  actions: { create?: () => void; reorder: boolean }
}

/**
 * The caller gives onCreate for any workspace; actions are worked out from the rights and cannot
 * be passed in.
 */
type ItemProps = Omit<ProjectRowProps, 'actions'> & { onCreate: (workspaceId: string) => void }

/** Heads the conversations of a workspace, or those of none. */
export function ProjectRowItem({ onCreate, ...props }: ItemProps) {
  // Two components and not a condition inside one: the access hooks need a workspace id, and hooks
  // may not be called only sometimes.
  const { workspaceId } = props.group
  return workspaceId === undefined ? (
    <ProjectRow {...props} actions={{ reorder: false }} />
  ) : (
    <WorkspaceProjectRow {...props} workspaceId={workspaceId} onCreate={onCreate} />
  )
}

function WorkspaceProjectRow({ workspaceId, onCreate, ...props }: ItemProps & { workspaceId: string }) {
  const canCreate = props.useWorkspaceAccess(workspaceId, 'session/create')
  // Anything but a plain true leaves the row fixed, while creating asks only for a truthy answer.
  const reorder = props.useWorkspaceAccess(workspaceId, 'workspace/insertBefore') === true
  return <ProjectRow {...props} actions={{ create: canCreate ? () => onCreate(workspaceId) : undefined, reorder }} />
}

function ProjectRow(props: ProjectRowProps) {
  const { group, containsCurrentDescendant = false, onToggle, drag, newShortcut, actions, home, t } = props
  const { key, workspaceId, cwd, createdAt, expanded, containsCurrent } = group
  const label = workspaceId === undefined ? t('group.ungrouped') : group.label
  // Undefined leaves the workspace usable. A text becomes the row's title, disables the button and
  // picks the badge: one that starts with 正在检查 shows 检查中, any other shows 不可用.
  const reason = desktopWorkspaceReason(useDesktopWorkspaces(), workspaceId)
  const preview = useRowDragPreview(styles.dragPreview, DRAG_PREVIEW_PROPERTIES)
  // Marks the row whose own menu is open. The cast relies on the kind tested before it, since
  // targets of that kind are built just below with a workspaceId.
  const menuOpen = props.useContextMenuTarget(
    (open) => open?.kind === 'workspace' && (open.value as { workspaceId: string }).workspaceId === workspaceId,
  )
  // The menu needs both a workspace and its path. Without a target the menu button is not drawn.
  const target =
    workspaceId !== undefined && cwd
      ? { kind: 'workspace', value: { workspaceId, path: cwd, displayTitle: label } }
      : undefined
  // Makes the ids of the title and the question unique to this row. The row is named by these two
  // alone, so the labels of its buttons stay out of its name; where no question is drawn, its id
  // points to nothing and is ignored.
  const partId = useId()
  const FolderIcon = expanded ? FolderOpen : Folder

  // Kept in a constant because it is returned either bare or inside a hover card.
  const row = (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keys come with those of the menu.
    <div
      role="treeitem"
      aria-labelledby={`${partId}title ${partId}question`}
      aria-expanded={expanded}
      {...placeProps(props.place)}
      tabIndex={0}
      data-row-key={`workspace:${key}`}
      data-desktop-workspace-unavailable={reason && ''}
      title={reason}
      className={clsx(styles.projectRow, menuOpen && styles.menuOpen)}
      onClick={onToggle}
      {...props.useContextMenu().getTriggerProps(target, pressRow)}
      {...(drag &&
        actions.reorder && {
          draggable: true,
          onDragStart(event: DragEvent<HTMLElement>) {
            event.dataTransfer.effectAllowed = 'move'
            // Some browsers start no drag unless it carries data.
            event.dataTransfer.setData('text/plain', key)
            drag.start()
            preview.start(event)
          },
          // The preview is cleared first, and the list hears of the end only if clear returns
          // something truthy.
          onDragEnd: (event: DragEvent) => preview.clear() && drag.end(event),
        })}
    >
      <span
        className={clsx(
          styles.slot,
          styles.folder,
          (containsCurrentDescendant || (expanded && containsCurrent)) && styles.folderActive,
        )}
      >
        <FolderIcon size={16} aria-hidden />
      </span>
      <span className={clsx(styles.slot, styles.chevron)}>
        <span className={clsx(styles.arrow, expanded && styles.arrowOpen)}>
          <ChevronRight size={14} aria-hidden />
        </span>
      </span>
      <span id={`${partId}title`} className={styles.projectText} style={reason ? UNAVAILABLE_TEXT : undefined}>
        <span className={styles.title}>{label}</span>
        {reason && (
          <span lang="zh-CN" style={BADGE}>
            {reason.startsWith('正在检查') ? '检查中' : '不可用'}
          </span>
        )}
      </span>
      {props.hiddenQuestion && (
        <span id={`${partId}question`} className={styles.slot} title={props.hiddenQuestion}>
          <SessionStatusDots statuses={[{ state: 'warning', label: props.hiddenQuestion }]} />
        </span>
      )}
      <span className={styles.rowActions}>
        {target &&
          props.renderFactorySlot('contextMenu.button', {
            target,
            label: t('actions.workspace.aria', { name: label }),
            className: styles.iconButton,
            tabIndex: -1,
          })}
        {actions.create && (
          <Tooltip label={t('actions.newSession')} keys={newShortcut?.keys} align="end">
            <button
              type="button"
              className={styles.iconButton}
              tabIndex={-1}
              aria-label={t('actions.newSession.aria', { name: label })}
              aria-keyshortcuts={newShortcut?.aria || undefined}
              disabled={reason !== undefined}
              title={reason}
              onClick={(event) => {
                // The click would otherwise reach the row too, and fold or unfold the group.
                event.stopPropagation()
                actions.create?.()
              }}
            >
              <SquarePen size={14} aria-hidden />
            </button>
          </Tooltip>
        )}
      </span>
    </div>
  )
  // The card tells when the workspace was created, so a group without that time gets none. This
  // return has to stay below the hooks.
  if (createdAt === undefined) return row
  return (
    <HoverCard
      disabled={menuOpen}
      content={
        <div className={styles.hoverContent}>
          <span className={styles.hoverTitle}>{label}</span>
          {cwd && <span className={styles.hoverPath}>{abbreviateHomePath(cwd, home)}</span>}
          <span className={styles.hoverTime}>{createdLabel(createdAt, t)}</span>
        </div>
      }
      copy={cwd ? { text: cwd, label: t('copy'), copiedLabel: t('hover.copied') } : undefined}
    >
      {row}
    </HoverCard>
  )
}

/**
 * The const assertion keeps 'row' a literal type, which the style property asks for; a plain
 * string would not fit.
 */
const UNAVAILABLE_TEXT = {
  flexDirection: 'row',
  alignItems: 'center',
  gap: 4,
  color: 'var(--qhw-alias-label-secondary)',
} as const
/**
 * A long label gives way before the badge does, as the badge may not shrink.
 */
const BADGE = { flexShrink: 0, fontSize: 11 }
