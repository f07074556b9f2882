/** What has to end before the application does. */
export class UnfinishedWork {
  readonly #end = new AbortController()
  readonly #jobs = new Set<Promise<unknown>>()

  /** Aborts when the application ends. */
  get signal(): AbortSignal {
    return this.#end.signal
  }

  /** The application waits for the job. */
  async awaited<Result>(job: Promise<Result>): Promise<Result> {
    this.#jobs.add(job)
    try {
      return await job
    } finally {
      this.#jobs.delete(job)
    }
  }

  /** For good. Settles when nothing is left. */
  async end(): Promise<void> {
    this.#end.abort()
    await Promise.allSettled(this.#jobs)
  }
}
