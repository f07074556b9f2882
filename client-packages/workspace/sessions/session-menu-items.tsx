/*
 * Builds the context menu of a session and the archive and pin buttons on its row. Each menu entry
 * is registered as a source of its own and resolved per target from current snapshots of the
 * workspace list and the user's rights; an entry that does not apply resolves to an empty list.
 * The buttons follow the same rules through hooks. In both, the current state picks a step such as
 * "pin" or "unpin", and that one word then selects the right, the label and the action.
 */
import type { ContextMenuSource, PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { Tooltip } from '@kestrove-ai/kvr-client-ui-primitives'
import { clsx } from 'clsx'
import Archive from 'lucide-react/icons/archive'
import ArchiveRestore from 'lucide-react/icons/archive-restore'
import Pin from 'lucide-react/icons/pin'
import { rowStyles } from '../kit/style-modules.ts'
import { NS } from '../model/requests.ts'
import type { ArchiveButtonProps, PinButtonProps, SessionActions } from '../model/surfaces.ts'
import type { Texts } from '../texts/en.ts'
import { SESSION_MENU_ITEM } from './SessionMenu.tsx'

interface Target {
  value: { sessionId: string; displayTitle: string }
}

interface Entry {
  name: string
  order: number
  /** What its user has to be allowed. */
  rights?: readonly string[]
  /**
   * Stores that resolve reads besides the workspace list, the locale and the rights, which are
   * observed for each entry.
   */
  observed?: ReturnType<NonNullable<ContextMenuSource['observe']>>
  resolve: ContextMenuSource['resolve']
}

/** The menu of a conversation. What its user may not do is not in it. */
export function registerSessionMenus(ctx: PageContext, actions: SessionActions): void {
  const { contextMenus, locale, remoteAccess, slots, workspaces } = ctx
  const t = locale.bind<Texts>(NS)
  // Gives the store of one right for this session, not its value: observe needs the store, while
  // allowed reads its snapshot.
  const right = ({ value }: Target, action: string) => remoteAccess.source('session', value.sessionId, action)
  const allowed = (target: Target, action: string) => right(target, action).getSnapshot()
  const isIn = (list: 'pinnedSessionIds' | 'archivedSessionIds', { value }: Target) =>
    workspaces.list.getSnapshot()[list].includes(value.sessionId)

  // Orders run from 100 to 600 across the entries and decide where each stands, so a new one can
  // be fitted in between without renumbering.
  const register = ({ name, order, rights = [], observed = [], resolve }: Entry) =>
    ctx.effect(
      () =>
        contextMenus.register({
          id: `session.${name}`,
          target: 'session',
          order,
          // Has to name everything resolve reads that can change. Both rights of a pair are
          // listed, because the step can flip while the menu is observed.
          observe: (target) => [workspaces.list, locale, ...rights.map((action) => right(target, action)), ...observed],
          resolve,
        }),
      `ui-workspace: ${name} menu`,
    )

  register({
    name: 'pin',
    order: 100,
    rights: ['workspace/pinSession', 'workspace/unpinSession'],
    observed: [{ subscribe: (listener) => slots.subscribe(SESSION_MENU_ITEM, listener) }],
    resolve: (target: Target) => {
      // Another package may bring a pin of its own.
      if (slots.entriesOfSlot(SESSION_MENU_ITEM).some(({ options }) => options.id === 'pin')) return []
      // For a pinned session this is "unpin", which leads to the right workspace/unpinSession, the
      // text menu.unpinSession and the action unpinSession. The names must keep this pattern.
      const step = isIn('pinnedSessionIds', target) ? 'unpin' : 'pin'
      // An archived session can be neither pinned nor unpinned, whatever the rights say.
      if (isIn('archivedSessionIds', target) || !allowed(target, `workspace/${step}Session`)) return []
      return [
        {
          id: 'pin',
          label: t(`menu.${step}Session`),
          icon: { key: `workspace.${step}` },
          run: () => actions[`${step}Session`](target.value.sessionId),
        },
      ]
    },
  })
  register({
    name: 'rename',
    order: 200,
    rights: ['session/rename'],
    resolve: (target: Target) =>
      allowed(target, 'session/rename')
        ? [
            {
              id: 'rename',
              label: t('rename'),
              icon: { key: 'workspace.rename' },
              commandId: 'session.rename',
              // Passes on the title as displayed when the menu was resolved, along with the id.
              run: () => actions.requestSessionRename(target.value.sessionId, target.value.displayTitle),
            },
          ]
        : [],
  })
  register({
    name: 'fork',
    order: 300,
    rights: ['session/fork'],
    resolve: (target: Target) =>
      allowed(target, 'session/fork')
        ? [
            {
              id: 'fork',
              label: t('menu.fork'),
              icon: { key: 'workspace.fork' },
              commandId: 'session.fork',
              run: () => actions.forkSession(target.value.sessionId),
            },
          ]
        : [],
  })
  register({
    name: 'id',
    order: 450,
    // Needs no right, so this item is there for every session, archived ones included.
    resolve: ({ value }: Target) => [
      {
        id: 'copy',
        label: t('menu.sessionId'),
        icon: { key: 'workspace.copy' },
        separatorBefore: true,
        run: () => actions.copySessionId(value.sessionId),
      },
    ],
  })
  register({
    name: 'archive',
    order: 600,
    rights: ['workspace/archiveSession', 'workspace/unarchiveSession'],
    resolve: (target: Target) => {
      // Only the right for the step at hand counts: a user who may unarchive but not archive sees
      // the item on archived sessions alone.
      const step = isIn('archivedSessionIds', target) ? 'unarchive' : 'archive'
      if (!allowed(target, `workspace/${step}Session`)) return []
      return [
        {
          id: 'archive',
          label: t(`menu.${step}Session`),
          icon: { key: `workspace.${step}` },
          // The shortcut only archives.
          commandId: step === 'archive' ? 'session.archive' : undefined,
          separatorBefore: true,
          afterContent: true,
          run: () => actions[`${step}Session`](target.value.sessionId),
        },
      ]
    },
  })
}

export function ArchiveSessionRowButton(props: ArchiveButtonProps) {
  const { sessionId, useArchived, useSessionAccess, t } = props
  // The step is settled first, as the access hook on the next line asks for the right that belongs
  // to it. Both hooks run before the early return, which keeps their order the same on every
  // render.
  const step = useArchived((ids) => ids.has(sessionId)) ? 'unarchive' : 'archive'
  if (!useSessionAccess(sessionId, `workspace/${step}Session`)) return null
  const Icon = step === 'archive' ? Archive : ArchiveRestore
  // Carries two texts: the tooltip takes the one under "actions", the accessible name the one
  // under "menu". With tabIndex -1 the button is left out of the tab order.
  return (
    <Tooltip label={t(`actions.${step}`)} align="end">
      <button
        type="button"
        className={rowStyles.iconButton}
        tabIndex={-1}
        aria-label={t(`menu.${step}Session`)}
        onClick={() => props[`${step}Session`](sessionId)}
      >
        <Icon size={14} aria-hidden />
      </button>
    </Tooltip>
  )
}

export function PinSessionRowButton(props: PinButtonProps) {
  const { sessionId, t } = props
  // All hooks sit in this one call, ahead of the early return, so hiding the button does not
  // change how many of them run.
  const { pinned, archived, allowed } = usePinState(props)
  if (archived || !allowed) return null
  const step = pinned ? 'unpin' : 'pin'
  return (
    <Tooltip label={t(`actions.${step}`)} align="end">
      <button
        type="button"
        className={clsx(rowStyles.iconButton, pinned && rowStyles.pinnedAction)}
        tabIndex={-1}
        aria-label={t(`menu.${step}Session`)}
        onClick={() => props[`${step}Session`](sessionId)}
      >
        <Pin size={14} fill={pinned ? 'currentColor' : 'none'} aria-hidden />
      </button>
    </Tooltip>
  )
}

function usePinState({ sessionId, usePinned, useArchived, useSessionAccess }: PinButtonProps) {
  const pinned = usePinned((ids) => ids.has(sessionId))
  const archived = useArchived((ids) => ids.has(sessionId))
  // Asks only for the right to the next step: someone who may pin but not unpin loses the button
  // once the session is pinned.
  const allowed = useSessionAccess(sessionId, pinned ? 'workspace/unpinSession' : 'workspace/pinSession')
  return { pinned, archived, allowed }
}
