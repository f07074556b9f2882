import type { BotMarketOwner } from './api.ts'

interface Entry<Value> {
  owner: BotMarketOwner
  value: Value
  until: number
}

/** Remembers things by their ids for one account. What another one has left goes as soon as somebody looks. */
export class AccountMemory<Value> {
  readonly #entries = new Map<string, Entry<Value>>()
  readonly #most: number
  readonly #lifetimeMs: number

  constructor(most: number, lifetimeMs = Number.POSITIVE_INFINITY) {
    this.#most = most
    this.#lifetimeMs = lifetimeMs
  }

  get(id: string, owner: BotMarketOwner): Value | undefined {
    for (const [key, entry] of this.#entries) if (!isFor(owner, entry)) this.#entries.delete(key)
    return this.#entries.get(id)?.value
  }

  /** The newest entries stay when there are too many. */
  set(id: string, owner: BotMarketOwner, value: Value): void {
    this.#entries.delete(id)
    this.#entries.set(id, { owner, value, until: Date.now() + this.#lifetimeMs })
    while (this.#entries.size > this.#most) this.#entries.delete(this.#entries.keys().next().value!)
  }

  /** With a value only when that is still the one. */
  delete(id: string, value?: Value): void {
    if (value === undefined || this.#entries.get(id)?.value === value) this.#entries.delete(id)
  }
}

function isFor({ ownerKey, provider }: BotMarketOwner, { owner, until }: Entry<unknown>): boolean {
  const isSame = owner.ownerKey === ownerKey && owner.provider === provider
  return isSame && provider.auth.isCurrentRequest(owner.identity) && Date.now() < until
}
