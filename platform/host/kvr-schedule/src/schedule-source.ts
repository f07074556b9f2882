import type { Context } from '@kestrove-ai/ravlin'

/** Timers stand still while the machine sleeps, and people set the clock: so it is read again and again. */
const LONGEST_WAIT_MS = 60_000
const RETRY_MS = 5_000

/** Something that has work to do at times of its own. */
export interface ScheduleSource {
  id: string
  /** Nothing else is asked of the source before this, nor ever if it fails. */
  ready: PromiseLike<unknown>
  /** When the next work is due, in epoch milliseconds; nothing when there is none. */
  nextWakeAt(): number | undefined
  /** Does what is due. The source is asked for its next time once this has settled. */
  dispatch(): unknown
  onError(error: unknown): void
}

export interface RegisteredScheduleSource {
  /** `nextWakeAt` may say something else now. */
  wake(): void
  dispose(): void
}

/** Wakes the source whenever it has work to do, until it is disposed or `ctx` ends. */
export function registerScheduleSource(ctx: Context, source: ScheduleSource): RegisteredScheduleSource {
  const clock = new SourceClock(source)
  source.ready.then(() => clock.start(), source.onError)
  const release = ctx.effect(() => () => clock.stop(), `schedule source ${source.id}`)
  return { wake: () => clock.wake(), dispose: () => void release() }
}

class SourceClock {
  readonly #source: ScheduleSource
  #timer: NodeJS.Timeout | undefined
  #state: 'starting' | 'waiting' | 'working' | 'stopped' = 'starting'

  constructor(source: ScheduleSource) {
    this.#source = source
  }

  start(): void {
    if (this.#state === 'stopped') return
    this.#state = 'waiting'
    this.wake()
  }

  stop(): void {
    this.#state = 'stopped'
    clearTimeout(this.#timer)
  }

  wake(): void {
    if (this.#state !== 'waiting') return
    clearTimeout(this.#timer)
    try {
      const at = this.#source.nextWakeAt()
      if (at !== undefined) this.#wait(at - Date.now())
    } catch (error) {
      this.#retry(error)
    }
  }

  #wait(ms: number): void {
    const isLong = ms > LONGEST_WAIT_MS
    const next = () => (isLong ? this.wake() : void this.#work())
    this.#timer = setTimeout(next, isLong ? LONGEST_WAIT_MS : Math.max(0, ms)).unref()
  }

  async #work(): Promise<void> {
    this.#state = 'working'
    try {
      await this.#source.dispatch()
    } catch (error) {
      this.#retry(error)
      return
    }
    this.start()
  }

  /** Not at once: the same may fail again. */
  #retry(error: unknown): void {
    this.#source.onError(error)
    if (this.#state === 'stopped') return
    this.#state = 'waiting'
    this.#timer = setTimeout(() => this.wake(), RETRY_MS).unref()
  }
}
