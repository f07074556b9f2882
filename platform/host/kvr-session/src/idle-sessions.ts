import type { Context } from '@kestrove-ai/ravlin'
import type { Session, Sessions } from './sessions.ts'

const LOOK_MS = 5_000
const LONGEST_IDLE_MS = 10 * 60_000
/** What a person goes back and forth between. */
const MOST_IDLE = 20
/** The logs of those used last: a few of some months would fill the memory. */
const MOST_IDLE_BYTES = 200 * 1024 * 1024

/**
 * Closes the sessions that nobody has used for a while: each takes the memory of its whole conversation, and two open
 * files. "session/in-use" asks who still needs one.
 */
export class IdleSessions {
  readonly #ctx: Context
  readonly #sessions: Sessions
  /** When each open session was used last, the longest ago first. */
  readonly #used = new Map<string, number>()
  #timer: NodeJS.Timeout | undefined

  constructor(ctx: Context, sessions: Sessions) {
    this.#ctx = ctx
    this.#sessions = sessions
    ctx.on('session/event', ({ id }) => this.use(id))
    ctx.on('session/disposed', ({ id }) => void this.#used.delete(id))
    ctx.effect(() => () => clearTimeout(this.#timer), 'idle sessions')
  }

  use(id: string): void {
    this.#used.delete(id)
    this.#used.set(id, performance.now())
    this.#timer ??= setTimeout(() => this.#look(), LOOK_MS).unref()
  }

  #look(): void {
    this.#timer = undefined
    const latest = performance.now() - LOOK_MS
    const idle: Session[] = []
    for (const [id, time] of [...this.#used]) {
      const session = this.#sessions.get(id)
      // One that is being opened is used anew once it is there.
      if (!session) this.#used.delete(id)
      else if (this.#isInUse(session)) this.use(id)
      else if (time < latest) idle.push(session)
    }
    let bytes = 0
    for (const [index, { id, size }] of idle.toReversed().entries()) {
      const hasRoom = index < MOST_IDLE && bytes < MOST_IDLE_BYTES
      bytes += size
      if (hasRoom && performance.now() - this.#used.get(id)! < LONGEST_IDLE_MS) continue
      this.#used.delete(id)
      this.#sessions.close(id).catch((error) => this.#ctx.logger.error(`session ${id} could not be closed:`, error))
    }
    if (this.#used.size) this.#timer ??= setTimeout(() => this.#look(), LOOK_MS).unref()
  }

  #isInUse(session: Session): boolean {
    try {
      // What is not on the disk yet would be lost with it.
      return session.unsaved !== undefined || this.#ctx.bail('session/in-use', session) === true
    } catch (error) {
      this.#ctx.logger.error('nobody knows whether a session is in use:', error)
      return true
    }
  }
}
