/*
 * Keeps the ratings of a conversation as an immutable view for subscribers and sends changes to
 * the host. Changes and resyncs wait in one promise chain. A change first sees to it that the
 * ratings are loaded, then names the version it builds on, and finally puts the host's answer, or
 * the current item that came with a refusal, into a new view. `ensure` stands outside the chain
 * and joins a load that is already running. Turns that have not started when the controller is
 * disposed end with the disposed error.
 */
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { FeedbackEntry, FeedbackItem, MessageFeedbackRemote, OperationResult, Rating } from './feedback-remotes.ts'
import { OK, resultOf } from './feedback-remotes.ts'

export interface SessionFeedbackView {
  readonly status: 'cold' | 'loading' | 'ready' | 'error'
  /** By the message's id. */
  readonly items: ReadonlyMap<string, FeedbackItem>
  readonly error: string | null
}

/**
 * Shared by all controllers. Freezing does not protect the map inside, so changes must go into a
 * copy, as in `#commit`.
 */
const INITIAL_VIEW: SessionFeedbackView = Object.freeze({ status: 'cold', items: new Map(), error: null })

const DISPOSED: OperationResult = Object.freeze({
  ok: false,
  error: { code: 'disposed', message: 'feedback controller is disposed' },
})

/** The ratings of one conversation. They are loaded when somebody is about to need them, and changed one at a time. */
export class MessageFeedbackController implements ExternalStore<SessionFeedbackView> {
  readonly #sessionId: string
  readonly #remote: MessageFeedbackRemote
  readonly #listeners = new Set<() => void>()
  #view = INITIAL_VIEW
  #loading: Promise<OperationResult> | undefined
  /**
   * The end of the queue. It never rejects, so a new turn can be chained to it at any time.
   */
  #lastTurn: Promise<unknown> = Promise.resolve()
  #disposed = false

  constructor(sessionId: string, remote: MessageFeedbackRemote) {
    this.#sessionId = sessionId
    this.#remote = remote
  }

  getSnapshot(): SessionFeedbackView {
    return this.#view
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  async ensure(): Promise<OperationResult> {
    // Every status but 'ready' leads to a load, so a failed one is tried again on the next call.
    return this.#view.status === 'ready' ? OK : this.#refresh()
  }

  rate(messageId: string, rating: Rating, { text, category }: FeedbackEntry): Promise<OperationResult> {
    const sessionId = this.#sessionId
    const remote = this.#remote
    return this.#inTurn(async () => {
      // Read within the turn, as the change before may have brought a new version. Null tells the
      // host that no rating is known.
      const ifVersion = this.#view.items.get(messageId)?.version ?? null
      const answer = await remote.put({ sessionId, messageId, rating, note: text, category, ifVersion })
      return this.#settle(messageId, resultOf(answer))
    })
  }

  /** Takes the rating back, if it still is what the user saw. */
  retract(messageId: string, rating: Rating): Promise<OperationResult> {
    const sessionId = this.#sessionId
    const remote = this.#remote
    return this.#inTurn(async () => {
      const item = this.#view.items.get(messageId)
      // A rating that is gone or has become another one is left alone, and that counts as success.
      if (item?.rating !== rating) return OK
      const result = resultOf(await remote.delete({ sessionId, messageId, ifVersion: item.version }))
      return this.#settle(messageId, result.ok ? { ok: true, value: null } : result)
    })
  }

  /** Loads again what may have changed unseen. */
  resync(): Promise<OperationResult> {
    // Does without the items, since a view not yet ready would otherwise be loaded by `ensure` and
    // then a second time here.
    return this.#inTurn(() => this.#refresh(), false)
  }

  dispose(): void {
    this.#disposed = true
    this.#listeners.clear()
  }

  /** Each change sees what the one before has left, so that it names the right version. */
  #inTurn(work: () => Promise<OperationResult>, needsItems = true): Promise<OperationResult> {
    const turn = this.#lastTurn.then(async () => {
      if (this.#disposed) return DISPOSED
      const loaded = needsItems ? await this.ensure() : OK
      if (!loaded.ok) return loaded
      // Asked again because disposal may have come while the ratings were loading.
      return this.#disposed ? DISPOSED : work()
    })
    // Only the queue swallows a rejection, so later turns still run; the caller gets it through
    // `turn`.
    this.#lastTurn = turn.catch(() => undefined)
    return turn
  }

  #refresh(): Promise<OperationResult> {
    // Callers during a load share its promise. It is cleared on failure too, or no later call
    // could load again.
    this.#loading ??= this.#load().finally(() => {
      this.#loading = undefined
    })
    return this.#loading
  }

  async #load(): Promise<OperationResult> {
    this.#publish({ status: 'loading', items: this.#view.items, error: null })
    const result = resultOf(await this.#remote.list({ sessionId: this.#sessionId }))
    // The late answer is not published. A change that waits for this OK is still stopped by the
    // second check in `#inTurn`.
    if (this.#disposed) return OK
    if (result.ok) {
      const items = new Map(result.value.items.map((item) => [item.messageId, item]))
      this.#publish({ status: 'ready', items, error: null })
      return OK
    }
    // The items known so far stay in view beside the error.
    this.#publish({ status: 'error', items: this.#view.items, error: result.error.message })
    return { ok: false, error: result.error }
  }

  #settle(messageId: string, result: ReturnType<typeof resultOf<FeedbackItem | null>>): OperationResult {
    if (result.ok) {
      this.#commit(messageId, result.value)
      return OK
    }
    // Undefined means that the refusal brought no item along; null means that the host has none,
    // so it is removed here as well.
    if (result.current !== undefined) this.#commit(messageId, result.current)
    return { ok: false, error: result.error }
  }

  #commit(messageId: string, item: FeedbackItem | null): void {
    const items = new Map(this.#view.items)
    if (item) items.set(messageId, item)
    else items.delete(messageId)
    this.#publish({ status: 'ready', items, error: null })
  }

  #publish(view: SessionFeedbackView): void {
    this.#view = Object.freeze(view)
    // Goes through a copy, so listeners that subscribe or leave during the round do not change who
    // is called in it.
    for (const listener of [...this.#listeners]) {
      try {
        listener()
      } catch (error) {
        console.error('[ui-message-feedback] subscriber threw:', error)
      }
    }
  }
}
