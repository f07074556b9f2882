import { AnswerError } from '../answer-error.ts'
import { onWakeUp } from './wake-up.ts'

/** How long a connection that was open while the machine slept has to show that it still lives. */
const WAKING_MS = 10_000
/** What may follow the end of an answer, where the endpoint leaves the connection open. */
const LINGERING_MS = 2_000

/** One request under way. Its signal ends it when the user stops, and when nothing more can come. */
export class Connection {
  readonly signal: AbortSignal
  readonly #end = new AbortController()
  readonly #release: () => void
  #timer: NodeJS.Timeout | undefined
  #isAnswered = false

  constructor(signal: AbortSignal, name: string) {
    this.signal = AbortSignal.any([signal, this.#end.signal])
    this.#release = onWakeUp(() => {
      const lost = new AnswerError(`${name} broke off its answer.`, {})
      this.#timer ??= setTimeout(() => this.#end.abort(lost), WAKING_MS)
    })
  }

  /** Something came. */
  lives(): void {
    if (this.#isAnswered) return
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  /** The answer is complete, unless more of it comes soon. */
  hasAnswer(): void {
    clearTimeout(this.#timer)
    this.#isAnswered = true
    this.#timer = setTimeout(() => this.#end.abort(), LINGERING_MS)
  }

  /** Why nothing more comes, if it was ended here. An end after the answer is none. */
  get loss(): unknown {
    return this.#isAnswered ? undefined : this.#end.signal.reason
  }

  get isAnswered(): boolean {
    return this.#isAnswered
  }

  close(): void {
    clearTimeout(this.#timer)
    this.#release()
  }
}
