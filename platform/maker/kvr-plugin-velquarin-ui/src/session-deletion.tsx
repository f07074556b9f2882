import type { PageContext, SlotProps } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Button, Modal } from '@kestrove-ai/kvr-client-ui-primitives'
import { useState } from 'react'

const NS = 'velquarin-ui'
const DELETION_PATH = '/api/desktop/sessions/delete'

interface Target {
  value: { sessionId: string; displayTitle: string }
}

/** Lets the user delete a session for good. Only the desktop does that. */
export function offerSessionDeletion(ctx: PageContext): void {
  const { slots, locale, contextMenus } = ctx
  const t = locale.bind(NS)
  const asked = createSnapshotStore<Target['value'] | null>(null)
  ctx.effect(() => locale.register(NS, TEXTS), 'velquarin-ui: texts')
  const menu = {
    id: 'session.delete',
    target: 'session',
    order: 700,
    observe: () => [locale],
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
    inject: () => ({ settle: () => asked.set(null), hooks: { asked } }),
  }
  ctx.effect(
    () => slots.inject(dialog.name, () => slots.register(dialog, SessionDeletionDialog)),
    'velquarin-ui: delete session dialog',
  )
}

type Props = SlotProps & { useAsked: () => Target['value'] | null; settle: () => void }

function SessionDeletionDialog({ useAsked, settle, t }: Props) {
  const session = useAsked()
  return session && <Confirmation key={session.sessionId} {...session} settle={settle} t={t} />
}

function Confirmation({ sessionId, displayTitle, settle, t }: Target['value'] & Pick<Props, 'settle' | 't'>) {
  const [state, setState] = useState<{ busy?: boolean; error?: string }>({})
  const close = () => state.busy || settle()
  const remove = async () => {
    setState({ busy: true })
    const refusal = await deleteSession(sessionId)
    if (refusal) setState({ error: t(refusal.kind, refusal) })
    else settle()
  }
  return (
    <Modal
      open
      title={t('title')}
      description={t('description', { title: displayTitle })}
      closeLabel={t('close')}
      onClose={close}
      footer={
        <>
          <Button data-modal-autofocus disabled={state.busy} onClick={close}>
            {t('cancel')}
          </Button>
          <Button look="danger" busy={state.busy} onClick={remove}>
            {t('delete')}
          </Button>
        </>
      }
    >
      {state.error && <p role="alert">{state.error}</p>}
    </Modal>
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
    if (answer.ok) return undefined
    const { error } = await answer.json()
    return { kind: answer.status === 409 ? 'inUse' : 'failed', reason: error }
  } catch {
    return { kind: 'failed', reason: '删除未完成，请重试。' }
  }
}

const TEXTS = {
  en: {
    title: 'Delete session for good',
    description: '“{title}” and everything that was said in it will be gone. This can’t be undone.',
    inUse: 'The session is in use, perhaps by one of your tasks. Stop or delete what still needs it and try again.',
    failed: 'The session could not be deleted. Please try again.',
  },
  zh: {
    title: '永久删除会话',
    description: '“{title}”及其全部内容将被删除，且无法恢复。',
    inUse: '{reason}',
    failed: '{reason}',
  },
  ja: {
    title: '会話を完全に削除',
    description: '「{title}」とその内容がすべて削除されます。元に戻せません。',
    inUse:
      'この会話は使用中です。タスクが使っていることもあります。使用しているものを止めるか削除してから、もう一度お試しください。',
    failed: '会話を削除できませんでした。もう一度お試しください。',
  },
  es: {
    title: 'Eliminar la conversación para siempre',
    description: '«{title}» y todo lo que se dijo en ella desaparecerá. Esto no se puede deshacer.',
    inUse:
      'La conversación está en uso, quizá por una de tus tareas. Detén o elimina lo que la necesita e inténtalo de nuevo.',
    failed: 'No se pudo eliminar la conversación. Inténtalo de nuevo.',
  },
  fr: {
    title: 'Supprimer la conversation pour de bon',
    description: '«\u00a0{title}\u00a0» et tout ce qui y a été dit disparaîtront. Cette action est irréversible.',
    inUse:
      'La conversation est utilisée, peut-être par une de vos tâches. Arrêtez ou supprimez ce qui en a besoin et réessayez.',
    failed: 'La conversation n’a pas pu être supprimée. Réessayez.',
  },
  de: {
    title: 'Unterhaltung endgültig löschen',
    description:
      '„{title}“ und alles, was darin gesagt wurde, wird gelöscht. Das kann nicht rückgängig gemacht werden.',
    inUse:
      'Die Unterhaltung wird noch verwendet, vielleicht von einer Ihrer Aufgaben. Beenden oder löschen Sie, was sie braucht, und versuchen Sie es erneut.',
    failed: 'Die Unterhaltung konnte nicht gelöscht werden. Bitte versuchen Sie es erneut.',
  },
  ru: {
    title: 'Удалить разговор навсегда',
    description: '«{title}» и всё сказанное в нём будет удалено. Это нельзя отменить.',
    inUse:
      'Разговор используется, возможно, одной из ваших задач. Остановите или удалите то, чему он нужен, и повторите попытку.',
    failed: 'Не удалось удалить разговор. Повторите попытку.',
  },
  pt: {
    title: 'Excluir a conversa para sempre',
    description: '“{title}” e tudo o que foi dito nela serão excluídos. Isso não pode ser desfeito.',
    inUse:
      'A conversa está em uso, talvez por uma de suas tarefas. Pare ou exclua o que precisa dela e tente novamente.',
    failed: 'Não foi possível excluir a conversa. Tente novamente.',
  },
}
