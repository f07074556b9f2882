import type { Navigation } from 'desktop-webview'
import type { DesktopWechatCallback } from './sign-in-contract.ts'

const LIFETIME_MS = 5 * 60 * 1000
const CALLBACK_PATH = '/app/app'
const MAX_CODE_LENGTH = 512

export interface WechatOrigins {
  /** The maker's web application, which WeChat would send the code to. */
  application: string
  /** The WeChat open platform, which alone may send one. */
  platform: string
}

/**
 * Keeps the code of a WeChat sign-in, which a frame of the page is about to carry to the maker's web application, for
 * the page that has asked for it.
 */
export class WechatBindingCapture {
  readonly #readOrigins: () => WechatOrigins
  readonly #deliver: (callback: DesktopWechatCallback) => void
  readonly #now: () => number
  #pending: { state: string; origins: WechatOrigins; expiresAt: number; consumed: boolean } | undefined

  constructor(readOrigins: () => WechatOrigins, deliver: (callback: DesktopWechatCallback) => void, now = Date.now) {
    this.#readOrigins = readOrigins
    this.#deliver = deliver
    this.#now = now
  }

  /** Takes the place of an earlier one. */
  begin(state: unknown): void {
    if (typeof state !== 'string' || !/^[\w-]{43}$/.test(state)) throw new Error('WECHAT_INVALID_STATE')
    this.#pending = { state, origins: this.#readOrigins(), expiresAt: this.#now() + LIFETIME_MS, consumed: false }
  }

  /** Only the binding of this state, or whichever there is. */
  cancel(state?: unknown): void {
    if (state === undefined || state === this.#pending?.state) this.#pending = undefined
  }

  /** Stops every callback while a binding is pending, and delivers the one that it waits for. */
  navigate(event: Navigation): void {
    const pending = this.#pending
    const url = URL.parse(event.url)
    if (!pending || event.mainFrame || url?.origin !== pending.origins.application || url.pathname !== CALLBACK_PATH)
      return
    event.cancel()
    const code = this.#codeOf(url, pending.state)
    const sender = URL.parse((event.initiator ?? event.frame).url)?.origin
    if (pending.consumed || pending.expiresAt <= this.#now() || !code || sender !== pending.origins.platform) return
    pending.consumed = true
    this.#deliver({ state: pending.state, code })
  }

  #codeOf({ username, password, searchParams }: URL, state: string): string | undefined {
    const states = searchParams.getAll('state')
    const codes = searchParams.getAll('code')
    if (username || password || states.length !== 1 || states[0] !== state || codes.length !== 1) return undefined
    return codes[0]!.length <= MAX_CODE_LENGTH ? codes[0] : undefined
  }
}
