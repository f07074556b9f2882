/*
 * Keeps listeners by event name in the order they are to be called, and picks those a given scope
 * may hear; calling them is left to the asker.
 */
import type { ListenerOptions } from './context.ts'

type Listener = (...args: any[]) => any

interface Entry {
  listener: Listener
  scope: object
  global: boolean
}

export class EventBus {
  readonly #entries = new Map<string, Entry[]>()

  add(event: string, listener: Listener, { scope, ...options }: ListenerOptions & { scope: object }): () => void {
    const entry: Entry = { listener, scope, global: options.global ?? false }
    const list = this.#entries.get(event) ?? []
    this.#entries.set(event, options.prepend ? [entry, ...list] : [...list, entry])
    return () => {
      // Compares entries, not functions, so a listener added twice loses only this registration
      // and a repeated removal changes nothing.
      const rest = (this.#entries.get(event) ?? []).filter((other) => other !== entry)
      if (rest.length) this.#entries.set(event, rest)
      else this.#entries.delete(event)
    }
  }

  listeners(event: string, scope: object): Listener[] {
    return (this.#entries.get(event) ?? [])
      .filter((entry) => entry.global || entry.scope === scope)
      .map((entry) => entry.listener)
  }
}
