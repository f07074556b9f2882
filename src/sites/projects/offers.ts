import { randomBytes } from 'node:crypto'

const LIFE_MS = 10 * 60_000
const MAX_OFFERS = 16

/** What the user may confirm, once and for a short time. */
export class Offers<Offer> {
  /** By token, oldest first. */
  readonly #offers = new Map<string, { offer: Offer; createdAt: number }>()

  /** Answers the token that stands for the offer. */
  add(offer: Offer): string {
    for (const [token, known] of this.#offers) if (isExpired(known)) this.#offers.delete(token)
    for (const token of this.#offers.keys()) if (this.#offers.size >= MAX_OFFERS) this.#offers.delete(token)
    const token = newToken()
    this.#offers.set(token, { offer, createdAt: Date.now() })
    return token
  }

  has(token: string): boolean {
    return this.#offers.has(token)
  }

  /** Nothing when it is gone or too old. */
  take(token: string): Offer | undefined {
    const found = this.#offers.get(token)
    this.#offers.delete(token)
    return found && !isExpired(found) ? found.offer : undefined
  }

  withdraw(isMeant: (offer: Offer) => boolean): void {
    for (const [token, { offer }] of this.#offers) if (isMeant(offer)) this.#offers.delete(token)
  }
}

export function newToken(): string {
  return randomBytes(32).toString('base64url')
}

function isExpired({ createdAt }: { createdAt: number }): boolean {
  return Date.now() - createdAt > LIFE_MS
}
