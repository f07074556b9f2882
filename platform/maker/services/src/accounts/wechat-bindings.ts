/*
 * Keeps a table from WeChat name to account id and looks it up in both directions.
 */
import type { Store } from '../store.ts'
import type { WechatUser } from './wechat-platform.ts'

const TABLE = 'wechat'

/** Which WeChat signs in to which account: one for one. */
export class WechatBindings {
  readonly #store: Store
  /** Account ids by WeChat name. */
  readonly #accounts: Record<string, string>

  constructor(store: Store) {
    this.#store = store
    this.#accounts = store.table(TABLE, () => ({}))
  }

  accountOf({ nickname }: WechatUser): string | undefined {
    // Names are free text: without `hasOwn`, one such as "constructor" would find what objects
    // inherit.
    return Object.hasOwn(this.#accounts, nickname) ? this.#accounts[nickname] : undefined
  }

  userOf(accountId: string): WechatUser | undefined {
    const nickname = Object.keys(this.#accounts).find((name) => this.#accounts[name] === accountId)
    return nickname === undefined ? undefined : { nickname }
  }

  /**
   * Overwrites without asking, so callers look for an existing binding first.
   */
  bind({ nickname }: WechatUser, accountId: string): void {
    this.#accounts[nickname] = accountId
    this.#store.save(TABLE)
  }
}
