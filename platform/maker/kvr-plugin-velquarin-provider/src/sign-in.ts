import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { type AccountService, type ServiceQuestion, ServiceSignIn } from './account-service.ts'
import type { AuthSnapshot, RequestIdentity } from './identity.ts'
import type { KeptSignIn } from './kept-sign-in.ts'
import { MakerServiceError } from './maker-service.ts'
import type { PageSignIn } from './serve-sign-in.ts'
import { act, type SignInRequest } from './sign-in-actions.ts'

declare module '@kestrove-ai/ravlin' {
  interface Events {
    'velquarin/auth-changed': () => void
    'velquarin/request-invalidated': () => void
  }
}

/** What is shown beside what the service knows, or in its place. */
type Notes = Partial<AuthSnapshot>

const ENDED = '登录已失效，请重新登录。'
const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000
/** Within this time it shows that the service has let somebody go. */
const CHECK_MS = 60 * 60 * 1000

/** Who is signed in to the maker's services. Survives a restart, and lasts as long as the service prolongs it. */
export class SignIn implements PageSignIn {
  readonly #ctx: Context
  readonly #service: AccountService
  readonly #kept: KeptSignIn
  #token: string | undefined
  /** Missing while the service has said nothing about the token. */
  #known: ServiceSignIn | undefined
  /** What it said before this start. It counts until the service can be reached, which takes long on a journey. */
  #remembered: ServiceSignIn | undefined
  #notes: Notes = {}
  #shown: AuthSnapshot = { status: 'loading' }
  #identity: RequestIdentity | undefined
  #keeping: Promise<void> = Promise.resolve()
  #reading: Promise<void> | undefined
  #failures = 0
  #timer: ReturnType<typeof setTimeout> | undefined
  #isOver = false

  constructor(ctx: Context, service: AccountService, kept: KeptSignIn) {
    this.#ctx = ctx
    this.#service = service
    this.#kept = kept
    service.ended = (token) => this.#end(token)
    const stop = () => {
      this.#isOver = true
      clearTimeout(this.#timer)
    }
    ctx.effect(() => stop, 'velquarin: next look at the sign-in')
  }

  snapshot(): AuthSnapshot {
    return this.#shown
  }

  subscribe(listener: () => void): () => void {
    return this.#ctx.on('velquarin/auth-changed', listener)
  }

  requestIdentity(): RequestIdentity | undefined {
    return this.#identity
  }

  isCurrentRequest(identity: RequestIdentity): boolean {
    return identity === this.#identity
  }

  subscribeRequestInvalidation(listener: () => void): () => void {
    return this.#ctx.on('velquarin/request-invalidated', listener)
  }

  reportingIdentity() {
    const principal = this.reportingPrincipal()
    return principal && { ...principal, token: this.#identity!.token, expiresAt: this.#known!.expiresAt }
  }

  reportingPrincipal() {
    const identity = this.#identity
    const known = this.#known
    return identity && { accountId: known!.user.id, tenantId: identity.tenantId }
  }

  automationIdentity() {
    return Date.parse(this.#known?.expiresAt ?? '') > Date.now() ? this.reportingPrincipal() : undefined
  }

  automationIdentityLoading(): boolean {
    // Nobody watches over that work, so it waits for the service.
    const isRemembered = this.#known !== undefined && this.#known === this.#remembered
    return isRemembered || this.#shown.status === 'loading' || Boolean(this.#shown.reconnecting)
  }

  async invalidateFromGateway(identity: RequestIdentity, notice?: string): Promise<void> {
    if (this.isCurrentRequest(identity)) this.#end(identity.token, notice ? { notice } : undefined)
    await this.#keeping
  }

  /** Takes up the last sign-in, unless somebody was quicker. */
  async restore(): Promise<void> {
    const kept = await this.#kept.read().catch((error) => {
      this.#ctx.logger.error('the last sign-in could not be read:', error)
      return undefined
    })
    if (this.#shown.status !== 'loading' || this.#token) return
    if (!kept) return this.#become(undefined, undefined)
    this.#token = kept.token
    this.#remembered = kept.known
    if (kept.known?.tenant) this.#become(kept.token, kept.known)
    await this.refresh()
  }

  /** Asks the service how things stand. */
  async refresh(): Promise<AuthSnapshot> {
    this.#reading ??= this.#read().finally(() => {
      this.#reading = undefined
    })
    await this.#reading
    return this.#settled()
  }

  act(request: SignInRequest): Promise<AuthSnapshot | undefined> {
    return act(this, request)
  }

  /** Becomes what the service answers. */
  enter(question: ServiceQuestion, notes?: Notes, uncertain?: Notes): Promise<AuthSnapshot> {
    return this.ask(ServiceSignIn, question, (answer) => this.accept(answer, notes), uncertain)
  }

