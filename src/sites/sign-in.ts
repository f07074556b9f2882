import { AsyncLocalStorage } from 'node:async_hooks'
import type { Jobs } from '@kestrove-ai/kvr-jobs'
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { SiteOwnershipError } from './errors.ts'
import { SignInWatch } from './sign-in-watch.ts'
import type { LocalSite, LocalSiteGitRuntime, SiteOwner } from './site.ts'

/** One sign-in, as it was when it was asked for. */
export interface SiteOwnershipSession {
  accountId: string
  tenantId: string
  isCurrent(): boolean
}

/** What is done for one account in one organisation. It ends when either changes. */
export interface SiteOwnershipScope {
  readonly session: SiteOwnershipSession
  /** Aborts with the error that `assertCurrent` throws from then on. */
  readonly signal: AbortSignal
  assertCurrent(): void
  /** Keeps the watch over the sign-in after the operation has ended, until the answer is called. */
  retain(): () => void
}

type TrackedJobs = Pick<Jobs, 'kill'> & { events: Pick<Jobs['events'], 'subscribe'> }

/** Binds what is done to sites to who is signed in, and says which copies and cloud sites are theirs. */
export class SiteOwnership {
  /** Also for what only depends on the account. */
  readonly watch: SignInWatch
  readonly #session: () => SiteOwnershipSession | undefined
  readonly #listSites: () => Promise<CloudSite[]>
  readonly #scopes = new AsyncLocalStorage<Scope>()

  /** `watch` tells at once that the sign-in has changed; without it, that is seen a moment later. */
  constructor(
    session: () => SiteOwnershipSession | undefined,
    listSites: () => Promise<CloudSite[]>,
    watch?: (listener: () => void) => () => void,
  ) {
    this.#session = session
    this.#listSites = listSites
    this.watch = new SignInWatch(watch)
  }

  /** The scope of the running chain of calls. */
  currentOperation(): SiteOwnershipScope | undefined {
    return this.#scopes.getStore()
  }

  access(site: LocalSite): 'unlinked' | 'current' | 'other-owner' {
    const owner = site.git?.owner
    if (!owner) return 'unlinked'
    const session = this.#session()
    return session?.isCurrent() && isOwnedBy(owner, session) ? 'current' : 'other-owner'
  }

