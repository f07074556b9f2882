import type { SessionStatuses } from '@kestrove-ai/kvr-api-remotes/client'
import { useCallback, useMemo, useState } from 'react'
import type { SessionNode } from './session-model.ts'

/** So begin the ids of conversations that tasks open, a new one for each run. */
const RUN_ID = 'automation-'

/** Tells a row of the runs that stand behind it. */
export interface EarlierRuns {
  count: number
  isOpen: boolean
  toggle: () => void
}

interface Folded {
  sessions: readonly SessionNode[]
  /** How many runs stand behind a row, by its id. */
  earlierRuns: ReadonlyMap<string, number>
}

/**
 * Runs of one task that follow each other share the row of the last one, until the user wants to see them all. Those
 * that are at work, have a question or are `wanted` keep rows of their own.
 */
export function useFoldedRuns(statuses: SessionStatuses, ...wanted: (string | undefined)[]) {
  const [openTitles, setOpenTitles] = useState<ReadonlySet<string>>(() => new Set())
  const wantedIds = wanted.join()
  const fold = useMemo(() => {
    const ids = new Set(wantedIds.split(','))
    const isWanted = (id: string) => ids.has(id) || !!statuses[id]?.running || !!statuses[id]?.pendingInteraction
    return (nodes: readonly SessionNode[]): Folded => {
      const earlierRuns = new Map<string, number>()
      let head: SessionNode | undefined
      const sessions = nodes.filter((node) => {
        const isRun = node.id.startsWith(RUN_ID) && !node.pinned
        if (isRun && head?.title === node.title && !isWanted(node.id)) {
          earlierRuns.set(head.id, (earlierRuns.get(head.id) ?? 0) + 1)
          return openTitles.has(node.title)
        }
        head = isRun ? node : undefined
        return true
      })
      return { sessions, earlierRuns }
    }
  }, [statuses, wantedIds, openTitles])
  const runsBehind = useCallback(
    ({ id, title }: SessionNode, { earlierRuns }: Pick<Folded, 'earlierRuns'>): EarlierRuns | undefined => {
      const count = earlierRuns.get(id)
      const toggle = () => setOpenTitles((titles) => titles.symmetricDifference(new Set([title])))
      return count === undefined ? undefined : { count, isOpen: openTitles.has(title), toggle }
    },
    [openTitles],
  )
  return { fold, runsBehind }
}
