/** Runs what one process writes in the order in which it comes. What fails keeps nothing behind it from running. */
export class WriteQueue {
  #last: Promise<unknown> = Promise.resolve()

  /** Settles like the work. */
  run<T>(work: () => T | Promise<T>): Promise<T> {
    const done = this.#last.then(work)
    this.#last = done.catch(() => undefined)
    return done
  }

  /** Settles when everything has ended, also what has come meanwhile. */
  async idle(): Promise<void> {
    for (let last: unknown; last !== this.#last; ) {
      last = this.#last
      await last
    }
  }
}
