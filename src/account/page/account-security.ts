/*
 * Holds the state behind the account's security settings and carries out the password change and
 * the WeChat binding. Public methods pass a named step to run, and #request posts its action to
 * the account route. A typed answer is turned into a change of state by apply, while fail records
 * an error message. A WeChat binding moves from a code to scan, through an authorisation, to
 * confirming the account's phone, and its state token ties these steps together.
 */
import type { VelquarinAuthClient } from 'kvr-plugin-velquarin-provider/client'
import { VELQUARIN_ACCOUNT_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import type { DesktopWechatCallback } from '../sign-in-contract.ts'
import { CODE_SENT, type Progress, WechatFlow } from './wechat/wechat-flow.ts'

const TIMEOUT_MS = 30_000

/**
 * The status tells the shapes apart. Those with a state field are the two unfinished steps of a
 * binding, and SecurityState.wechat is extracted by that field.
 */
type Answer =
  | {
      status: 'ready'
      profile: { phone?: string }
      wechat: { status: string; nickname?: string; message?: string }
      cooldownUntil?: string
    }
  | { status: 'code-sent'; cooldownUntil?: string }
  | { status: 'wechat-qr'; state: string; url: string; expiresAt?: string }
  | { status: 'wechat-phone'; state: string; phone: string; expiresAt?: string }
  | { status: 'wechat-bound'; nickname?: string }
  | { status: 'password-changed' }

export interface SecurityState extends Progress {
  busy?: 'load' | 'sms' | 'password' | 'wechat-start' | 'wechat-confirm' | 'wechat-authorize'
  details?: Extract<Answer, { status: 'ready' }>
  /** The step of the binding that the user is at: a code to scan, or the phone of the account. */
  wechat?: Extract<Answer, { state: string }>
  isPasswordOpen: boolean
  isMismatch: boolean
  /** What the user has typed. */
  code: string
  password: string
  confirmPassword: string
}

/**
 * Spread into a change to wipe typed secrets and old messages together. It contains an empty
 * notice, so a new notice must come after it.
 */
const EMPTY = { code: '', password: '', confirmPassword: '', isMismatch: false, error: '', notice: '' }

interface Account {
  accountId: string
  tenantId: string
}

/**
 * Narrowed to the one method used, so any object with refresh will do.
 */
type Client = Pick<VelquarinAuthClient, 'refresh'>

/** The password of an account and the WeChat that is bound to it, for the user who changes them. */
export class AccountSecurity extends WechatFlow<SecurityState, Answer> {
  readonly #account: Account
  readonly #client: Client

  constructor(account: Account, client: Client) {
    // The private fields don't exist until super returns, so the base constructor must not reach a
    // method that reads them.
    super({ ...EMPTY, phase: 'ready', isPasswordOpen: false })
    this.#account = account
    this.#client = client
  }

  /** Until the answer is called. */
  open(): () => void {
    const stopListening = this.listen()
    void this.load()
    return () => {
      stopListening()
      // Read at closing time, so it is the binding under way then, if there is one, and not the
      // one at opening.
      this.leave(this.state.wechat?.state)
    }
  }

  async load(): Promise<void> {
    await this.run('load', () => this.#request('load'))
  }

  async startWechat(): Promise<void> {
    await this.run('wechat-start', async () => {
      // Checked before the request, so no binding is started in a client that lacks this object on
      // window.
      if (!window.kvrDesktopWechatBinding) throw new Error('请重启更新后的客户端，再使用微信扫码绑定')
      return this.#request('start-wechat-binding')
    })
  }

  cancelWechat(): void {
    // Kept before the change below clears it, because leave still needs its token.
    const { wechat } = this.state
    this.change({ ...EMPTY, wechat: undefined, phase: 'ready' })
    this.leave(wechat?.state)
  }

  togglePassword(): void {
    this.change({ ...EMPTY, isPasswordOpen: !this.state.isPasswordOpen })
  }

  /**
   * One button serves two purposes: at the phone step of a binding the code is for that binding,
   * otherwise it is for the password.
   */
  async sendCode(): Promise<void> {
    const { wechat } = this.state
    await this.run('sms', () =>
      wechat?.status === 'wechat-phone'
        ? this.#request('request-wechat-code', { state: wechat.state })
        : this.#request('request-password-code'),
    )
  }

  async confirmWechat(): Promise<void> {
    const { wechat, code } = this.state
    // The assertion makes this callable only while a binding is under way; without one, reading
    // state throws.
    await this.run('wechat-confirm', () => this.#request('confirm-wechat-binding', { state: wechat!.state, code }))
  }

  /**
   * Only equality is tested here, so two empty entries would be sent; the length limits stand on
   * the dialog's inputs.
   */
  async changePassword(): Promise<void> {
    const { code, password: newPassword, confirmPassword } = this.state
    if (newPassword === confirmPassword) {
      await this.run('password', () => this.#request('change-password', { code, newPassword, confirmPassword }))
    } else this.change({ isMismatch: true })
  }

  edit(typed: Partial<Pick<SecurityState, 'code' | 'password' | 'confirmPassword'>>): void {
    // Editing either password clears the mismatch, while typing a code leaves it standing.
    this.change({ ...typed, ...(!('code' in typed) && { isMismatch: false }) })
  }

  protected async authorize({ state, code }: DesktopWechatCallback): Promise<void> {
    await this.run('wechat-authorize', async () => {
      const answer = await this.#request('authorize-wechat', { state, code })
      // Any other answer, even a well-formed one, becomes an error, so it can't be applied as if
      // the authorisation had gone on.
      if (answer.status === 'wechat-phone' || answer.status === 'wechat-bound') return answer
      throw new Error('微信授权返回异常，请重新扫码')
    })
  }

  protected withdraw(state: string): Promise<unknown> {
    return this.#request('cancel-wechat-binding', { state })
  }

  protected apply(answer: Answer): Partial<SecurityState> | undefined {
    const { details, wechat } = this.state
    switch (answer.status) {
      case 'ready':
        return { details: answer, cooldownUntil: answer.cooldownUntil }
      case 'code-sent':
        return { notice: CODE_SENT, cooldownUntil: answer.cooldownUntil }
      case 'wechat-qr':
        return { ...EMPTY, isPasswordOpen: false, wechat: answer, phase: 'ready' }
      case 'wechat-phone':
        // The code is emptied because one typed for another purpose doesn't fit this step.
        return { wechat: answer, code: '', phase: 'ready' }
      case 'wechat-bound': {
        if (wechat) this.disarm(wechat.state)
        // Swaps just the WeChat part and keeps the profile, which saves another load. Details that
        // never loaded stay undefined.
        const bound = details && { ...details, wechat: { status: 'bound', nickname: answer.nickname } }
        return { ...EMPTY, wechat: undefined, phase: 'ready', details: bound, notice: '微信绑定成功。' }
      }
      case 'password-changed':
        // Not awaited, and its failure is swallowed: the password is already changed, and the
        // notice must say so regardless.
        this.#client.refresh().catch(() => undefined)
        return { ...EMPTY, isPasswordOpen: false, notice: '密码修改成功，请重新登录。' }
    }
  }

  protected fail(message: string): void {
    // Needs busy to still name the failed step. Only a failed authorisation changes the phase;
    // after other errors the user goes on where they were.
    const { busy, phase } = this.state
    this.change({ error: message, phase: busy === 'wechat-authorize' ? 'failed' : phase })
  }

  /**
   * The account's ids are spread last in the body, so no field can replace them. The timeout of 30
   * seconds covers reading the body too, and a body that isn't JSON ends in the same message as a
   * lost connection.
   */
  async #request(action: string, fields: Record<string, string> = {}): Promise<Answer> {
    let isDone: boolean
    let answer: Answer | { status: 'error'; message?: string }
    try {
      const response = await fetch(VELQUARIN_ACCOUNT_ROUTE, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ action, ...fields, ...this.#account }),
        signal: AbortSignal.timeout(TIMEOUT_MS),
      })
      isDone = response.ok
      answer = await response.json()
    } catch (cause) {
      // The browser has no words for the user.
      throw new Error(action === 'load' ? '账号信息加载失败，请重试' : '网络连接失败，请重试', { cause })
    }
    // Tested before the HTTP status, so that the server's own message is shown even when the
    // response isn't ok.
    if (answer.status === 'error') throw new Error(answer.message || '账号操作失败，请重试')
    if (!isDone) throw new Error('账号操作失败，请重试')
    return answer
  }
}
