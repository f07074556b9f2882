import type { SessionList } from '@kestrove-ai/kvr-api-remotes/client'
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { useEffect } from 'react'

const PRODUCT = 'Kestrove Vantrel'

/** Names the window after the conversation that it shows. */
export function DocumentTitle({ usePanelInfo, useSessions }: Pick<SlotProps, 'usePanelInfo' | 'useSessions'>) {
  const isConversation = usePanelInfo(({ activePanelId }) => activePanelId === null)
  const title = useSessions(shownTitle)
  useEffect(() => {
    document.title = isConversation && title ? `${title} — ${PRODUCT}` : PRODUCT
  }, [isConversation, title])
  useEffect(
    () => () => {
      document.title = PRODUCT
    },
    [],
  )
  return null
}

/** The same function each time, so that a list of thousands is looked through once for each change. */
function shownTitle({ ids, byId }: SessionList): string | undefined {
  const shown = ids.find((id) => (byId[id]?.retainedBy.mainView ?? 0) > 0)
  return shown && byId[shown]?.displayTitle
}
