const RECHECK_MS = 25

type Listener = (hasEnded: boolean) => void

/** Tells everybody who listens that somebody else may be signed in. One timer serves them all, and none runs for nobody. */
export class SignInWatch {
  readonly #subscribe: ((listener: () => void) => () => void) | undefined
  readonly #listeners = new Set<{ tell: Listener }>()
  #release: (() => void) | undefined

  /** `subscribe` tells at once that the sign-in has ended; without it, that is noticed a moment later. */
  constructor(subscribe?: (listener: () => void) => () => void) {
    this.#subscribe = subscribe
  }

  /** The listener looks for itself who is signed in, unless it is told that the sign-in has ended. The answer ends this. */
  listen(tell: Listener): () => void {
    const listener = { tell }
    this.#listeners.add(listener)
    this.#release ??= this.#start()
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size) return
      this.#release?.()
      this.#release = undefined
    }
  }

  #start(): () => void {
    const unsubscribe = this.#subscribe?.(() => this.#tell(true))
    const timer = setInterval(() => this.#tell(false), RECHECK_MS).unref()
    return () => {
      clearInterval(timer)
      unsubscribe?.()
    }
  }

  #tell(hasEnded: boolean): void {
    for (const { tell } of this.#listeners) tell(hasEnded)
  }
}
