/*
 * Gives a client its own protocol session on a page and passes on what that session, and those
 * attached below it, report as "message" events. attach must come before send. A set #session is
 * what counts as attached, and both detach and the browser's own notice end it through #lost.
 */
import type { OpenedPage } from '../browser/browser.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { PageDebugger } from '../contract.ts'
import { Emitter } from '../emitter.ts'

type Events = {
  message: { method: string; params: Record<string, unknown>; sessionId?: string }
  detached: undefined
}

/** A protocol session of its own, so that what it enables never touches the runtime's. */
export class ProtocolClient extends Emitter<Events> implements PageDebugger {
  readonly #opened: Promise<OpenedPage>
  #session: Promise<ProtocolSession> | undefined
  readonly #children = new Set<string>()
  readonly #used: () => void

  /** `used` is called whenever somebody asks something of the page. */
  constructor(opened: Promise<OpenedPage>, used: () => void) {
    super()
    this.#opened = opened
    this.#used = used
  }

  get attached(): boolean {
    return this.#session !== undefined
  }

  async attach(): Promise<void> {
    if (this.#session) throw new Error('Another client is attached already')
    // The promise is stored before anything is awaited, so a second attach is refused meanwhile,
    // and an early send waits for the same session.
    this.#session = this.#opened.then(async ({ session, targetId }) => {
      const { sessionId } = await session.session().send('Target.attachToTarget', { targetId, flatten: true })
      const own = session.session(sessionId)
      this.#forward(own)
      own.on('Inspector.detached', () => this.#lost())
      return own
    })
    await this.#session
  }

  detach() {
    const session = this.#session
    // Clears the state and emits "detached" at once, before the browser is told; the session was
    // kept above for that message.
    this.#lost()
    session?.then((own) => own.session().tell('Target.detachFromTarget', { sessionId: own.id })).catch(() => undefined)
  }

  async send(method: string, params?: Record<string, unknown>, sessionId?: string): Promise<any> {
    if (!this.#session) throw new Error('No client is attached')
    const own = await this.#session
    this.#used()
    return await (sessionId === undefined ? own : own.session(sessionId)).send(method, params)
  }

  #forward(session: ProtocolSession, sessionId?: string) {
    session.onAny((method, params) => {
      // A child session is forwarded under its own id, which the client can hand back to send. The
      // set keeps a session that is announced again from being forwarded twice.
      if (method === 'Target.attachedToTarget' && !this.#children.has(params.sessionId)) {
        this.#children.add(params.sessionId)
        this.#forward(session.session(params.sessionId), params.sessionId)
      }
      if (this.#session) this.emit('message', { method, params, sessionId })
    })
  }

  #lost() {
    // Both ways of ending may happen for one session, but only the first emits.
    if (!this.#session) return
    this.#session = undefined
    this.emit('detached', undefined)
  }
}
