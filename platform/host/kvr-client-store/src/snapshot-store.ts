/** Anything that can be read now and tells when it changed. The snapshot keeps its identity until then. */
export interface ExternalStore<T> {
  getSnapshot(): T
  subscribe(listener: () => void): () => void
}

export interface SnapshotStore<T> extends ExternalStore<T> {
  set(value: T): void
}

export interface StoreOptions {
  /** Keeps the value in the browser under this name, so that it survives a reload. */
  persist?: string
}

export function createSnapshotStore<T>(initial: T, { persist }: StoreOptions = {}): SnapshotStore<T> {
  const listeners = new Set<() => void>()
  let snapshot = (persist ? readStored<T>(persist) : undefined) ?? initial
  return {
    getSnapshot: () => snapshot,
    subscribe(listener) {
      // Wrapped, so that the same function subscribed twice is two subscriptions.
      const entry = () => listener()
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    set(value) {
      if (Object.is(value, snapshot)) return
      snapshot = value
      if (persist) writeStored(persist, value)
      for (const listener of [...listeners]) {
        try {
          listener()
        } catch (error) {
          // Whoever changes the store has no part in a listener's fault.
          console.error('a store listener failed:', error)
        }
      }
    },
  }
}

function readStored<T>(name: string): T | undefined {
  try {
    return JSON.parse(localStorage.getItem(name) ?? 'null') ?? undefined
  } catch {
    return undefined
  }
}

function writeStored(name: string, value: unknown): void {
  try {
    localStorage.setItem(name, JSON.stringify(value))
    // Whoever copies it elsewhere hears of it this way: the browser tells only other windows.
    globalThis.dispatchEvent?.(new CustomEvent('kvr-stored', { detail: name }))
  } catch (error) {
    // A full or forbidden storage costs the memory of the next page load, not this one's work.
    console.warn(`${name} was not stored:`, error)
  }
}
