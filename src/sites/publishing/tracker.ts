import { randomUUID } from 'node:crypto'
import type { CloudSite, SiteBuildReceipt } from 'kvr-plugin-velquarin-provider'
import { SiteOwnershipError } from '../errors.ts'
import { refuse } from '../git/refuse.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import type { SiteOwnershipScope } from '../sign-in.ts'
import { isSameSite, type SitePublishOutcome, type SitePublishSource, type SitePublishTarget } from './publish.ts'

/** How a publication stands. It is never changed: what has become of it is another one with the same id. */
export interface SitePublishTask {
  id: string
  root: string
  cloudSiteId: string
  target: SitePublishTarget
  /** Nobody knows that of a build which an earlier run of the application has begun. */
  commitSha?: string
  /** In milliseconds since the epoch. */
  startedAt: number
  receipt: SiteBuildReceipt
  state: SitePublishState
  /** For the user. */
  message: string
}

type SitePublishState = 'accepted' | BuildPhase

type BuildPhase = 'queued' | 'building' | 'succeeded' | 'failed' | 'aborted' | 'unknown'

type Submit = (
  root: string,
  target: SitePublishTarget,
  source?: SitePublishSource,
  confirmation?: string,
) => Promise<SitePublishOutcome>

type Published = Extract<SitePublishOutcome, { status: 'published' }>

type TrackedOutcome = Exclude<SitePublishOutcome, Published> | (Published & { task: SitePublishTask })

interface Publication {
  root: string
  outcome: Published
  site: CloudSite
  owner: SiteOwnershipScope
  /** Somebody else has published there meanwhile. */
  isConflicted: boolean
}

const TIMEOUT_MS = 600_000
const INTERVAL_MS = 5_000
const MAX_OBSERVATION_GAP_MS = 30_000
const MAX_FAILURES = 3
const MAX_ENTRIES = 64

const TIMED_OUT = '等待构建结果已超时，结果待确认。可重新查询，不会再次发布。'

interface Entry {
  task: SitePublishTask
  /** Who has published it. */
  owner: SiteOwnershipScope
  /** As it was when it was published. */
  site: CloudSite
  /** Another build may be taken for this one. */
  isAmbiguous: boolean
  deadline: number
  /** When the cloud was last asked; 0 for never. */
  checkedAt: number
  /** Questions in a row that got no answer. */
  failures: number
  /** The build as it was last seen under way. */
  observed?: 'queued' | 'building'
  inspection?: Promise<SitePublishTask | null>
}

interface Submission {
  source: SitePublishSource | undefined
  confirmation: string | undefined
  result: Promise<TrackedOutcome>
}

/**
 * Publishes sites and says what becomes of their builds. The cloud tells only how the latest build of an environment
 * stands, not which one that is: its end is only believed after it was seen under way, with no other build in between.
 */
export class SitePublishTracker {
  readonly #sites: Pick<LocalSitesService, 'withPublishAccess'>
  readonly #submit: Submit
  readonly #now: () => number
  /** By root and target, oldest first. */
  readonly #entries = new Map<string, Entry>()
  /** Environments that are published to right now. */
  readonly #reservations = new Map<string, { isConflicted: boolean }>()
  readonly #submissions = new Map<string, Submission>()

  constructor(sites: Pick<LocalSitesService, 'withPublishAccess'>, submit: Submit, now = Date.now) {
    this.#sites = sites
    this.#submit = submit
    this.#now = now
  }

  /** The same wish again joins the one that is under way. */
  async start(
    root: string,
    target: SitePublishTarget,
    source?: SitePublishSource,
    confirmation?: string,
  ): Promise<TrackedOutcome> {
    const key = keyOf(root, target)
    const running = this.#submissions.get(key)
    if (running) {
      if (running.source !== source || running.confirmation !== confirmation) refuse('正在提交发布，请稍候。')
      return await running.result
    }
    const result = this.#sites
      .withPublishAccess(root, async (scope, site) => {
        const environment = this.#requireFree(key, site, target)
        const reservation = { isConflicted: false }
        this.#reservations.set(environment, reservation)
        const outcome = await this.#submit(root, target, source, confirmation).finally(() =>
          this.#reservations.delete(environment),
        )
        if (outcome.status !== 'published') return outcome
        if (outcome.cloudSiteId !== site.siteId || outcome.target !== target) {
          refuse('发布回执与当前站点或环境不匹配，请重新核对。')
        }
        return {
          ...outcome,
          task: this.#track({ root, outcome, site, owner: scope, isConflicted: reservation.isConflicted }),
        }
      })
      .finally(() => this.#submissions.delete(key))
    this.#submissions.set(key, { source, confirmation, result })
    return await result
  }

