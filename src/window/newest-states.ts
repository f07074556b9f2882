const PAUSE_MS = 100

/**
 * Hands on what has changed, by its name: the first change at once, and then the newest ones from time to time. A page
 * can change thousands of times a second, and the window would have time for nothing else.
 */
export class NewestStates<State> {
  readonly #send: (state: State) => void
  readonly #waiting = new Map<string, State>()
  #pause: NodeJS.Timeout | undefined

  constructor(send: (state: State) => void) {
    this.#send = send
  }

  add(name: string, state: State): void {
    this.#waiting.set(name, state)
    if (!this.#pause) this.#flush()
  }

  /** Drops what was still to be said of it. */
  forget(name: string): void {
    this.#waiting.delete(name)
  }

  release(): void {
    clearTimeout(this.#pause)
  }

  #flush(): void {
    this.#pause = this.#waiting.size ? setTimeout(() => this.#flush(), PAUSE_MS) : undefined
    for (const state of this.#waiting.values()) this.#send(state)
    this.#waiting.clear()
  }
}
