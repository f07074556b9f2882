import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import type { MenuAnchor } from '@kestrove-ai/kvr-client-ui-primitives'
import { IconButton, Menu, MoreIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import type { HTMLAttributes, KeyboardEventHandler, ReactNode } from 'react'
import { useCallback, useEffect, useReducer } from 'react'
import type { ShortcutRow } from './shortcuts.ts'
import { renderSlot } from './slot-view.tsx'
import type { Slots } from './slots.ts'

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
  /** Stands below what the slot `contextMenu.content` adds for the target. */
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
    onKeyDown?: KeyboardEventHandler<HTMLElement>,
  ): HTMLAttributes<HTMLElement>
}

interface MenuButtonProps {
  target: ContextMenuTarget
  label: string
  className?: string
  /** -1 where the keys of a list lead to it. */
  tabIndex?: number
}

interface OpenMenu {
  target: ContextMenuTarget
  anchor: MenuAnchor
}

/** A keyed slot: more than items, for one kind of target. Its entries get `target` and `dismiss`. */
export const CONTENT_SLOT = 'contextMenu.content'

/** `View` draws the open menu and stands once in the page; `MenuButton` opens the menu of its target. */
export function createContextMenus(
  slots: Pick<Slots, 'entries' | 'subscribe'>,
  catalog: ExternalStore<readonly ShortcutRow[]>,
): {
  contextMenus: ContextMenus
  /** Answers whether there is anything to show for the target. */
  open: (target: ContextMenuTarget, anchor: MenuAnchor) => boolean
  View: () => ReactNode
  MenuButton: (props: MenuButtonProps) => ReactNode
} {
  const sources = createSnapshotStore<readonly ContextMenuSource[]>([])
  const shown = createSnapshotStore<OpenMenu | null>(null)
  const sourcesOf = (target: ContextMenuTarget) =>
    sources.getSnapshot().filter((source) => source.target === target.kind)
  const itemsOf = (target: ContextMenuTarget) => sourcesOf(target).flatMap((source) => source.resolve(target))
  const hasContent = ({ kind }: ContextMenuTarget) =>
    slots.entries(CONTENT_SLOT).some(({ options }) => options.key === kind)

  function open(target: ContextMenuTarget, anchor: MenuAnchor): boolean {
    if (!itemsOf(target).length && !hasContent(target)) return false
    shown.set({ target, anchor })
    return true
  }

  return {
    contextMenus: {
      active: { getSnapshot: () => shown.getSnapshot()?.target ?? null, subscribe: shown.subscribe },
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
            if (event.defaultPrevented || !open(target, { x: event.clientX, y: event.clientY })) return
            event.preventDefault()
          }),
      }),
    },
    open,
    View() {
      const menu = useStore(shown)
      useStore(sources)
      const [, refresh] = useReducer((count: number) => count + 1, 0)
      const target = menu?.target
      const dismiss = useCallback(() => shown.set(null), [])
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
      const draw = (isAfter: boolean) =>
        items
          .filter(({ afterContent = false }) => afterContent === isAfter)
          .map(({ icon, commandId, ...item }) => ({
            ...item,
            icon: icon && renderSlot('contextMenu.icon', {}, { entryKey: icon.key }),
            keys: catalog.getSnapshot().find(({ id }) => id === commandId)?.keys,
          }))
      return (
        <Menu
          label=""
          anchor={menu.anchor}
          align={menu.anchor instanceof HTMLElement ? 'end' : 'start'}
          items={draw(false)}
          footer={draw(true)}
          onSelect={(id) => items.find((item) => item.id === id)?.run()}
          onClose={dismiss}
        >
          {renderSlot(CONTENT_SLOT, { target: menu.target, dismiss }, { entryKey: menu.target.kind })}
        </Menu>
      )
    },
    MenuButton({ target, label, className, tabIndex }) {
      const isOpen = useStore(shown, (menu) => Boolean(menu && sameTarget(menu.target, target)))
      return (
        <IconButton
          label={label}
          className={className}
          tabIndex={tabIndex}
          aria-haspopup="menu"
          aria-expanded={isOpen}
          onClick={(event) => {
            // The button stands on something that can be clicked itself.
            event.stopPropagation()
            open(target, event.currentTarget)
          }}
        >
          <MoreIcon />
        </IconButton>
      )
    },
  }
}

/** Targets are often made anew with each drawing. */
function sameTarget(left: ContextMenuTarget, right: ContextMenuTarget): boolean {
  return left.kind === right.kind && JSON.stringify(left.value) === JSON.stringify(right.value)
}