  /** How the last publication stands, if it was one of this sign-in. `retry` looks anew at one without a known end. */
  async inspect(root: string, retry = false, target: SitePublishTarget = 'CN'): Promise<SitePublishTask | null> {
    const key = keyOf(root, target)
    const entry = this.#current(key)
    if (!entry) return await this.#find(root, target).catch(() => null)
    entry.inspection ??= this.#look(key, entry, retry).finally(() => {
      entry.inspection = undefined
    })
    return await entry.inspection
  }

  /** Follows what the cloud is building there, as it may be of an earlier run of the application. */
  async #find(root: string, target: SitePublishTarget): Promise<SitePublishTask | null> {
    return await this.#sites.withPublishAccess(root, async (owner, site) => {
      const seen = phase(statusIn(site, target))
      const key = keyOf(root, target)
      const isKnown =
        this.#entries.has(key) || this.#submissions.has(key) || this.#pendingIn(site.siteId, target).length
      if (!isUnderWay(seen) || isKnown) return null
      const now = this.#now()
      const entry = this.#follow(key, {
        task: {
          id: randomUUID(),
          root,
          cloudSiteId: site.siteId,
          target,
          startedAt: now,
          receipt: {},
          state: seen,
          message: UNDER_WAY[seen],
        },
        site,
        owner,
        isAmbiguous: false,
        checkedAt: now,
      })
      entry.observed = seen
      return entry.task
    })
  }

  /** Somebody else has published there, so that the builds can't be told apart. */
  invalidateEnvironment(cloudSiteId: string, target: SitePublishTarget): void {
    const reservation = this.#reservations.get(keyOf(cloudSiteId, target))
    if (reservation) reservation.isConflicted = true
    for (const entry of this.#pendingIn(cloudSiteId, target)) {
      entry.isAmbiguous = true
      unknown(entry, '该环境又提交了一次发布，无法区分本次构建结果。请核对站点内容。')
    }
  }

  /** Refuses while another build may be under way. Answers the environment's key. */
  #requireFree(key: string, site: CloudSite, target: SitePublishTarget): string {
    for (const known of [...this.#entries.keys()]) {
      const entry = this.#current(known)
      // Nobody may ask for it any more, as its copy is gone.
      if (entry && isPending(entry) && this.#now() >= entry.deadline) unknown(entry, TIMED_OUT)
    }
    const previous = this.#entries.get(key)
    if (previous && isPending(previous)) refuse('已有构建正在跟踪，请先查看构建状态。')
    const environment = keyOf(site.siteId, target)
    if (this.#reservations.has(environment) || this.#pendingIn(site.siteId, target).length) {
      refuse('该环境已有发布正在处理，请先查看构建状态。')
    }
    if (isUnderWay(phase(statusIn(site, target)))) refuse('该环境已有构建进行中，请等待完成后再发布。')
    if (!previous && this.#entries.size >= MAX_ENTRIES && [...this.#entries.values()].every(isPending)) {
      refuse('正在跟踪的构建过多，请稍后再试。')
    }
    return environment
  }

  #track({ root, outcome, site, owner, isConflicted }: Publication): SitePublishTask {
    const { cloudSiteId, target, commitSha, build } = outcome
    const key = keyOf(root, target)
    const previous = this.#entries.get(key)
    const startedAt = this.#now()
    const reported = build.buildRecordId ? phase(build.buildStatus) : 'unknown'
    const task: SitePublishTask = {
      id: randomUUID(),
      root,
      cloudSiteId,
      target,
      commitSha,
      startedAt,
      receipt: build,
      state: reported === 'unknown' ? 'accepted' : reported,
      message: ACCEPTED[reported] ?? `本次构建回执确认：${RESULTS[reported]}。`,
    }
    const isRepeated = previous?.task.state === 'unknown' && previous.task.receipt.buildRecordId === build.buildRecordId
    const isAmbiguous = isConflicted || !build.buildRecordId || isRepeated
    this.#follow(key, { task, site, owner, isAmbiguous, checkedAt: 0 })
    return task
  }

  #follow(key: string, begun: Omit<Entry, 'deadline' | 'failures'>): Entry {
    const entry = { ...begun, deadline: begun.task.startedAt + TIMEOUT_MS, failures: 0 }
    this.#entries.delete(key)
    this.#makeRoom()
    this.#entries.set(key, entry)
    return entry
  }

  #makeRoom(): void {
    for (const [key, entry] of this.#entries) {
      if (this.#entries.size < MAX_ENTRIES) return
      if (!isPending(entry)) this.#entries.delete(key)
    }
  }

  async #look(key: string, entry: Entry, retry: boolean): Promise<SitePublishTask | null> {
    const isSettled = !isPending(entry) && !(retry && entry.task.state === 'unknown')
    if (retry) {
      Object.assign(entry, { deadline: this.#now() + TIMEOUT_MS, failures: 0, observed: undefined, checkedAt: 0 })
    }
    try {
      return await this.#sites.withPublishAccess(entry.task.root, async (_scope, site) => {
        entry.owner.assertCurrent()
        if (this.#entries.get(key) !== entry) return null
        if (!isSameSite(site, entry.site)) return this.#forget(key)
        if (isSettled) return entry.task
        const now = this.#now()
        if (now >= entry.deadline) return unknown(entry, TIMED_OUT)
        if (entry.checkedAt) {
          // The clock may have been set back.
          const gap = Math.abs(now - entry.checkedAt)
          if (gap < INTERVAL_MS) return entry.task
          if (gap > MAX_OBSERVATION_GAP_MS) entry.observed = undefined
        }
        entry.checkedAt = now
        entry.failures = 0
        return judge(entry, phase(statusIn(site, entry.task.target)))
      })
    } catch (failure) {
      if (this.#entries.get(key) !== entry) return null
      if (failure instanceof SiteOwnershipError) return this.#forget(key)
      entry.checkedAt = this.#now()
      entry.failures += 1
      if (entry.failures >= MAX_FAILURES || entry.checkedAt >= entry.deadline) {
        return unknown(entry, '暂时无法查询构建结果，结果待确认。可重新查询，不会再次发布。')
      }
      return become(entry, entry.task.state, '暂时无法查询构建状态，正在重试…')
    }
  }

  #current(key: string): Entry | undefined {
    const entry = this.#entries.get(key)
    try {
      entry?.owner.assertCurrent()
      return entry
    } catch {
      this.#entries.delete(key)
      return undefined
    }
  }

  #forget(key: string): null {
    this.#entries.delete(key)
    return null
  }

  #pendingIn(cloudSiteId: string, target: SitePublishTarget): Entry[] {
    return [...this.#entries.values()].filter(
      (entry) => isPending(entry) && entry.task.cloudSiteId === cloudSiteId && entry.task.target === target,
    )
  }
}

