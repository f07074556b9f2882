import { randomUUID } from 'node:crypto'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import { WriteQueue } from 'durable-files'
import type { AutomationIdentity } from 'kvr-plugin-velquarin-provider'
import type { ApprovalStorage, AutomationApproval } from './approval.ts'
import { AutomationIdentitySchema } from './approval.ts'

/** Whether tasks can run now, and for whom. */
export interface AutomationGateSnapshot {
  status: 'loading' | 'error' | 'login-required' | 'ready'
  /** Names one approval of one identity; also there when tasks can't run. */
  revision: string
  identity?: AutomationIdentity
  lastConfirmed?: AutomationIdentity
  error?: string
}

/** Lets one piece of work go on for as long as the approval stands under which it began. */
export interface AutomationGateLease {
  readonly stamp: string
  readonly signal: AbortSignal
  /** Fails once the approval is gone. */
  check(): void
  /** The host gives every lease back. */
  dispose(): void
}

const UNREADABLE = '无法读取任务执行上下文记录。'
const UNSAVED = '无法保存任务执行上下文记录，自动化任务已暂停。'
const NO_IDENTITY = '请先登录具有有效账号和企业身份的Velquarin账号。'
const OUTDATED = '账号状态已变化，正在准备当前执行上下文。'
const CHANGED = '任务执行账号已变化，本次执行已停止。' satisfies Sentence
const ENDED = '任务执行账号状态已变化，本次执行已停止。' satisfies Sentence
const NOT_READY = '定时任务已暂停，当前账号执行上下文尚未就绪。'

/**
 * Work that nobody watches runs only for whoever is signed in. Each sign-in has an approval of its own, which is on the
 * disk before anything runs under it and ends with the sign-in; work that has begun under an older one ends too.
 */
export class AutomationGate {
  /** Settles when the record has been read and what followed from that is done. */
  readonly ready: Promise<void>
  readonly #identitySource: () => unknown
  readonly #storage: ApprovalStorage
  readonly #isLoadingNow: () => boolean
  readonly #unavailableReason: () => string | undefined
  readonly #listeners = new Set<() => void>()
  readonly #reading: Promise<void>

  #loaded = false
  #closed = false
  /** It lasts until the next start. */
  #failure: string | undefined
  #identity: AutomationIdentity | undefined
  #identityLoading = true
  #identityObserved = false
  #lastConfirmed: AutomationIdentity | undefined

  #revision: string = randomUUID()
  #approved = false
  /** Ends everything that runs under the revision. */
  #controller = new AbortController()
  /** What the last start has left; it counts once, and only if nothing has changed before. */
  #saved: { revision?: string } | undefined
  #canRestore = true
  /** The record may hold a revision. */
  #hasGrant = false

  readonly #writes = new WriteQueue()
  #activation: Promise<unknown> = Promise.resolve()
  #activating: string | undefined

  constructor(
    identitySource: () => unknown,
    storage: ApprovalStorage,
    isLoadingNow: () => boolean = () => false,
    unavailableReason: () => string | undefined = () => undefined,
  ) {
    this.#identitySource = identitySource
    this.#storage = storage
    this.#isLoadingNow = isLoadingNow
    this.#unavailableReason = unavailableReason
    this.#reading = this.#load()
    this.ready = this.#reading.then(() => settled(() => this.#activation))
  }

  /** How things stand at this moment. */
  snapshot(): AutomationGateSnapshot {
    this.refresh()
    const revision = this.#revision
    const identity = this.#identity
    const lastConfirmed = this.#lastConfirmed
    const error = this.#failure ?? this.#unavailableReason()
    return {
      status: this.#statusWith(error),
      revision,
      ...(identity && { identity }),
      ...(lastConfirmed && { lastConfirmed }),
      ...(error && { error }),
    }
  }

  isOpen(): boolean {
    return this.snapshot().status === 'ready'
  }

  /** Fails while no work may run, and for work that was admitted under another approval than the present one. */
  capture(stamp?: string): AutomationGateLease {
    const { status, revision } = this.snapshot()
    if (status !== 'ready' || (stamp !== undefined && stamp !== revision)) throw new Error(NOT_READY)
    const { signal } = this.#controller
    return {
      stamp: revision,
      signal,
      check: () => {
        const now = this.snapshot()
        if (signal.aborted || now.status !== 'ready' || now.revision !== revision) throw new Error(CHANGED)
      },
      dispose: () => undefined,
    }
  }

  /** Hears of every change, while that is made. */
  subscribe(listener: () => void): () => void {
    const hear = () => listener()
    this.#listeners.add(hear)
    return () => void this.#listeners.delete(hear)
  }

