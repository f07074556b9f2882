/*
 * Keeps the texts of the dialog that deletes a session, in each language of the host. The title
 * also serves as the label in the context menu. `description` takes the name of the session, and
 * `inUse` or `failed` is picked by the kind of problem that the deletion reports.
 */
import type { Language } from '@kestrove-ai/kvr-client-locale'

/**
 * `{title}` is a placeholder that `Confirmation` fills with the display title, so a translation
 * has to keep it letter for letter and may only move it. `inUse` and `failed` are also the values
 * of `kind` in `deleteSession`; whoever renames one here has to rename it there.
 */
const en = {
  title: 'Delete session for good',
  description: '“{title}” and everything that was said in it will be gone. This can’t be undone.',
  inUse: 'The session is in use, perhaps by one of your tasks. Stop or delete what still needs it and try again.',
  failed: 'The session could not be deleted. Please try again.',
}

/**
 * Taken from the English texts, so that a language with a missing key does not compile.
 */
export type Texts = typeof en

/**
 * Only Chinese passes on `{reason}`, because the desktop gives its reasons in Chinese. The other
 * languages have sentences of their own and ignore that value. With a 409, a Chinese user reads
 * the desktop's own words, while an English one reads that the session is in use.
 */
export const sessionDeletionTexts: Record<Language, Texts> = {
  zh: {
    title: '永久删除会话',
    description: '“{title}”及其全部内容将被删除，且无法恢复。',
    inUse: '{reason}',
    failed: '{reason}',
  },
  en,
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