  /**
   * Asks as whoever is signed in now; nobody else gets the answer. When the service says no or nothing, the
   * snapshot has a warning, and what is `uncertain` when nobody knows whether it was done.
   */
  async ask<S extends z.ZodType>(
    expected: S,
    question: ServiceQuestion,
    use: (answer: z.output<S>) => unknown,
    uncertain: Notes = {},
  ): Promise<AuthSnapshot> {
    const token = this.#token
    try {
      const answer = await this.#service.ask(expected, { credentials: this.#credentials(), ...question })
      if (this.#token === token) use(answer)
    } catch (error) {
      if (!(error instanceof MakerServiceError)) throw error
      const isUncertain = error.status === undefined
      const before = { notice: undefined, createdTenantId: undefined }
      if (this.#token === token) this.note({ ...before, warning: error.message, ...(isUncertain && uncertain) })
    }
    return this.#settled()
  }

  /** Signs in whom the service has let in, in whatever way. */
  accept({ token = this.#token, createdTenantId, ...known }: ServiceSignIn, notes?: Notes): Promise<AuthSnapshot> {
    this.#failures = 0
    this.#become(token, known, { createdTenantId, ...notes })
    return this.#settled()
  }

  /** Shows something more. */
  note(notes: Notes): Promise<AuthSnapshot> {
    this.#become(this.#token, this.#known, { ...this.#notes, ...notes })
    return this.#settled()
  }

  signOut(): Promise<AuthSnapshot> {
    const credentials = this.#credentials()
    this.#become(undefined, undefined)
    // Where the service can't be reached, its session ends by itself.
    const question = { action: 'logout', route: 'POST auth/logout', credentials, isRepeated: true }
    if (credentials) this.#service.ask(z.unknown(), question).catch(() => undefined)
    return this.#settled()
  }

  async #read(): Promise<void> {
    const token = this.#token
    const known = this.#known
    if (!token) return
    const question = { action: 'restore-session', route: 'GET user/profile', isRepeated: this.#failures > 0 }
    try {
      const answer = await this.#service.ask(ServiceSignIn, { ...question, credentials: this.#credentials() })
      if (this.#token === token) this.accept(answer, this.#known ? this.#notes : {})
    } catch (error) {
      if (!(error instanceof MakerServiceError)) throw error
      if (this.#token !== token) return
      this.#failures += 1
      // Only the service ends a sign-in: the clock may be wrong, and without the service nobody could enter again.
      if (known) this.#schedule()
      else this.#become(token, undefined, { status: 'error', reconnecting: true })
    }
  }

  #end(token: string, notes: Notes = { warning: ENDED }): void {
    if (this.#token === token) this.#become(undefined, undefined, notes)
  }

  #become(token: string | undefined, known: ServiceSignIn | undefined, notes: Notes = {}): void {
    const identity = this.#identity
    const shown = this.#shown
    const tenantId = known?.tenant?.id
    if (identity?.token !== token || identity?.tenantId !== tenantId) {
      this.#identity = token && tenantId ? Object.freeze({ token, tenantId }) : undefined
    }
    const isKept = token === this.#token && (known === this.#known || known === this.#remembered)
    const wasLoading = this.automationIdentityLoading()
    this.#token = token
    this.#known = known
    this.#notes = notes
    this.#schedule()
    const next = describe(known, notes)
    // Members that are nothing do not count.
    if (JSON.stringify(next) !== JSON.stringify(shown)) this.#shown = next
    if (!isKept) this.#keep()
    if (identity && identity !== this.#identity) this.#ctx.emit('velquarin/request-invalidated')
    if (shown !== this.#shown || wasLoading !== this.automationIdentityLoading())
      this.#ctx.emit('velquarin/auth-changed')
  }

  #keep(): void {
    const token = this.#token
    const known = this.#known
    const identity = this.#identity
    const ctx = this.#ctx
    this.#keeping = this.#keeping
      .then(() => this.#kept.write(token, known, identity?.token))
      .catch((error) => ctx.logger.error('the sign-in could not be kept for the next start:', error))
  }

  /** The snapshot, once others find what belongs to it. */
  async #settled(): Promise<AuthSnapshot> {
    await this.#keeping
    return this.#shown
  }

  #schedule(): void {
    clearTimeout(this.#timer)
    if (!this.#token || this.#isOver) return
    const leftMs = Date.parse(this.#known?.expiresAt ?? '') - Date.now()
    const waitMs = this.#failures
      ? Math.min(FIRST_RETRY_MS * 2 ** (this.#failures - 1), LONGEST_RETRY_MS)
      : // Where the clock is wrong, a sign-in may look as if it had ended long ago.
        Math.max(Math.min(CHECK_MS, leftMs / 2), LONGEST_RETRY_MS)
    this.#timer = setTimeout(() => void this.refresh(), waitMs).unref()
  }

  #credentials(): { token: string; tenantId?: string } | undefined {
    const token = this.#token
    const identity = this.#identity
    return token ? { token, tenantId: identity?.tenantId } : undefined
  }
}

function describe(known: ServiceSignIn | undefined, notes: Notes): AuthSnapshot {
  if (!known) return { status: 'signed-out', ...notes }
  const { user, tenants, tenant, onboarding, expiresAt } = known
  if (onboarding) return { status: 'onboarding', ...onboarding, ...notes }
  const entered = tenant && { user, tenant, expiresAt }
  if (entered && notes.selection !== 'switch') return { status: 'authenticated', ...entered, ...notes }
  return { status: 'tenant-selection', tenants, ...entered, ...notes }
}
