import type { SessionReference, Sessions, SubagentAddress } from '@kestrove-ai/kvr-api-remotes/client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'

/** What is enough to show a session again after a reload. */
interface Selection {
  sessionId?: string
  subagentAddress?: SubagentAddress
}

const HOLDER = { source: 'mainView' }

/** The session that the main view shows is the one that it retains: there everybody on the page looks for it. */
export class MainView {
  readonly #sessions: Sessions
  readonly #selection = createSnapshotStore<Selection>({}, { persist: 'kvr.sessions.current' })
  #reference: SessionReference | undefined

  constructor(sessions: Sessions) {
    this.#sessions = sessions
  }

  get sessionId(): string | undefined {
    return this.#reference?.sessionId
  }

  get lastSelection(): Selection {
    return this.#selection.getSnapshot()
  }

  show(target: string | SubagentAddress): void {
    this.#take(this.#sessions.retain(target, HOLDER), target)
  }

  /** Shows the session after `prepare`, unless the user has gone elsewhere by then. Answers whether it did. */
  async showPrepared(
    sessionId: string,
    prepare: (sessionId: string) => unknown,
    navigation: AbortSignal,
  ): Promise<boolean> {
    const reference = this.#sessions.retain(sessionId, HOLDER)
    try {
      const preparing = prepare(reference.sessionId)
      // Without a pause the page shows both changes, of this session and of the one before, at once.
      if (preparing) await preparing
    } catch (error) {
      reference.release()
      throw error
    }
    if (navigation.aborted) reference.release()
    else this.#take(reference, sessionId)
    return !navigation.aborted
  }

  clear(): void {
    const before = this.#reference
    this.#reference = undefined
    this.#selection.set({})
    before?.release()
  }

  /** Leaves the page without forgetting what was shown. */
  release(): void {
    this.#reference?.release()
    this.#reference = undefined
  }

  #take(reference: SessionReference, target: string | SubagentAddress): void {
    const before = this.#reference
    this.#reference = reference
    const subagentAddress = typeof target === 'string' ? this.#sessions.subagentAddress(target) : target
    this.#selection.set({ sessionId: reference.sessionId, ...(subagentAddress && { subagentAddress }) })
    before?.release()
  }
}