const ACCEPTED: Partial<Record<BuildPhase, string>> = {
  queued: '已受理，正在排队。',
  building: '已受理，正在构建。',
  unknown: '已受理，正在确认构建状态。',
}

const UNDER_WAY = {
  queued: '正在排队，稍后继续查询。',
  building: '正在构建，完成后会提示结果。',
}

const RESULTS: Partial<Record<BuildPhase, string>> = {
  succeeded: '构建成功',
  aborted: '构建已中止',
  failed: '构建失败',
}

/** What the environment's latest build says of this publication. */
function judge(entry: Entry, seen: BuildPhase): SitePublishTask {
  if (entry.isAmbiguous) {
    return unknown(entry, '构建可能重叠，无法确认本次发布的结果。请核对站点内容；重新查询不会再次发布。')
  }
  if (isUnderWay(seen)) {
    if (entry.observed === 'building' && seen === 'queued') {
      entry.isAmbiguous = true
      return unknown(entry, '该环境出现新的排队状态，无法区分是否有另一轮发布，结果待确认。')
    }
    entry.observed = seen
    return become(entry, seen, UNDER_WAY[seen])
  }
  if (seen !== 'unknown' && entry.observed) {
    return become(entry, seen, `已观察到该环境从排队／构建中转为${RESULTS[seen]}。`)
  }
  return unknown(entry, '尚未观察到本次发布后的排队或构建中状态，列表结果可能来自之前的构建。结果待确认，可重新查询。')
}

function become(entry: Entry, state: SitePublishState, message: string): SitePublishTask {
  entry.task = { ...entry.task, state, message }
  return entry.task
}

function unknown(entry: Entry, message: string): SitePublishTask {
  return become(entry, 'unknown', message)
}

function isPending({ task: { state } }: Entry): boolean {
  return state === 'accepted' || isUnderWay(state)
}

function isUnderWay(state: SitePublishState): state is 'queued' | 'building' {
  return state === 'queued' || state === 'building'
}

const PHASES: Record<string, BuildPhase> = {
  QUEUED: 'queued',
  PENDING: 'queued',
  BUILDING: 'building',
  RUNNING: 'building',
  IN_PROGRESS: 'building',
  SUCCESS: 'succeeded',
  FAILURE: 'failed',
  FAILED: 'failed',
  ABORTED: 'aborted',
  CANCELLED: 'aborted',
}

function phase(status: string | null | undefined): BuildPhase {
  const name = status?.toUpperCase() ?? ''
  return Object.hasOwn(PHASES, name) ? PHASES[name]! : 'unknown'
}

function statusIn(site: CloudSite, target: SitePublishTarget): string | null | undefined {
  return target === 'CN' ? site.cnStatus : site.usStatus
}

/** For a copy or a cloud site, with one of its environments. */
function keyOf(place: string, target: SitePublishTarget): string {
  return JSON.stringify([place, target])
}
