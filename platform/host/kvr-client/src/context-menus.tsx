import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { HTMLAttributes, KeyboardEvent } from 'react'

export interface ContextMenuTarget {
  kind: string
  value: unknown
}

export interface ContextMenuItem {
  id: string
  label: string
  /** Key of an entry of the slot `contextMenu.icon`. */
  icon?: { key: string }
  disabled?: boolean
  danger?: boolean
  separatorBefore?: boolean
  /** Stands below the content of the slot `contextMenu.content`. */
  afterContent?: boolean
  /** The shortcut whose keys are shown beside the label. */
  commandId?: string
  run: () => void
}

export interface ContextMenuSource {
  id: string
  /** The kind of target that the items are for. */
  target: string
  order: number
  /** Stores whose change asks for the items again while the menu is open. */
  observe?: (target: any) => readonly Pick<ExternalStore<unknown>, 'subscribe'>[]
  resolve: (target: any) => readonly ContextMenuItem[]
}

export interface ContextMenus {
  register(source: ContextMenuSource): () => void
  /** The target whose menu is open. */
  readonly active: ExternalStore<ContextMenuTarget | null>
  /** Properties that make an element open the menu of `target`; none without a target. */
  getTriggerProps(
    target: ContextMenuTarget | undefined,
    onKeyDown?: (event: KeyboardEvent) => void,
  ): HTMLAttributes<HTMLElement>
}
