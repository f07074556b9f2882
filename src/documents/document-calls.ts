import { DOCUMENT_TIMEOUT_MS } from './document-content.ts'

export interface DocumentCall {
  /** Aborts when the call's own signal does, when its time is over, or when its owner goes. */
  signal: AbortSignal
  /** Settles when no other call is at work. The place is kept until the call ends. */
  enter(): Promise<void>
}

interface Job {
  owner: object
  source: AbortController
  ended: Promise<void>
}

/** The calls under way. One at a time gets to the work that takes much of the machine. */
export class DocumentCalls {
  readonly #jobs = new Set<Job>()
  readonly #limits: { waitMs: number; workMs: number }
  #lastPlace: Promise<void> = Promise.resolve()
  #disposed = false

  constructor(limits = { waitMs: 300_000, workMs: DOCUMENT_TIMEOUT_MS }) {
    this.#limits = limits
  }

  async run<T>(owner: object, signal: AbortSignal, work: (call: DocumentCall) => Promise<T>): Promise<T> {
    if (this.#disposed) throw new Error(DISPOSED)
    const source = new AbortController()
    const ended = Promise.withResolvers<void>()
    const job = { owner, source, ended: ended.promise }
    this.#jobs.add(job)
    const abortAfter = (ms: number, reason: string) => setTimeout(() => source.abort(new Error(reason)), ms)
    let timer = abortAfter(this.#limits.waitMs, 'DOCUMENT_TIMEOUT: queue wait exceeded 5 minutes')
    const call: DocumentCall = {
      signal: AbortSignal.any([signal, source.signal]),
      enter: async () => {
        const before = this.#lastPlace
        this.#lastPlace = before.then(() => ended.promise)
        await settledOrAborted(before, call.signal)
        clearTimeout(timer)
        const { workMs } = this.#limits
        timer = abortAfter(workMs, `DOCUMENT_TIMEOUT: processing exceeded ${workMs / 1000} seconds`)
      },
    }
    try {
      call.signal.throwIfAborted()
      return await work(call)
    } finally {
      clearTimeout(timer)
      this.#jobs.delete(job)
      ended.resolve()
    }
  }

  /** Ends the calls of a session that goes, and waits for them. */
  async endSession(owner: object): Promise<void> {
    await this.#end(
      [...this.#jobs].filter((job) => job.owner === owner),
      'DOCUMENT_CANCELLED: session disposed',
    )
  }

  /** Ends all calls and lets no others begin. */
  async dispose(): Promise<void> {
    this.#disposed = true
    await this.#end([...this.#jobs], DISPOSED)
  }

  async #end(jobs: readonly Job[], reason: string): Promise<void> {
    for (const { source } of jobs) source.abort(new Error(reason))
    await Promise.all(jobs.map(({ ended }) => ended))
  }
}

const DISPOSED = 'DOCUMENT_CANCELLED: plugin disposed'

async function settledOrAborted(promise: Promise<void>, signal: AbortSignal): Promise<void> {
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const abort = () => reject(signal.reason)
  signal.throwIfAborted()
  signal.addEventListener('abort', abort)
  try {
    await Promise.race([promise, aborted])
  } finally {
    signal.removeEventListener('abort', abort)
  }
}
