/*
 * Runs the sign-in with WeChat against the login route. open listens for scans and starts; a
 * matching scan leads to authorize, whose answer either asks for a phone or lets the user in.
 * sendCode and bindPhone serve the phone step, and a 'continue' answer makes the auth client
 * refresh until it reports a signed-in status. The requests for these steps go through run, which
 * allows one at a time and passes errors to fail.
 */
import type { VelquarinAuthClient } from 'kvr-plugin-velquarin-provider/client'
import { fetchLoginTransport, VELQUARIN_WECHAT_LOGIN_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import type { DesktopWechatCallback } from '../../sign-in-contract.ts'
import { CODE_SENT, type Progress, WechatFlow } from './wechat-flow.ts'

const TIMEOUT_MS = 45_000
const UNAVAILABLE = '无法连接微信登录服务，请重试'
/**
 * After a refresh, any other status counts as a failure to enter.
 */
const SIGNED_IN = ['authenticated', 'tenant-selection', 'onboarding']

type Answer =
  | { status: 'qr'; state: string; url: string; expiresAt?: string }
  | { status: 'phone'; state: string; expiresAt?: string; cooldownUntil?: string }
  | { status: 'code-sent'; cooldownUntil?: string }
  | { status: 'continue' }
  | { status: 'error'; message?: string; restartRequired?: boolean }

export interface WechatLoginState extends Progress {
  /** The step that the user is at: a code to scan, or the phone of a WeChat that nobody knows yet. */
  flow?: Extract<Answer, { state: string }>
  phone: string
  code: string
  /** The service has let the user in, and the page is to follow. */
  isContinuing: boolean
}

const INITIAL: WechatLoginState = {
  phase: 'preparing',
  error: '',
  notice: '',
  phone: '',
  code: '',
  isContinuing: false,
}

/** Signs in with a code that is scanned with WeChat. */
export class WechatLogin extends WechatFlow<WechatLoginState, Answer> {
  readonly #client: VelquarinAuthClient

  constructor(client: VelquarinAuthClient) {
    super(INITIAL)
    this.#client = client
  }

  /** Shows a code to scan, until the answer is called. */
  open(): () => void {
    // Listening begins before the start, so that no scan can come too early to be heard.
    const stopListening = this.listen()
    void this.start()
    return () => {
      stopListening()
      // Read before flow is cleared below, since the state is needed to cancel the scan on both
      // sides.
      this.leave(this.state.flow?.state)
      this.change({ flow: undefined })
    }
  }

  async start(): Promise<void> {
    const { busy, flow } = this.state
    // run would refuse as well, but by then the flow of the running request would have been
    // cleared and dropped.
    if (busy) return
    this.change({ flow: undefined, isContinuing: false, phase: 'preparing' })
    if (flow) this.drop(flow.state)
    await this.run('start', async () => {
      // Thrown inside run so that it reaches the user as an error of the login.
      if (!window.kvrDesktopWechatBinding) throw new Error('请重启更新后的客户端，再使用微信扫码登录')
      return request({ action: 'start', agreementAccepted: true })
    })
  }

  /** Goes on where the service has let the user in already. */
  async enter(): Promise<void> {
    // Asks the service nothing: the made-up answer just repeats the refresh.
    await this.run('enter', async () => ({ status: 'continue' }))
  }

  async sendCode(): Promise<void> {
    const { flow, phone } = this.state
    // The flow must exist, so this is for the phone step only, as is bindPhone.
    await this.run('send-code', () => request({ action: 'send-code', state: flow!.state, phone }))
  }

  async bindPhone(): Promise<void> {
    const { flow, phone, code } = this.state
    await this.run('bind-phone', () => request({ action: 'bind-phone', state: flow!.state, phone, code }))
  }

  edit(typed: Partial<Pick<WechatLoginState, 'phone' | 'code'>>): void {
    this.change(typed)
  }

  warnOfSlowFrame(isSlow: boolean): void {
    this.change({ error: isSlow ? '二维码加载较慢，请检查网络或刷新二维码。' : '' })
  }

  protected async authorize({ state, code }: DesktopWechatCallback): Promise<void> {
    await this.run('authorize', () => request({ action: 'authorize', state, code }))
  }

  protected withdraw(state: string): Promise<unknown> {
    return request({ action: 'cancel', state })
  }

  protected apply(answer: Answer): Partial<WechatLoginState> | Promise<undefined> {
    switch (answer.status) {
      case 'error':
        // Set before throwing, because fail keeps the phase at the phone step. Otherwise the form
        // would stay although a new scan is needed.
        if (answer.restartRequired) this.change({ phase: 'failed' })
        throw new Error(answer.message)
      case 'qr':
        return { flow: answer, phase: 'ready', code: '' }
      case 'phone':
        return { flow: answer, phase: 'ready', code: '', cooldownUntil: answer.cooldownUntil }
      case 'code-sent':
        return { notice: CODE_SENT, cooldownUntil: answer.cooldownUntil }
      case 'continue':
        return this.#followSignIn()
    }
  }

  /** What the user has typed for the phone stays with them. */
  protected fail(message: string): void {
    const { flow, phase } = this.state
    // A wrong code at the phone step leaves phase 'ready' and the form in place; while scanning,
    // the same error ends the attempt.
    this.change({ error: message || '微信登录失败，请重试', phase: flow?.status === 'phone' ? phase : 'failed' })
  }

  async #followSignIn(): Promise<undefined> {
    const { flow } = this.state
    // The desktop alone is told. The service has accepted the scan, so it gets no cancel.
    if (flow) this.disarm(flow.state)
    // With flow gone, a failing refresh sets phase to 'failed' while isContinuing stays true,
    // which lets the page offer another try at entering.
    this.change({ flow: undefined, phone: '', code: '', isContinuing: true, phase: 'authorizing' })
    // A rejected refresh is treated like a missing snapshot and gets the general message.
    const next = await this.#client.refresh().catch(() => undefined)
    if (!next || !SIGNED_IN.includes(next.status)) {
      throw new Error(next?.warning ?? '登录状态更新失败，请重试进入客户端')
    }
  }
}

/**
 * Whatever goes wrong in transport, the timeout included, becomes the same message, with the cause
 * kept. A refusal by the service comes back as an 'error' answer and is handled in apply.
 */
async function request(body: { action: string; [field: string]: string | boolean }): Promise<Answer> {
  const init = {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }
  try {
    return (await fetchLoginTransport(VELQUARIN_WECHAT_LOGIN_ROUTE, body.action, init, UNAVAILABLE)) as Answer
  } catch (cause) {
    // The browser has no words for the user.
    throw new Error(UNAVAILABLE, { cause })
  }
}
