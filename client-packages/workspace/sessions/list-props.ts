import type { SessionList, SessionStatuses } from '@kestrove-ai/kvr-api-remotes/client'
import { useEffect, useState } from 'react'
import type { RowState } from '../model/session-model.ts'
import type { RowTools } from './row-tools.ts'

/** What the browser gives to the tree and to the flat list alike. */
export interface ListProps extends RowTools {
  sessions: SessionList
  statuses: SessionStatuses
  rowState: RowState
  /** The conversation that the main view shows at the moment. */
  currentId?: string
  /** Both lists are complete, so that rows can glide to where they belong. */
  isReady: boolean
  /** Another value means another list. */
  resetKey: string
  /** The conversation that is to be brought in sight. */
  revealId?: string
  onRevealed: () => void
  onOpen: (sessionId: string) => void
  onRenameRequest: (sessionId: string, currentTitle: string) => void
  onReorder: (key: string, order: readonly string[]) => void
  onLeaveArchivedOnly: () => void
}

/** Whether the conversation in the main view waits for the user, who must see all that it says. */
export function isAsked({ statuses, currentId = '' }: Pick<ListProps, 'statuses' | 'currentId'>): boolean {
  return statuses[currentId]?.pendingInteraction !== undefined
}

const MINUTE = 60_000

/** The time, once a minute: what is told as "now" must not stand there for hours. */
export function useNow(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE)
    return () => clearInterval(timer)
  }, [])
  return now
}
