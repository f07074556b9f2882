import type { Emits, Release } from './contract.ts'

/** Listeners by event name. One that throws is reported as an uncaught error and does not stop the others. */
export class Emitter<Events> implements Emits<Events> {
  readonly #listeners = new Map<keyof Events, Set<(event: any) => void>>()

  on<Name extends keyof Events>(event: Name, listener: (event: Events[Name]) => void): Release {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners)
    // A function of its own, so that the same listener may be registered twice.
    const call = (value: Events[Name]) => listener(value)
    listeners.add(call)
    return () => void listeners.delete(call)
  }

  once<Name extends keyof Events>(event: Name, listener: (event: Events[Name]) => void): Release {
    const release = this.on(event, (value) => {
      release()
      listener(value)
    })
    return release
  }

  /** Answers whether anyone listened. */
  emit<Name extends keyof Events>(event: Name, value: Events[Name]): boolean {
    const listeners = [...(this.#listeners.get(event) ?? [])]
    for (const listener of listeners)
      try {
        listener(value)
      } catch (error) {
        queueMicrotask(() => {
          throw error
        })
      }
    return listeners.length > 0
  }
}

/** Raises a cancellable event and answers whether a listener cancelled it. */
export function cancelled<Details extends object>(
  details: Details,
  raise: (event: Details & { cancel(): void }) => void,
): boolean {
  let cancelled = false
  raise({
    ...details,
    cancel: () => {
      cancelled = true
    },
  })
  return cancelled
}
