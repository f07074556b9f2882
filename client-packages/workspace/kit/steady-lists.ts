import { type PointerEvent, useEffect, useState } from 'react'

/** Within this time a second click makes a double click. */
const DOUBLE_CLICK_MS = 500

/**
 * What lists are made of, and for a moment after a press on a conversation what it was then: a row that
 * moves under the pointer meanwhile would get the second click.
 */
export function useSteady<T>(latest: T) {
  const [held, hold] = useState<{ value: T }>()
  useEffect(() => {
    if (!held) return
    const timer = setTimeout(() => hold(undefined), DOUBLE_CLICK_MS)
    return () => clearTimeout(timer)
  }, [held])
  return {
    steady: held ? held.value : latest,
    onPointerDownCapture({ target, button }: PointerEvent) {
      const isConversation = (target as Element).closest('[role=treeitem][aria-selected]')
      if (isConversation && button === 0) hold((now) => ({ value: now ? now.value : latest }))
    },
  }
}
