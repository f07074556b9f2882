import type { Translate } from '@kestrove-ai/kvr-client'
import { isDone, type SaveTask, type SiteSave } from './save-state.ts'

/** How a save stands, for the user. What went wrong, and merges, are told in the words of the host, which speaks Chinese. */
export function wordsOf(t: Translate, save: SiteSave): string {
  const { kind, task } = save
  const saved = kind === 'save' ? task : task.saveTask
  // The repository may have changed since a merge was saved, which needs attention then.
  if (saved && isDone(save)) return savedWords(t, saved)
  return task.message ? t(task.message) : kind === 'save' ? t(`save.${task.phase}`) : ''
}

function savedWords(t: Translate, { unchanged, dependenciesPending }: SaveTask): string {
  const saved = t(unchanged ? 'save.unchanged' : 'save.saved')
  return dependenciesPending ? `${saved} ${t('save.dependencies')}` : saved
}
