import { createSnapshotStore, type SnapshotStore } from '@kestrove-ai/kvr-client-store'
import { messageOf } from '../../../common/message-of.ts'
import type { DesktopWechatCallback } from '../../sign-in-contract.ts'

/** How a conversation with the service stands. */
export interface Progress {
  /** What is asked for now. */
  busy?: string
  error: string
  notice: string
  /** When the next code may be sent to the phone. */
  cooldownUntil?: string
  /** Of the code that is shown to scan. */
  phase: 'preparing' | 'ready' | 'authorizing' | 'failed'
}

export const CODE_SENT = '验证码已发送，请查看手机短信。'

/**
 * What signing in with WeChat and binding it to an account have in common: one request at a time, and a code that
 * somebody scans with a phone. What comes back after the user has left changes nothing any more.
 */
export abstract class WechatFlow<State extends Progress, Answer extends { status: string }> {
  readonly store: SnapshotStore<State>
  #generation = 0
  /** By which the one scan is known that is waited for. */
  #awaited: string | undefined
  #callback: DesktopWechatCallback | undefined

  constructor(initial: State) {
    this.store = createSnapshotStore(initial)
  }

  /** What changes with an answer. */
  protected abstract apply(answer: Answer): Partial<State> | undefined | Promise<Partial<State> | undefined>
  protected abstract authorize(callback: DesktopWechatCallback): Promise<void>
  protected abstract fail(message: string): void
  /** Tells the service that a scan leads nowhere any more. */
  protected abstract withdraw(state: string): Promise<unknown>

  protected get state(): State {
    return this.store.getSnapshot()
  }

  protected change(part: Partial<State> | Partial<Progress> | undefined): void {
    this.store.set({ ...this.state, ...part })
  }

  /** Hears of scans until the answer is called. */
  protected listen(): () => void {
    const stop = window.kvrDesktopWechatBinding?.onCallback((callback) => {
      if (callback.state !== this.#awaited) return
      this.#awaited = undefined
      this.#callback = callback
      this.change({ phase: 'authorizing' })
      this.#goOn()
    })
    return stop ?? (() => undefined)
  }

  protected async run(name: string, ask: () => Promise<Answer>): Promise<void> {
    if (this.state.busy) return
    const generation = this.#generation
    const isLeft = () => generation !== this.#generation
    this.change({ busy: name, error: '', notice: '' })
    try {
      const answer = await ask()
      if ('url' in answer) await this.#awaitScan(answer as unknown as { state: string; url: string }, isLeft)
      const changes = isLeft() ? undefined : await this.apply(answer)
      if (!isLeft()) this.change(changes)
    } catch (cause) {
      if (!isLeft()) this.fail(messageOf(cause))
    }
    if (isLeft()) return
    this.change({ busy: undefined })
    this.#goOn()
  }

  /** The user does something else. */
  protected leave(state: string | undefined): void {
    this.#generation += 1
    this.#awaited = undefined
    this.#callback = undefined
    this.change({ busy: undefined, error: '', notice: '' })
    if (state) this.drop(state)
  }

  /** Neither the desktop nor the service waits for this scan any more. */
  protected drop(state: string): void {
    this.disarm(state)
    this.withdraw(state).catch(() => undefined)
  }

  protected disarm(state: string): void {
    window.kvrDesktopWechatBinding?.cancel(state).catch(() => undefined)
  }

  async #awaitScan({ state, url }: { state: string; url: string }, isLeft: () => boolean): Promise<void> {
    if (isLeft()) return this.drop(state)
    this.#callback = undefined
    this.#awaited = state
    try {
      if (!isForeignPage(url)) throw new Error(`no page to scan from: ${url}`)
      await window.kvrDesktopWechatBinding!.begin(state)
    } catch (cause) {
      this.#awaited = undefined
      this.drop(state)
      throw new Error('无法打开微信扫码，请重启客户端后重试', { cause })
    }
    if (isLeft()) this.drop(state)
  }

  /** A scan that came while something else was asked for has waited. */
  #goOn(): void {
    const callback = this.#callback
    if (!callback || this.state.busy) return
    this.#callback = undefined
    void this.authorize(callback)
  }
}

/** Only what has another origin can be shown in a frame without a way to the desktop. */
function isForeignPage(address: string): boolean {
  const url = URL.parse(address)
  return url !== null && /^https?:$/.test(url.protocol) && url.origin !== location.origin
}
