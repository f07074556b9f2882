import type { KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'

/** The keys of every tree: up and down from row to row, sideways to open and to close. */
export function moveInTree(event: KeyboardEvent<HTMLElement>): void {
  const row = event.target as HTMLElement
  if (row.role !== 'treeitem' || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
  const isOpen = row.ariaExpanded === null ? undefined : row.ariaExpanded === 'true'
  const rows = () => [...event.currentTarget.querySelectorAll<HTMLElement>('[role=treeitem]')]
  const besides = (distance: number) => rows().at(Math.max(0, rows().indexOf(row) + distance))
  const moves: Record<string, () => void> = {
    ArrowDown: () => besides(1)?.focus(),
    ArrowUp: () => besides(-1)?.focus(),
    ArrowRight: () => (isOpen === false ? row.click() : isOpen && besides(1)?.focus()),
    ArrowLeft: () =>
      isOpen ? row.click() : row.closest('section')?.querySelector<HTMLElement>('[aria-expanded]')?.focus(),
  }
  const move = moves[event.key]
  if (!move) return
  event.preventDefault()
  // Of a long list only the part in sight is drawn, and the neighbour belongs to the part around the row.
  row.scrollIntoView({ block: 'nearest' })
  flushSync(() => dispatchEvent(new Event('scroll')))
  move()
}

/** The id of the conversation or the workspace whose row has the focus, or holds what has it. */
export function focusedRow(): string | undefined {
  return document.activeElement?.closest<HTMLElement>('[data-row-key]')?.dataset.rowKey?.replace(/^\w+:/, '')
}
