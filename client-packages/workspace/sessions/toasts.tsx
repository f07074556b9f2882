/*
 * Registers one slot entry for each kind of notice and draws the current notice through the entry
 * of its kind. An entry receives a display function by injection, which turns the notice into
 * text, tone, hold time and actions; a shared factory component then draws that content as a
 * toast. Archive notices use a wrapper that reads the view store and may add a second action.
 * Texts are translated while drawing, not at registration.
 */
import type { PageContext, SlotOptions, SlotProps, StoreProps, Translate } from '@kestrove-ai/kvr-client'
import { Toast, type ToastAction, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ComponentType } from 'react'
import { NS, type ToastKind, type WorkspaceToastNotice } from '../model/requests.ts'
import type { RowToastProps, ToastActions } from '../model/surfaces.ts'
import type { ViewStore, viewStore } from '../model/view-store.ts'
import type { Texts } from '../texts/en.ts'

interface ToastContent {
  text: string
  /** "success", "warning" or "plain"; the host may know others, which look plain. */
  tone?: string
  /**
   * Left out by the short notices, which leaves the time to the toast component.
   */
  holdMs?: number
  actions?: readonly ToastAction[]
}

/**
 * Called on each render with the notice, so it should only describe the content and leave effects
 * to the actions' handlers.
 */
type Display = (notice: WorkspaceToastNotice, t: Translate<Texts>, dismiss: () => void) => ToastContent
type FilterAction = (t: Translate<Texts>, dismiss: () => void) => ToastAction

const TOAST = 'workspace.toast'
const CONTENT = 'workspace.toast.content'
/** For what has to be read, or offers something. */
const LONG_MS = 6000

/** Gives each kind of notice its words and what can be done about it. */
export function registerToasts(ctx: PageContext, view: ViewStore, actions: ToastActions): void {
  const { slots } = ctx
  // The kind serves as the entry's key, the same value RowActionToast passes as entryKey. A kind
  // without an entry here has no words of its own.
  const fill = (key: ToastKind, component: ComponentType<any>, options: Omit<SlotOptions, 'name'>) =>
    ctx.effect(
      () => slots.inject(TOAST, () => slots.register({ name: TOAST, key, locale: NS, ...options }, component)),
      `ui-workspace: notice ${key}`,
    )
  // The injected display reaches ToastEntry as a prop, which lets one component serve every plain
  // notice.
  const says = (key: ToastKind, display: Display) => fill(key, ToastEntry, { inject: () => ({ display }) })
  const warns = (kind: ToastKind, key: string) => says(kind, (_notice, t) => ({ text: t(key), tone: 'warning' }))

  ctx.effect(() => slots.registerFactory(CONTENT, {}, WorkspaceToast), 'ui-workspace: notices')
  says('sessionIdCopied', (_notice, t) => ({ text: t('toast.sessionIdCopied'), tone: 'success' }))
  warns('sessionIdCopyFailed', 'toast.sessionIdCopyFailed')
  warns('pinFailed', 'toast.pinFailed')
  warns('unpinFailed', 'toast.unpinFailed')
  warns('archivedNotOpenable', 'toast.archivedNotOpenable')
  warns('defaultWorkspaceFailed', 'defaultWorkspace.failed')
  // Any reason other than "unavailable", a missing one included, gets the general failure text.
  // Without a tone the notice looks plain.
  says('shortcutForkFailed', ({ reason }, t) => ({
    text: t(reason === 'unavailable' ? 'shortcut.noCompletedTurn' : 'shortcut.forkFailed'),
  }))
  says('createFailed', ({ message }, t) => ({
    text: t('toast.createFailed', { message }),
    tone: 'warning',
    holdMs: LONG_MS,
  }))
  // The handler takes the session id as given, so whoever raises this kind must set it.
  says('forkRequiresOpen', ({ sessionId }, t, dismiss) => ({
    text: t('toast.forkRequiresOpen'),
    tone: 'warning',
    holdMs: LONG_MS,
    actions: [action(t('toast.openForkSource'), dismiss, () => actions.openForkSource(sessionId!))],
  }))

  // An ordinary action with a joining word in front, so that it reads on from the undo before it.
  const filterAction: FilterAction = (t, dismiss) => ({
    ...action(t('toast.archivedFilter'), dismiss, actions.showArchived),
    prefix: t('toast.archivedOr'),
  })
  // A message, when there is one, replaces the standard text for either kind. The tone falls back
  // to success, so a notice that warns has to say so.
  const display: Display = ({ kind, sessionId, message, tone = 'success' }, t, dismiss) => ({
    // The host's words end in no space of their own.
    text: message ? `${message.trimEnd()} ` : t(kind === 'archived' ? 'toast.archived' : 'toast.stoppedAndArchived'),
    tone,
    holdMs: LONG_MS,
    actions: [action(t('toast.archivedUndo'), dismiss, () => actions.undoArchive(sessionId!))],
  })
  // Both kinds get the view store passed in: create returns that same one and not a new store, so
  // the filter seen here is the one showArchived is meant to change.
  for (const kind of ['archived', 'stoppedAndArchived'] as const)
    fill(kind, ArchiveToastEntry, { store: { create: () => view }, inject: () => ({ display, filterAction }) })
}

/** Shows the notice that is current, one at a time. */
export function RowActionToast({ useToast, dismissToast, renderSlot }: RowToastProps) {
  // Without a current notice its empty value is returned and nothing is drawn.
  const notice = useToast()
  return notice && renderSlot(TOAST, { ...notice, dismissToast }, { entryKey: notice.kind })
}

/** The notice is gone even when what it offers fails. */
function action(label: string, dismiss: () => void, run: () => void): ToastAction {
  return {
    label,
    onClick() {
      dismiss()
      run()
    },
  }
}

type EntryProps = SlotProps<Texts> & WorkspaceToastNotice & { dismissToast: () => void; display: Display }

/**
 * What is left in notice after the named props goes to display, including seq, which is passed on
 * apart from the content.
 */
function ToastEntry({ display, dismissToast, t, renderFactorySlot, ...notice }: EntryProps) {
  return renderFactorySlot(CONTENT, {
    ...display(notice, t, dismissToast),
    seq: notice.seq,
    onDone: dismissToast,
  })
}

function ArchiveToastEntry({
  display,
  filterAction,
  useStore,
  ...props
}: EntryProps & StoreProps<typeof viewStore> & { filterAction: FilterAction }) {
  // The filter is offered only while it stands at its default; after a choice such as "show" the
  // notice has undo alone.
  const offersFilter = useStore(({ archivedFilter }) => archivedFilter === 'default')
  // Wraps the injected display instead of changing it, and copies its actions into a new array. It
  // relies on that display giving actions, as the archive one does each time.
  const withFilter: Display = (notice, t, dismiss) => {
    const content = display(notice, t, dismiss)
    return { ...content, actions: [...content.actions!, ...(offersFilter ? [filterAction(t, dismiss)] : [])] }
  }
  return <ToastEntry {...props} display={withFilter} />
}

function WorkspaceToast({
  seq,
  text,
  tone,
  holdMs,
  actions,
  onDone,
}: ToastContent & { seq: number; onDone: () => void }) {
  // Success changes the look and warning adds an icon; any other tone gets neither.
  return (
    <Toast
      // The same notice once more starts over.
      key={seq}
      text={text}
      look={tone === 'success' ? 'success' : undefined}
      icon={tone === 'warning' && <WarningIcon />}
      holdMs={holdMs}
      actions={actions}
      onDone={onDone}
    />
  )
}
