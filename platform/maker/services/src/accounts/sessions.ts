import { hash, randomBytes } from 'node:crypto'
import type { Store } from '../store.ts'

const TABLE = 'sessions'
const LIFETIME_MS = 7 * 24 * 60 * 60 * 1000

export interface Session {
  accountId: string
  /** The organisation that was entered with it. */
  tenantId?: string
  expiresAt: number
}

/** Who has signed in. Of each token only the hash is kept. */
export class Sessions {
  /** For tests that wait for the end of one. */
  lifetimeMs = LIFETIME_MS
  readonly #store: Store
  readonly #byHash: Record<string, Session>

  constructor(store: Store) {
    this.#store = store
    this.#byHash = store.table(TABLE, () => ({}))
  }

  open(accountId: string, tenantId?: string): { token: string; session: Session } {
    const now = Date.now()
    for (const [key, { expiresAt }] of Object.entries(this.#byHash)) if (expiresAt <= now) delete this.#byHash[key]
    const token = `vlq-${randomBytes(32).toString('base64url')}`
    const session = { accountId, tenantId, expiresAt: now + this.lifetimeMs }
    this.#byHash[hash('sha256', token)] = session
    this.#store.save(TABLE)
    return { token, session }
  }

  find(token: string): Session | undefined {
    const session = this.#byHash[hash('sha256', token)]
    return session && session.expiresAt > Date.now() ? session : undefined
  }

  /** It lasts its whole time again. */
  prolong(session: Session): void {
    session.expiresAt = Date.now() + this.lifetimeMs
    this.#store.save(TABLE)
  }

  close(token: string): void {
    delete this.#byHash[hash('sha256', token)]
    this.#store.save(TABLE)
  }

  closeAll(accountId: string): void {
    for (const [hash, session] of Object.entries(this.#byHash)) {
      if (session.accountId === accountId) delete this.#byHash[hash]
    }
    this.#store.save(TABLE)
  }
}
