import { abortError, unlessAborted } from '../common/unless-aborted.ts'

/** Runs what is asked of one page in its order. A failure does not stop what comes behind it. */
export class OperationQueue {
  #last: Promise<unknown> = Promise.resolve()
  #waiting = 0

  get busy(): boolean {
    return this.#waiting > 0
  }

  /**
   * Settles like the work, or as soon as the signal aborts. Work that has not begun by then never does; what has goes
   * on, so `abandoned` hears of it.
   */
  async run<Value>(work: () => Promise<Value>, signal?: AbortSignal, abandoned?: () => void): Promise<Value> {
    failIfCancelled(signal)
    const turn = this.#last.then(() => {
      failIfCancelled(signal)
      return unlessCancelled(work(), signal, abandoned)
    })
    this.#waiting += 1
    this.#last = turn
      .catch(() => undefined)
      .then(() => {
        this.#waiting -= 1
      })
    return await unlessCancelled(turn, signal)
  }
}

export function failIfCancelled(signal?: AbortSignal): void {
  if (signal?.aborted) throw cancellation()
}

/** Settles like the task, or as soon as the signal aborts, and the task goes on then. */
export async function unlessCancelled<Value>(
  task: Promise<Value>,
  signal?: AbortSignal,
  abandoned?: () => void,
): Promise<Value> {
  return await unlessAborted(task, signal, () => {
    abandoned?.()
    return cancellation()
  })
}

function cancellation(): Error {
  return abortError('Agent Browser operation was cancelled.')
}
