import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { named, Toast } from '@kestrove-ai/kvr-client-ui-primitives'
import { isDone, type SiteSave } from './save-state.ts'
import { wordsOf } from './save-words.ts'

const SHOWN_MS = 10_000

/**
 * Says how a save or a merge has ended to a user who has left the page of sites. In the conversation of a merge only the
 * agent's own word would stand.
 */
export function tellElsewhere({ layout, locale, slots }: PageContext, root: string, save: SiteSave) {
  if (layout.panelInfo.getSnapshot().activePanelId === 'sites') return
  const site = root.split(/[\\/]/).findLast(Boolean)
  const t = locale.bind('velquarin-ui.sites')
  const Notice = () => (
    <Toast
      text={named(site ?? '', wordsOf(t, save))}
      look={isDone(save) ? 'success' : 'error'}
      holdMs={SHOWN_MS}
      actions={[{ label: t('title'), onClick: () => layout.selectPanel('sites'), prefix: ' ' }]}
      onDone={() => close()}
    />
  )
  const slot = { name: 'shell.overlay', id: `site-save ${root}` }
  const close = slots.inject(slot.name, () => slots.register(slot, Notice))
}
