import type { ExternalStore } from './snapshot-store.ts'

/** A view of a store, worked out once for each of its snapshots. */
export function derive<T, R>(source: ExternalStore<T>, project: (snapshot: T) => R): ExternalStore<R> {
  let last: { snapshot: T; value: R } | undefined
  return {
    getSnapshot() {
      const snapshot = source.getSnapshot()
      if (!last || !Object.is(last.snapshot, snapshot)) last = { snapshot, value: project(snapshot) }
      return last.value
    },
    subscribe: (listener) => source.subscribe(listener),
  }
}
