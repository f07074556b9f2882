import type { KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'

/**
 * The keys of every tree: up and down from row to row, Home and End to the first and the last one, sideways to open and
 * to close. The buttons of a row are no stops for Tab: the right arrow goes on to them, the left one comes back.
 */
export function moveInTree(event: KeyboardEvent<HTMLElement>): void {
  const tree = event.currentTarget
  const target = event.target as HTMLElement
  const row = target.closest<HTMLElement>('[role=treeitem]')
  if (!row || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
  const rows = () => [...tree.querySelectorAll<HTMLElement>('[role=treeitem]')]
  const besides = (distance: number) => rows().at(Math.max(0, rows().indexOf(row) + distance))
  const stops = [row, ...row.querySelectorAll<HTMLElement>('button:not(:disabled)')]
  const at = stops.indexOf(target)
  const isOpen = row.ariaExpanded === null ? undefined : row.ariaExpanded === 'true'
  const moves: Record<string, () => void> = {
    ArrowDown: () => besides(1)?.focus(),
    ArrowUp: () => besides(-1)?.focus(),
    ArrowRight: () => (at === 0 && isOpen === false ? row.click() : stops[at + 1]?.focus()),
    ArrowLeft() {
      if (at > 0) stops[at - 1]!.focus()
      else if (isOpen) row.click()
      else headOf(row)?.focus()
    },
    Home: () => rows()[0]?.focus(),
    End: () => rows().at(-1)?.focus(),
  }
  const move = moves[event.key]
  if (!move) return
  event.preventDefault()
  // Of a long list only the part in sight is drawn, and where the focus goes belongs to the part that is drawn next.
  if (event.key === 'Home') tree.scrollIntoView({ block: 'start' })
  else if (event.key === 'End') tree.scrollIntoView({ block: 'end' })
  else row.scrollIntoView({ block: 'nearest' })
  flushSync(() => dispatchEvent(new Event('scroll')))
  move()
}

/** The workspace around a conversation, or around another workspace. */
function headOf(row: HTMLElement): HTMLElement | null | undefined {
  const section = row.closest('section')
  const head = section?.querySelector<HTMLElement>('[role=treeitem]')
  return head === row ? section?.parentElement?.closest('section')?.querySelector('[role=treeitem]') : head
}

/** The id of the conversation or the workspace whose row has the focus, or holds what has it. */
export function focusedRow(): string | undefined {
  return document.activeElement?.closest<HTMLElement>('[data-row-key]')?.dataset.rowKey?.replace(/^\w+:/, '')
}
