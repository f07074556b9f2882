import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { useEffect } from 'react'

const PRODUCT = 'Kestrove Vantrel'

/** Names the window after the conversation that it shows. */
export function DocumentTitle({ usePanelInfo, useSessions }: Pick<SlotProps, 'usePanelInfo' | 'useSessions'>) {
  const isConversation = usePanelInfo(({ activePanelId }) => activePanelId === null)
  const title = useSessions(({ ids, byId }) => {
    const shown = ids.find((id) => (byId[id]?.retainedBy.mainView ?? 0) > 0)
    return shown && byId[shown]?.displayTitle
  })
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
