import { randomBytes } from 'node:crypto'
import { type Call, Refusal } from '../server.ts'
import type { Store } from '../store.ts'
import { type Membership, Organisations } from './organisations.ts'
import { hashPassword, isPassword } from './passwords.ts'
import { PhoneCodes } from './phone-codes.ts'
import { type Session, Sessions } from './sessions.ts'

const TABLE = 'accounts'

export interface Account {
  id: string
  phone: string
  /** Chosen once, to sign in with; nothing until then. */
  username?: string
  name?: string
  email?: string
  /** Salt and hash. */
  password?: string
}

/** Who asks. */
export interface Caller {
  account: Account
  tenant: Membership
}

/** An account that is there from the first start, so that things can be tried. */
export interface DemoAccount {
  username: string
  password: string
  phone: string
  name: string
  organisations: string[]
}

export const DEMO_ACCOUNT: DemoAccount = {
  username: 'velquarin',
  password: 'velquarin-demo',
  phone: '13800000000',
  name: '林晓',
  organisations: ['晨光外贸', '远帆贸易'],
}

/** What every answer about a sign-in says. */
export interface SignIn {
  /** Only when it is a new one. */
  token?: string
  expiresAt: string
  user: { id: string; phone: string; name?: string }
  tenants: Membership[]
  /** The one that was entered; chosen by itself when there is only one. */
  tenant?: Membership
  /** What is still missing before an organisation can be entered. */
  onboarding?: { step: 'account-setup' | 'organization' | 'submitted'; application?: 'join' | 'company' }
}

/** Accounts, and who is signed in. */
export class Accounts {
  readonly codes: PhoneCodes
  readonly sessions: Sessions
  readonly organisations: Organisations
  readonly #store: Store
  readonly #accounts: Record<string, Account>

  constructor(store: Store, tell: (line: string) => void) {
    this.codes = new PhoneCodes(tell)
    this.sessions = new Sessions(store)
    this.organisations = new Organisations(store)
    this.#store = store
    this.#accounts = store.table(TABLE, () => ({}))
  }

  /** Who calls, and for which organisation; a refusal for everybody else. */
  authorize(call: Call): Caller {
    const { account, session } = this.signedIn(call)
    const tenant = this.#tenantOf(session)
    const wanted = call.request.headers['client-id'] ?? session.tenantId
    if (!tenant || wanted !== tenant.id) throw new Refusal(401, '请先登录并选择企业。')
    return { account, tenant }
  }

  /** Who calls, whether or not an organisation was entered. */
  signedIn(call: Call): { account: Account; session: Session; token: string } {
    const token = /^Bearer (\S+)$/i.exec(call.request.headers.authorization ?? '')?.[1] ?? ''
    const session = this.sessions.find(token)
    const account = session && this.#accounts[session.accountId]
    if (!account) throw new Refusal(401, '登录已失效，请重新登录。')
    return { account, session, token }
  }

  get(id: string): Account | undefined {
    return this.#accounts[id]
  }

  byPhone(phone: string): Account | undefined {
    return Object.values(this.#accounts).find((account) => account.phone === phone)
  }

  byUsername(username: string): Account | undefined {
    return Object.values(this.#accounts).find((account) => account.username === username)
  }

  /** The account of a phone, made when there is none. */
  ofPhone(phone: string): Account {
    return this.byPhone(phone) ?? this.change({ id: randomBytes(8).toString('hex'), phone }, {})
  }

  /** Keeps an account with new values. */
  change(account: Account, values: Partial<Omit<Account, 'id' | 'password'>>): Account {
    this.#accounts[account.id] = Object.assign(account, values)
    this.#store.save(TABLE)
    return account
  }

  async setPassword(account: Account, password: string): Promise<void> {
    if (password.length < 6 || password.length > 20) throw new Refusal(400, '密码须为 6–20 位。')
    account.password = await hashPassword(password)
    this.#store.save(TABLE)
  }

  /** The account of a username or phone, when the password is its own. */
  async byPassword(name: string, password: string): Promise<Account> {
    const known = Object.values(this.#accounts).find(({ username, phone }) => name === username || name === phone)
    if (!(await isPassword(password, known?.password)) || !known) throw new Refusal(400, '账号或密码错误。')
    return known
  }

  async completeRegistration(
    account: Account,
    wanted: { username: string; password: string; name: string; email: string },
  ) {
    const { username, password, name, email } = wanted
    if (!/^[A-Za-z0-9]{6,20}$/.test(username)) throw new Refusal(400, '登录账号须为 6–20 位英文或数字。')
    const isTaken = Object.values(this.#accounts).some((other) => other.username === username && other !== account)
    if (isTaken) throw new Refusal(409, '该登录账号已被使用。')
    if (!name.trim()) throw new Refusal(400, '请输入昵称。')
    await this.setPassword(account, password)
    this.change(account, { username, name: name.trim(), email: email.trim() || undefined })
  }

  /** Signs somebody in whose identity is proven. */
  signIn(account: Account, tenantId?: string): SignIn {
    const { token, session } = this.sessions.open(account.id, tenantId)
    return { token, ...this.describe(session) }
  }

  describe(session: Session): SignIn {
    const { id, phone, name, username } = this.#accounts[session.accountId]!
    const tenants = this.organisations.of(id)
    if (tenants.length === 1) session.tenantId ??= tenants[0]!.id
    const application = this.organisations.applicationOf(id)?.kind
    const common = { expiresAt: new Date(session.expiresAt).toISOString(), user: { id, phone, name }, tenants }
    if (!username) return { ...common, onboarding: { step: 'account-setup' } }
    if (!tenants.length)
      return { ...common, onboarding: { step: application ? 'submitted' : 'organization', application } }
    return { ...common, tenant: this.#tenantOf(session) }
  }

  /** Unless it is there already. Its password is always this one: that is what its user is told at every start. */
  async addDemo({ username, password, phone, name, organisations }: DemoAccount): Promise<void> {
    const known = this.byPhone(phone)
    if (known) return this.setPassword(known, password)
    const account = this.ofPhone(phone)
    await this.completeRegistration(account, { username, password, name, email: '' })
    for (const title of organisations) this.organisations.found(title, '', account.id)
  }

  #tenantOf({ accountId, tenantId }: Session): Membership | undefined {
    return this.organisations.of(accountId).find(({ id }) => id === tenantId)
  }
}
