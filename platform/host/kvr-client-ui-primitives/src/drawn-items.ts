import type { FocusEvent, RefObject, UIEvent } from 'react'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { MenuItem } from './menu.tsx'

export const ITEM_HEIGHT = 32

/** A menu of more items draws only those near the ones that are seen. */
const MANY = 200
const NEAR = 30

/** Which items of a menu are drawn, by index. Each carries its own as `data-index`. */
export function useDrawnItems(menu: RefObject<HTMLElement | null>, items: readonly MenuItem[]) {
  /** The one that has the focus stays, wherever the menu is scrolled to. */
  const [reached, reach] = useState(() => items.findIndex(({ selected }) => selected))
  const [top, setTop] = useState(reached)
  const isLong = items.length > MANY
  const bottom = top + innerHeight / ITEM_HEIGHT
  const isDrawn = (index: number) => index === reached || (index > top - NEAR && index < bottom + NEAR)

  return {
    isLong,
    indexes: [...items.keys()].filter((index) => !isLong || isDrawn(index)),
    /** Draws the item if it isn't yet. */
    elementOf(index: number): HTMLElement | null {
      const find = () => menu.current!.querySelector<HTMLElement>(`[data-index="${index}"]`)
      if (!find()) flushSync(() => reach(index))
      return find()
    },
    listeners: isLong && {
      onScroll: ({ currentTarget }: UIEvent) => setTop(Math.floor(currentTarget.scrollTop / ITEM_HEIGHT / 10) * 10),
      onFocus: ({ target }: FocusEvent<HTMLElement>) => target.dataset.index && reach(Number(target.dataset.index)),
    },
  }
}
