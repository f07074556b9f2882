/*
 * Adds an entry to the context menu of a session and a dialog that asks before the session is
 * deleted. The two meet in the store `asked`: the entry puts a session into it, the dialog shows
 * while one is there, and `settle` empties it. Only a confirmation sends the request. A failure
 * keeps the session in the store, so the dialog stays open with the reason and can be confirmed
 * again.
 */
import type { PageContext, SlotProps } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import { ConfirmDialog } from './pages/confirm-dialog.tsx'
import { sessionDeletionTexts, type Texts } from './session-deletion-texts.ts'

const NS = 'velquarin-ui'
const DELETION_PATH = '/api/desktop/sessions/delete'

interface Target {
  value: { sessionId: string; displayTitle: string }
}

/** Lets the user delete a session for good. Only the desktop does that. */
export function offerSessionDeletion(ctx: PageContext): void {
  const { slots, locale, contextMenus } = ctx
  const t = locale.bind<Texts>(NS)
  // `null` means that no question is open. There is room for one session, so asking about another
  // replaces it.
  const asked = createSnapshotStore<Target['value'] | null>(null)
  ctx.effect(() => locale.register(NS, sessionDeletionTexts), 'velquarin-ui: texts')
  const menu = {
    id: 'session.delete',
    target: 'session',
    order: 700,
    observe: () => [locale],
    // Mode and label are read whenever the menu is resolved, so neither is fixed at registration.
    resolve: ({ value }: Target) =>
      document.body.dataset.kvrDesktopMode === undefined
        ? []
        : [
            {
              id: 'delete',
              label: t('title'),
              icon: { key: 'workspace.delete' },
              danger: true,
              afterContent: true,
              run: () => asked.set(value),
            },
          ],
  }
  ctx.effect(() => contextMenus.register(menu), 'velquarin-ui: delete session menu')
  const dialog = {
    name: 'shell.overlay',
    id: 'velquarin-ui.session-delete',
    locale: NS,
    // `asked` given under `hooks` reaches the dialog as `useAsked`.
    inject: () => ({ settle: () => asked.set(null), hooks: { asked } }),
  }
  ctx.effect(
    () => slots.inject(dialog.name, () => slots.register(dialog, SessionDeletionDialog)),
    'velquarin-ui: delete session dialog',
  )
}

type Props = SlotProps<Texts> & { useAsked: () => Target['value'] | null; settle: () => void }

function SessionDeletionDialog({ useAsked, settle, t }: Props) {
  const session = useAsked()
  // The key gives another session a fresh `Confirmation`, so that no refusal of the last one is
  // shown for it.
  return session && <Confirmation key={session.sessionId} {...session} settle={settle} t={t} />
}

function Confirmation({ sessionId, displayTitle, settle, t }: Target['value'] & Pick<Props, 'settle' | 't'>) {
  // `settle` is for success; `remove` does not close the dialog itself.
  const { busy, refusal, attempt } = useAttempt(settle)
  const remove = async () => {
    const problem = await deleteSession(sessionId)
    // `deleteSession` returns its problems, while `attempt` learns of them by an error, whose
    // message becomes the refusal. The whole problem is passed as values, so that a text may use
    // `{reason}`.
    if (problem) throw new Error(t(problem.kind, problem))
  }
  return (
    <ConfirmDialog
      t={t}
      title={t('title')}
      hint={t('description', { title: displayTitle })}
      action={t('delete')}
      busy={busy}
      refusal={refusal}
      confirm={() => void attempt(remove)}
      close={settle}
    />
  )
}

/** Nothing when it is gone; otherwise what the desktop says, which it does in Chinese. */
async function deleteSession(sessionId: string): Promise<{ kind: 'inUse' | 'failed'; reason: string } | undefined> {
  try {
    const answer = await fetch(DELETION_PATH, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ sessionId }),
    })
    // The body of a success is not read, so it may be empty.
    if (answer.ok) return undefined
    // If the body is no JSON, this throws and the `catch` answers `failed`, even for a 409.
    const { error } = await answer.json()
    return { kind: answer.status === 409 ? 'inUse' : 'failed', reason: error }
  } catch {
    // Also reached when there was no answer at all. The reason is in Chinese like the desktop's,
    // since only the Chinese texts show it.
    return { kind: 'failed', reason: '删除未完成，请重试。' }
  }
}
