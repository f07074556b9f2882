import type { Translate } from '@kestrove-ai/kvr-client'
import type { SaveTask, SiteSave } from './site-saves.ts'

/** How a save stands, for the user. Only what went wrong is in the words of the host, which speaks Chinese. */
export function wordsOf(t: Translate, { kind, task }: SiteSave): string {
  const saved = kind === 'save' ? task : task.saveTask
  if (saved?.state === 'saved') return savedWords(t, saved)
  return task.message ?? (kind === 'save' ? t(`save.${task.phase}`) : '')
}

function savedWords(t: Translate, { unchanged, dependenciesPending }: SaveTask): string {
  const saved = t(unchanged ? 'save.unchanged' : 'save.saved')
  return dependenciesPending ? `${saved} ${t('save.dependencies')}` : saved
}