  /** Looks who is signed in now. */
  refresh(): void {
    if (this.#closed) return
    const wasLoading = this.#identityLoading
    this.#identityLoading = this.#isLoadingNow()
    if (this.#identityLoading) {
      if (wasLoading) return
      this.#invalidate()
      this.#tell()
      return
    }
    const identity = AutomationIdentitySchema.safeParse(this.#identitySource()).data
    const hasChanged = this.#identityObserved && accountKey(identity) !== accountKey(this.#identity)
    this.#identityObserved = true
    this.#identity = identity
    if (hasChanged) this.#invalidate()
    if (this.#saved) this.#restore(this.#saved)
    this.#activateAlone()
    if (hasChanged || wasLoading) this.#tell()
  }

  /** Approves whoever is signed in now, under a revision that the caller has seen. */
  async activate(revision: string): Promise<AutomationGateSnapshot> {
    await this.#reading
    const now = this.snapshot()
    const identity = this.#identityLoading || this.#closed ? undefined : this.#identity
    if (now.status === 'error' || !identity) throw new Error(NO_IDENTITY)
    if (revision !== now.revision) throw new Error(OUTDATED)
    if (now.status === 'ready') return now

    const check = () => {
      this.refresh()
      const isSame = revision === this.#revision && accountKey(identity) === accountKey(this.#identity)
      if (!isSame || this.#closed || this.#identityLoading || this.#failure) throw new Error(CHANGED)
    }
    this.#hasGrant = true
    try {
      await this.#writes.run(() => this.#approve(identity, revision, check))
      check()
    } catch (error) {
      await this.#writes.idle()
      throw error
    }
    return this.snapshot()
  }

  /** Settles when the record says what it will say until the next start. */
  async close(): Promise<void> {
    this.#closed = true
    this.#approved = false
    // Nothing follows, and the account is as it was.
    this.#controller.abort()
    this.#tell()
    await this.ready
    await this.#writes.idle()
  }

  async #load(): Promise<void> {
    try {
      const { lastConfirmed, revision } = (await this.#storage.read()) ?? {}
      this.#lastConfirmed = lastConfirmed
      this.#hasGrant = revision !== undefined
      this.#saved = { revision }
    } catch {
      this.#failure = UNREADABLE
    }
    this.#loaded = true
    const isOfAnother = this.#identity && accountKey(this.#identity) !== accountKey(this.#lastConfirmed)
    if (!this.#canRestore || (this.#closed && isOfAnother)) this.#revoke()
    this.refresh()
    this.#tell()
  }

  #statusWith(error: string | undefined): AutomationGateSnapshot['status'] {
    if (!this.#loaded) return 'loading'
    if (error) return 'error'
    if (this.#closed || this.#identityLoading) return 'loading'
    if (!this.#identity) return 'login-required'
    return this.#approved ? 'ready' : 'loading'
  }

  /** The approval of the last start goes on for the same identity. */
  #restore({ revision }: { revision?: string }): void {
    this.#saved = undefined
    const isSame = this.#identity && accountKey(this.#identity) === accountKey(this.#lastConfirmed)
    if (this.#canRestore && revision && isSame) {
      this.#revision = revision
      this.#approved = true
    } else this.#revoke()
  }

  /** Who has signed in need not be asked. */
  #activateAlone(): void {
    const revision = this.#revision
    if (!this.#loaded || this.#approved || this.#failure || !this.#identity || this.#activating === revision) return
    // It would fail, and the next one would follow at once, without an end.
    if (this.#unavailableReason()) return
    this.#activating = revision
    this.#activation = this.activate(revision).catch(() => {
      if (this.#activating === revision) this.#activating = undefined
      this.refresh()
    })
  }

  async #approve(identity: AutomationIdentity, revision: string, check: () => void): Promise<void> {
    try {
      check()
      if (this.#approved) return
      await this.#save({ version: 1, lastConfirmed: identity, revision })
      check()
      this.#lastConfirmed = identity
      this.#approved = true
      this.#tell()
    } catch (error) {
      if (this.#revision === revision) this.#invalidate()
      throw error
    }
  }

  #invalidate(): void {
    this.#canRestore = false
    this.#approved = false
    this.#revision = randomUUID()
    this.#abort()
    this.#revoke()
  }

  #abort(): void {
    const controller = this.#controller
    this.#controller = new AbortController()
    controller.abort(new Error(ENDED))
  }

  #revoke(): void {
    if (!this.#hasGrant) return
    this.#hasGrant = false
    const lastConfirmed = this.#lastConfirmed
    this.#writes.run(() => this.#save({ version: 1, lastConfirmed })).catch(() => undefined)
  }

  async #save(approval: AutomationApproval): Promise<void> {
    try {
      await this.#storage.write(approval)
    } catch (error) {
      this.#failure = UNSAVED
      this.#approved = false
      this.#abort()
      this.#tell()
      throw error
    }
  }

  #tell(): void {
    for (const listener of [...this.#listeners]) listener()
  }
}

function accountKey(identity: AutomationIdentity | undefined): string {
  return identity ? JSON.stringify([identity.accountId, identity.tenantId]) : ''
}

/** Also waits for what has taken the place of the work meanwhile. */
async function settled(current: () => Promise<unknown>): Promise<void> {
  for (let last: unknown; last !== current(); ) {
    last = current()
    await last
  }
}
