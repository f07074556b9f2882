/*
 * Connects a store to React through `useSyncExternalStore`, which compares snapshots by identity
 * and would render endlessly if each read gave a new object. A ref therefore remembers the last
 * snapshot, selector and value, and the earlier value is handed out again as long as `sameMembers`
 * finds no difference.
 */
import { useCallback, useRef, useSyncExternalStore } from 'react'
import type { ExternalStore } from './snapshot-store.ts'

/**
 * Reads a store in a component. A selector may build a new object each time: the component renders
 * again only when the selection differs in one of its members.
 */
export function useStore<T>(store: ExternalStore<T>): T
export function useStore<T, R>(store: ExternalStore<T>, select: (snapshot: T) => R): R
export function useStore<T, R>(store: ExternalStore<T>, select?: (snapshot: T) => R): T | R {
  const last = useRef<{ snapshot: T; select: unknown; value: T | R } | undefined>(undefined)
  // Kept between renders, since React subscribes anew whenever it is given another function.
  const subscribe = useCallback((listener: () => void) => store.subscribe(listener), [store])
  return useSyncExternalStore(subscribe, () => {
    const snapshot = store.getSnapshot()
    const before = last.current
    // A selector written inline is a new function on each render, so it runs again and the
    // comparison below decides.
    if (before && Object.is(before.snapshot, snapshot) && before.select === select) return before.value
    const next = select ? select(snapshot) : snapshot
    const value = before && select && sameMembers(before.value, next) ? before.value : next
    last.current = { snapshot, select, value }
    return value
  })
}

function sameMembers(left: unknown, right: unknown): boolean {
  if (Object.is(left, right)) return true
  if (typeof left !== 'object' || typeof right !== 'object' || !left || !right) return false
  // A Map or a Date has no keys of its own to compare and would seem equal to any other, so such
  // objects count as the same only by identity.
  const plain = (value: object) => [Object.prototype, Array.prototype].includes(Object.getPrototypeOf(value))
  if (!plain(left) || !plain(right) || Array.isArray(left) !== Array.isArray(right)) return false
  const keys = Object.keys(left)
  return (
    keys.length === Object.keys(right).length &&
    keys.every((key) => Object.hasOwn(right, key) && Object.is((left as any)[key], (right as any)[key]))
  )
}