  /** Runs the operation in the scope that it is called in, or in a new one. Fails when the sign-in changes meanwhile. */
  async run<Result>(operation: (scope: SiteOwnershipScope) => Result | Promise<Result>): Promise<Result> {
    const bound = this.#scopes.getStore()
    bound?.assertCurrent()
    // An agent's turn may go on in the chain of a request that has long ended: nobody watches over that one any more.
    if (bound?.isWatched) return await bound.during(() => operation(bound))

    const session = this.#session()
    if (!session?.isCurrent()) throw new SiteOwnershipError('请先登录，再重新打开站点。')
    const scope = new Scope(session, this.watch)
    return await scope.during(() =>
      this.#scopes.run(scope, async () => {
        scope.assertCurrent()
        const result = await operation(scope)
        scope.assertCurrent()
        return result
      }),
    )
  }

  /** Ends the jobs that are begun in this scope for the session `owner` when the sign-in changes. */
  trackJobs(jobs: TrackedJobs, owner: string): () => void {
    const scope = this.#requireScope()
    const tracked = new Map<string, () => void>()
    let isReleased = false
    const cancel = () => {
      for (const id of [...tracked.keys()]) {
        try {
          jobs.kill(id, owner, '账号或企业已切换')
        } catch {
          // It has ended by itself.
        }
      }
    }
    const cleanUp = () => {
      if (!isReleased || tracked.size) return
      unsubscribe()
      scope.signal.removeEventListener('abort', cancel)
    }
    const unsubscribe = jobs.events.subscribe({ owner }, ({ type, job }) => {
      if (type === 'registered') {
        if (this.#scopes.getStore() !== scope) return
        tracked.set(job.id, scope.retain())
        if (scope.signal.aborted) cancel()
        return
      }
      tracked.get(job.id)?.()
      tracked.delete(job.id)
      cleanUp()
    })
    scope.signal.addEventListener('abort', cancel)
    return () => {
      isReleased = true
      cleanUp()
    }
  }

  async currentCloudSites(): Promise<CloudSite[]> {
    const scope = this.#requireScope()
    scope.assertCurrent()
    const sites = await this.#listSites()
    scope.assertCurrent()
    return sites
  }

  /** The one cloud site with this id and this repository, each where given. */
  async cloud(siteId?: string, repoUrl?: string): Promise<CloudSite> {
    const [site, another] = (await this.currentCloudSites()).filter(
      (candidate) =>
        (siteId === undefined || candidate.siteId === siteId) &&
        (repoUrl === undefined || candidate.repoUrl === repoUrl),
    )
    if (another) throw new SiteOwnershipError('同一仓库关联了多个站点，请从网站列表选择具体站点。')
    if (!site) throw new SiteOwnershipError('当前账号或企业无权操作这个云端站点，请切换到所属企业。')
    return site
  }

  /** The cloud site of a linked copy, when it is this scope's. */
  async authorize(site: LocalSite): Promise<CloudSite> {
    const scope = this.#scopes.getStore()
    scope?.assertCurrent()
    const { owner, remoteUrl } = site.git ?? {}
    if (!owner) {
      throw new SiteOwnershipError('此本机副本尚未关联。请在所属企业的网站列表选择“关联本机副本”。')
    }
    if (!scope || !isOwnedBy(owner, scope.session)) {
      throw new SiteOwnershipError('此副本属于其他账号或企业，请切换后重试。')
    }
    return await this.cloud(owner.siteId, remoteUrl)
  }

  /** What a copy of this cloud site remembers of its owner. */
  owner(siteId: string): SiteOwner {
    const scope = this.#requireScope()
    scope.assertCurrent()
    const { accountId, tenantId } = scope.session
    return { accountId, tenantId, siteId }
  }

  /** The same runtime, whose processes end with this scope. */
  runtime(runtime: LocalSiteGitRuntime): LocalSiteGitRuntime {
    const scope = this.#scopes.getStore()
    if (!scope) return runtime
    const { subprocess } = runtime
    return {
      ...runtime,
      subprocess: {
        spawn(spec) {
          scope.assertCurrent()
          const signal = spec.signal ? AbortSignal.any([spec.signal, scope.signal]) : scope.signal
          return subprocess.spawn({ ...spec, signal })
        },
      },
    }
  }

  #requireScope(): Scope {
    const scope = this.#scopes.getStore()
    if (!scope) throw new SiteOwnershipError('请从当前企业的网站列表重新操作。')
    return scope
  }
}

class Scope implements SiteOwnershipScope {
  readonly session: SiteOwnershipSession
  readonly #abort = new AbortController()
  readonly #watch: SignInWatch
  #holders = 0
  #endWatch: (() => void) | undefined

  constructor(session: SiteOwnershipSession, watch: SignInWatch) {
    this.session = session
    this.#watch = watch
  }

  get signal(): AbortSignal {
    return this.#abort.signal
  }

  /** Whether a change of the sign-in is noticed by itself. */
  get isWatched(): boolean {
    return this.#holders > 0
  }

  assertCurrent(): void {
    if (!this.session.isCurrent()) this.#end()
    this.signal.throwIfAborted()
  }

  retain(): () => void {
    this.#holders += 1
    this.#endWatch ??= this.#watch.listen((hasEnded) => {
      if (hasEnded || !this.session.isCurrent()) this.#end()
    })
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      this.#holders -= 1
      if (this.#holders) return
      this.#endWatch?.()
      this.#endWatch = undefined
    }
  }

  async during<Result>(operation: () => Result | Promise<Result>): Promise<Result> {
    const release = this.retain()
    try {
      return await operation()
    } finally {
      release()
    }
  }

  #end(): void {
    // Later ends change nothing: the first reason stays.
    this.#abort.abort(new SiteOwnershipError('账号或企业已切换，请重新打开站点后重试。'))
  }
}

function isOwnedBy(owner: SiteOwner, { accountId, tenantId }: SiteOwnershipSession): boolean {
  return owner.accountId === accountId && owner.tenantId === tenantId
}
