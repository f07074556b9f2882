import { randomBytes } from 'node:crypto'

const LIFETIME_MS = 300_000
const MAX_WAITING = 256

/** Changes that were shown to the user and wait for a yes. Each can be taken once, and not for long. */
export class Confirmations<Change> {
  readonly #waiting = new Map<string, { change: Change; expiresAt: number }>()
  readonly #now: () => number
  readonly #most: number

  constructor(now: () => number, most = MAX_WAITING) {
    this.#now = now
    this.#most = most
  }

  /** The oldest makes room when there are too many. */
  add(kind: string, change: Change): { previewId: string; expiresAt: string } {
    for (const [id, { expiresAt }] of this.#waiting) if (expiresAt <= this.#now()) this.#waiting.delete(id)
    const [oldest] = this.#waiting.keys()
    if (oldest !== undefined && this.#waiting.size >= this.#most) this.#waiting.delete(oldest)
    const previewId = `${kind}_${randomBytes(32).toString('base64url')}`
    const expiresAt = this.#now() + LIFETIME_MS
    this.#waiting.set(previewId, { change, expiresAt })
    return { previewId, expiresAt: new Date(expiresAt).toISOString() }
  }

  take(previewId: string): Change | undefined {
    const found = this.#waiting.get(previewId)
    this.#waiting.delete(previewId)
    return found && found.expiresAt > this.#now() ? found.change : undefined
  }

  clear(): void {
    this.#waiting.clear()
  }
}
