import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import { Menu } from '@kestrove-ai/kvr-client-ui-primitives'
import type { HTMLAttributes, KeyboardEventHandler, ReactNode } from 'react'
import { useEffect, useReducer } from 'react'
import type { ShortcutRow } from './shortcuts.ts'
import { renderSlot } from './slot-view.tsx'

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
    onKeyDown?: KeyboardEventHandler<HTMLElement>,
  ): HTMLAttributes<HTMLElement>
}

interface OpenMenu {
  target: ContextMenuTarget
  at: { x: number; y: number }
}

/** `View` draws the open menu and stands once in the page. */
export function createContextMenus(catalog: ExternalStore<readonly ShortcutRow[]>): {
  contextMenus: ContextMenus
  View: () => ReactNode
} {
  const sources = createSnapshotStore<readonly ContextMenuSource[]>([])
  const open = createSnapshotStore<OpenMenu | null>(null)
  const sourcesOf = (target: ContextMenuTarget) =>
    sources.getSnapshot().filter((source) => source.target === target.kind)
  const itemsOf = (target: ContextMenuTarget) => sourcesOf(target).flatMap((source) => source.resolve(target))

  return {
    contextMenus: {
      active: { getSnapshot: () => open.getSnapshot()?.target ?? null, subscribe: open.subscribe },
      register(source) {
        sources.set([...sources.getSnapshot(), source].sort((left, right) => left.order - right.order))
        return () => sources.set(sources.getSnapshot().filter((other) => other !== source))
      },
      getTriggerProps: (target, onKeyDown) => ({
        onKeyDown,
        // The browser raises this for the menu key too.
        onContextMenu:
          target &&
          ((event) => {
            if (event.defaultPrevented || !itemsOf(target).length) return
            event.preventDefault()
            open.set({ target, at: { x: event.clientX, y: event.clientY } })
          }),
      }),
    },
    View() {
      const menu = useStore(open)
      useStore(sources)
      const [, refresh] = useReducer((count: number) => count + 1, 0)
      const target = menu?.target
      useEffect(() => {
        if (!target) return
        const observed = sourcesOf(target).flatMap((source) => source.observe?.(target) ?? [])
        const releases = observed.map((store) => store.subscribe(refresh))
        return () => {
          for (const release of releases) release()
        }
      }, [target])
      if (!menu) return null
      const items = itemsOf(menu.target)
      return (
        <Menu
          label=""
          anchor={menu.at}
          items={items.map(({ icon, commandId, ...item }) => ({
            ...item,
            icon: icon && renderSlot('contextMenu.icon', {}, { entryKey: icon.key }),
            keys: catalog.getSnapshot().find(({ id }) => id === commandId)?.keys,
          }))}
          onSelect={(id) => items.find((item) => item.id === id)?.run()}
          onClose={() => open.set(null)}
        />
      )
    },
  }
}
