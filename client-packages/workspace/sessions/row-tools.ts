import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { KeyboardEvent } from 'react'
import type { BrowserProps } from '../model/surfaces.ts'

declare module '@kestrove-ai/kvr-client' {
  interface RootHooks {
    workspaceAccess: (workspaceId: string, action?: string) => ExternalStore<boolean> | undefined
  }
}

/** What every row of the sidebar works with, whichever list it stands in. */
export interface RowTools
  extends Pick<
    BrowserProps,
    | 't'
    | 'renderSlot'
    | 'renderFactorySlot'
    | 'useContextMenu'
    | 'useContextMenuTarget'
    | 'useSessionAccess'
    | 'useWorkspaceAccess'
  > {
  /** The user's home directory. */
  home?: string
}

/** Which of how many neighbours a row is, and how deep: most of the others may not be on the page. */
export interface PlaceInTree {
  /** 1 at the top. */
  level: number
  index: number
  count: number
}

export function placeProps({ level, index, count }: PlaceInTree) {
  return { 'aria-level': level, 'aria-posinset': index + 1, 'aria-setsize': count }
}

/** Enter and Space do what a click on the row does. */
export function pressRow(event: KeyboardEvent<HTMLElement>): void {
  const { target, currentTarget, key } = event
  if (target !== currentTarget || (key !== 'Enter' && key !== ' ')) return
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
  event.preventDefault()
  currentTarget.click()
}
