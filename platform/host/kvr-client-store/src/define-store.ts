import type { ExternalStore, StoreOptions } from './snapshot-store.ts'
import { createSnapshotStore } from './snapshot-store.ts'

type DraftActions<S> = Record<string, (draft: S, ...args: any[]) => void>

/** The actions as callers see them: the draft is given by the store. */
export type ActionsOf<A> = {
  [K in keyof A]: A[K] extends (draft: any, ...args: infer P) => void ? (...args: P) => void : never
}

export interface Store<S, A = Record<string, (...args: any[]) => void>> extends ExternalStore<S> {
  readonly actions: A
}

export interface StoreDefinition<S, A> {
  create(): Store<S, A>
}

/**
 * A kind of store: plain data, and actions that change a draft of it. An action is one change: it
 * counts whole or, when it throws, not at all, and the parts that it left alone keep their identity.
 */
export function defineStore<S extends object, A extends DraftActions<S>>(
  definition: { state: () => S; actions: A } & StoreOptions,
): StoreDefinition<S, ActionsOf<A>> {
  return {
    create() {
      const store = createSnapshotStore(definition.state(), definition)
      const actions = Object.fromEntries(
        Object.entries(definition.actions).map(([name, action]) => [
          name,
          (...args: unknown[]) => {
            const current = store.getSnapshot()
            const draft = structuredClone(current)
            action(draft, ...args)
            store.set(keepEqualParts(current, draft))
          },
        ]),
      ) as ActionsOf<A>
      return { getSnapshot: store.getSnapshot, subscribe: store.subscribe, actions }
    },
  }
}

/** `after`, with the parts of `before` in place of those that equal them; `before` itself when nothing differs. */
export function keepEqualParts<T>(before: T, after: T): T {
  if (Object.is(before, after) || !isPlain(before) || !isPlain(after)) return after
  if (Array.isArray(before) !== Array.isArray(after)) return after
  const entries = Object.entries(after).map(([key, value]) => [key, keepEqualParts(before[key], value)] as const)
  const equal = (other: Record<string, unknown>) =>
    entries.length === Object.keys(other).length &&
    entries.every(([key, value]) => Object.hasOwn(other, key) && Object.is(value, other[key]))
  if (equal(before)) return before
  if (equal(after)) return after
  return (Array.isArray(after) ? entries.map(([, value]) => value) : Object.fromEntries(entries)) as T
}

function isPlain(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === Array.prototype || prototype === null
}
