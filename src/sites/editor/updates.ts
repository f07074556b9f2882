/*
 * Takes an editor update from a confirmed offer to its result. `offer` inspects the project and
 * keeps what it saw under a random token; `begin` turns that token into a job at most once and
 * returns while the work goes on, and `progress` reads the job's latest record. The work looks at
 * the project again, stops the server if it runs, installs, and restarts it. Offers, jobs and
 * early cancellations share the token as their key and are dropped together, after expiry and not
 * while the job runs. Account changes, cancellations and closing all end a job through its one
 * abort signal.
 */
import { randomBytes } from 'node:crypto'
import { EditorUpdateError } from '../errors.ts'
import type { SitePackageManagerKind } from '../runtime/package-manager.ts'
import type { LocalSite, LocalSiteRuntime, SiteOwnerKey } from '../site.ts'
import { type EditorUpdateSnapshot, inspectEditorUpdate } from './admission.ts'
import { type EditorUpdateOperation, type EditorUpdateStage, installEditorUpdate } from './install.ts'
import type { SiteEditorUpdateInfo } from './newer-version.ts'

const OFFER_MS = 10 * 60_000
/**
 * Counts stored offers, including those already begun or finished, since a token stays until it
 * has expired.
 */
const MAX_OFFERS = 64
const CANCELLED = '更新已取消。'

/** What the updater needs of the sites. */
export interface SiteEditorUpdateHost {
  /** Records that the packages of this fingerprint are installed. */
  installed?(site: LocalSite, fingerprint: string): Promise<void>
  /** Without it, updates belong to nobody in particular. */
  owner?(): SiteOwnerKey | undefined
  /** Tells that the owner may have changed, until the answer is called. */
  watchOwner(listener: () => void): () => void
  /** Keeps other work away from the project until the answer is called. */
  hold(root: string): () => void
  site(root: string): Promise<LocalSite | undefined>
  /** Holds the site for the update until the answer is called. */
  reserve(site: LocalSite): Promise<() => void>
  stop(site: LocalSite): Promise<void>
  start(site: LocalSite): Promise<LocalSiteRuntime>
  snapshot(site: LocalSite): LocalSiteRuntime
  run: EditorUpdateOperation['run']
}

/** An update that the user may confirm, or why there is none. */
export interface SiteEditorUpdateOffer extends SiteEditorUpdateInfo {
  offer?: {
    token: string
    packageManager: SitePackageManagerKind
    /** Only when the manifest has to be changed. */
    nextDeclaredSpec?: string
  }
  blockedReason?: string
}

export interface SiteEditorUpdateProgress {
  /**
   * Only `editor-updating` counts as running; `busy`, cancelling and the clearing of old offers
   * depend on it.
   */
  status: 'editor-updating' | 'editor-updated' | 'editor-update-failed'
  root: string
  attemptId: string
  stage: 'checking' | 'stopping' | EditorUpdateStage | 'restarting' | 'done'
  message: string
  recoveryRequired?: boolean
  backupDirectory?: string
  installedVersion?: string
  runtime?: LocalSiteRuntime
}

interface StoredOffer {
  snapshot: EditorUpdateSnapshot
  update: SiteEditorUpdateInfo
  expires: number
  owner: SiteOwnerKey
}

/**
 * Stays after its end, so that the result can still be read until the offer is cleared.
 */
interface Job {
  root: string
  attemptId: string
  cancellation: AbortController
  /**
   * Replaced by a new object at each change, so a record already handed out does not change
   * afterwards.
   */
  progress: SiteEditorUpdateProgress
  done: Promise<void>
}

/** Updates the visual editor of sites, each after the user has confirmed an offer. */
export class SiteEditorUpdater {
  readonly #host: SiteEditorUpdateHost
  readonly #now: () => number
  readonly #offers = new Map<string, StoredOffer>()
  readonly #jobs = new Map<string, Job>()
  /** By token, as a cancellation may come before its beginning. */
  readonly #cancelled = new Map<string, Set<string>>()
  #isClosed = false

  constructor(host: SiteEditorUpdateHost, now = Date.now) {
    this.#host = host
    this.#now = now
  }

  async offer(root: string, update: SiteEditorUpdateInfo): Promise<SiteEditorUpdateOffer> {
    const blocked = (blockedReason: string) => ({ ...update, blockedReason })
    if (this.#isClosed || this.busy(root)) return blocked('此站点正在更新，请等待当前操作完成。')
    // Read before the inspection is awaited: if the account changes meanwhile, the offer still
    // belongs to whoever asked, and `begin` refuses it to the other.
    const owner = this.#owner()
    if (owner === undefined) return blocked('请先登录再确认更新。')
    let snapshot: EditorUpdateSnapshot
    try {
      snapshot = await inspectEditorUpdate(root, update)
    } catch (error) {
      // Only these errors carry a text meant for the user; others get a general reason.
      if (error instanceof EditorUpdateError) return blocked(error.message)
      return blocked('无法安全核对项目依赖，请检查锁文件与安装状态后重新进入站点。')
    }
    // Clearing, counting and storing follow without an `await` between them, so offers made at the
    // same time cannot pass the limit together.
    this.#forgetExpired()
    if (this.#offers.size >= MAX_OFFERS) return blocked('更新请求过多，请稍后重试。')
    const token = randomBytes(32).toString('base64url')
    this.#offers.set(token, { snapshot, update, expires: this.#now() + OFFER_MS, owner })
    const { manager, nextDeclaredSpec, declaredSpec } = snapshot
    // With `^1.0.0` kept, no new spec is sent. If `~1.0.0` has to become `1.1.0`, that spec is
    // sent and `begin` demands it back.
    const isKept = nextDeclaredSpec === declaredSpec
    return { ...update, offer: { token, packageManager: manager, ...(!isKept && { nextDeclaredSpec }) } }
  }

  /** Starts the update of an offer, once. `confirmedDeclaration` is what the user has agreed to write into the manifest. */
  begin(root: string, token: string, attemptId: string, confirmedDeclaration?: string): SiteEditorUpdateProgress {
    // A refusal is not stored as a job, so the offer survives it: after a missing confirmation,
    // the same token can be tried again with one.
    const refused = (message: string) => failed(root, attemptId, message)
    // Comes first, as a cancellation can overtake the call that it is meant for.
    if (this.#cancelled.get(token)?.has(attemptId)) return refused(CANCELLED)
    // A repeated call gets the state of the same job, even after it has ended. Another attempt
    // with this token finds nothing and cannot start a second update.
    if (this.#jobs.has(token)) return this.progress(root, token, attemptId)
    const offer = this.#offers.get(token)
    if (this.#isClosed || offer?.snapshot.root !== root || offer.expires < this.#now()) {
      return refused('更新确认已过期，请重新进入站点检查版本。')
    }
    if (this.#owner() !== offer.owner) return refused('登录账户已变化，请重新检查更新。')
    const { declaredSpec, nextDeclaredSpec } = offer.snapshot
    if (nextDeclaredSpec !== declaredSpec && confirmedDeclaration !== nextDeclaredSpec) {
      return refused('请先明确确认 package.json 的新版本声明，再执行更新。')
    }
    // Catches a job of another token for the same project.
    if (this.busy(root)) return refused('此站点已有更新任务，请等待完成。')

    const message = '正在核对项目与确认版本…'
    const progress: SiteEditorUpdateProgress = {
      status: 'editor-updating',
      root,
      attemptId,
      stage: 'checking',
      message,
    }
    const job: Job = { root, attemptId, cancellation: new AbortController(), progress, done: Promise.resolve() }
    // Stored without an `await` since the check for a busy project, so two calls cannot both get
    // past it.
    this.#jobs.set(token, job)
    const release = this.#host.hold(root)
    // The hold is let go before the final record replaces the running one. Whoever sees that the
    // project is no longer busy therefore also finds it released.
    job.done = this.#execute(job, offer).then((last) => {
      release()
      job.progress = last
    })
    return progress
  }

  progress(root: string, token: string, attemptId: string): SiteEditorUpdateProgress {
    return (
      this.#job(root, token, attemptId)?.progress ?? failed(root, attemptId, '找不到此更新任务，请重新检查项目状态。')
    )
  }

  cancel(root: string, token: string, attemptId: string): SiteEditorUpdateProgress {
    // Remembered only for a stored offer of this project, so unknown tokens leave no entries
    // behind.
    if (this.#offers.get(token)?.snapshot.root === root) {
      this.#cancelled.set(token, (this.#cancelled.get(token) ?? new Set()).add(attemptId))
    }
    const job = this.#job(root, token, attemptId)
    if (job && isRunning(job)) {
      // Only asks for the end. The job counts as running until `#execute` has returned, so the
      // project stays busy while things are taken back.
      job.cancellation.abort()
      job.progress = { ...job.progress, message: '正在取消更新并核对恢复状态，请稍候…' }
    }
    return this.progress(root, token, attemptId)
  }

  busy(root: string): boolean {
    return this.#jobs.values().some((job) => job.root === root && isRunning(job))
  }

  /** Settles when nothing of any update runs any more. */
  async close(): Promise<void> {
    // Set before the aborts, because a job that ends afterwards reads it to decide against a
    // restart. It also keeps `begin` from adding jobs to those awaited below.
    this.#isClosed = true
    for (const job of this.#jobs.values()) job.cancellation.abort()
    await Promise.all(this.#jobs.values().map(({ done }) => done))
  }

  #owner(): SiteOwnerKey | undefined {
    // Without accounts the owner is a constant, so the later comparisons hold.
    return this.#host.owner ? this.#host.owner() : 'local'
  }

  #job(root: string, token: string, attemptId: string): Job | undefined {
    const job = this.#jobs.get(token)
    return job?.root === root && job.attemptId === attemptId ? job : undefined
  }

  #forgetExpired(): void {
    for (const [token, { expires }] of this.#offers) {
      const job = this.#jobs.get(token)
      // An expired offer stays while its job runs; otherwise `busy` would lose sight of the job,
      // and its result would be gone.
      if (expires >= this.#now() || (job && isRunning(job))) continue
      for (const table of [this.#offers, this.#jobs, this.#cancelled]) table.delete(token)
    }
  }

  /** Answers the last progress record, also of a failure. The site is free again by then. */
  async #execute(job: Job, offer: StoredOffer): Promise<SiteEditorUpdateProgress> {
    const host = this.#host
    const { root, attemptId, cancellation } = job
    const { signal } = cancellation
    const isOwner = () => this.#owner() === offer.owner
    // The signal says nothing of the account: a command that it cuts off is "cancelled", whoever was the reason.
    const endWatch = host.watchOwner(() => isOwner() || cancellation.abort())
    // Called between steps that may take long. The owner is compared before the signal is read, so
    // a change of account is reported as such, even if the watcher has already aborted the signal.
    const assertCurrent = () => {
      if (isOwner()) return signal.throwIfAborted()
      cancellation.abort()
      throw new EditorUpdateError('登录账户已变化，更新已取消。')
    }
    let site: LocalSite | undefined
    let release: (() => void) | undefined
    let hasStopped = false
    // Asked anew each time, as closing or a change of account may come after the stop. A site that
    // was not running is left as it was.
    const mayRestart = () => hasStopped && !this.#isClosed && isOwner()
    try {
      site = await host.site(root)
      if (!site) throw new EditorUpdateError('站点已移除，更新未执行。')
      release = await host.reserve(site)
      // Looks again after the reservation, since up to ten minutes may have passed since the
      // offer.
      const snapshot = await admitAgain(offer)
      assertCurrent()
      if (isRunningHere(host.snapshot(site))) {
        tell(job, 'stopping', '正在停止站点，更新后将恢复运行…')
        await host.stop(site)
        // Set only once the stop has succeeded. From here on, both the normal end and the `catch`
        // below consider a restart.
        hasStopped = true
      }
      assertCurrent()
      const { latestVersion } = offer.update
      // A failed installation may also come back as `ok: false` instead of an exception. The
      // fingerprint is taken out here so that it does not end up in the progress record.
      const { ok, message, dependencyFingerprint, ...rest } = await installEditorUpdate(snapshot, latestVersion, {
        signal,
        run: (...command) => host.run(...command),
        progress: (stage, message) => tell(job, stage, message),
        assertCurrent,
        // Nothing has begun without the user's word for it.
        confirmedDeclaration: snapshot.nextDeclaredSpec,
      })
      if (dependencyFingerprint) {
        assertCurrent()
        await host.installed?.(site, dependencyFingerprint)
      }
      // With `recoveryRequired`, the site stays stopped. Otherwise it is restarted after a failed
      // installation too, and a failed restart only adds to the message.
      const problem = !rest.recoveryRequired && mayRestart() ? await this.#restart(job, site, ok) : ''
      return {
        status: ok ? 'editor-updated' : 'editor-update-failed',
        root,
        attemptId,
        stage: 'done',
        message: message + problem,
        ...rest,
        ...(ok && { installedVersion: latestVersion }),
        runtime: host.snapshot(site),
      }
    } catch (error) {
      // A failing start is ignored here, so that the user learns the first error.
      if (site && mayRestart()) await host.start(site).catch(() => undefined)
      // An `EditorUpdateError` keeps its own text even when the signal is aborted; other errors
      // then count as the cancellation.
      const other = signal.aborted ? CANCELLED : '无法完成更新，请检查站点、包管理器和文件占用状态。'
      const message = error instanceof EditorUpdateError ? error.message : other
      return { ...failed(root, attemptId, message), ...(site && { runtime: host.snapshot(site) }) }
    } finally {
      endWatch()
      // Nothing to release if the update failed before the reservation was made.
      release?.()
    }
  }

  /** Answers what the user has to know of it. */
  async #restart(job: Job, site: LocalSite, isUpdated: boolean): Promise<string> {
    tell(job, 'restarting', isUpdated ? '依赖已更新，正在恢复站点运行…' : '正在恢复原版本站点运行…')
    // If the start fails, the status that the host reports decides. Anything but `running` adds
    // the warning, whose leading space separates it from the message before it.
    const { status } = await this.#host.start(site).catch(() => this.#host.snapshot(site))
    return status === 'running' ? '' : ' 站点未能恢复运行，请在网站列表检查启动错误后重试。'
  }
}

function tell(job: Job, stage: SiteEditorUpdateProgress['stage'], message: string): void {
  // Keeps the status, so a stage never ends a job. It does replace the message that `cancel` has
  // set.
  job.progress = { ...job.progress, stage, message }
}

async function admitAgain({ snapshot, update }: StoredOffer): Promise<EditorUpdateSnapshot> {
  const current = await inspectEditorUpdate(snapshot.root, update)
  if (current.fingerprint === snapshot.fingerprint) return current
  throw new EditorUpdateError('项目清单、锁文件或安装版本已变化，请重新检查更新。')
}

/** Whether the update has to stop the site. */
function isRunningHere({ status, managed }: LocalSiteRuntime): boolean {
  if (status === 'external-running') throw new EditorUpdateError('站点由外部进程运行，请手动停止后再更新。')
  if (status === 'starting' || status === 'stopping') {
    throw new EditorUpdateError('站点正在启动或停止，请稍后再更新。')
  }
  // False for a stopped site, which is then updated without being stopped or started.
  return status === 'running' && managed
}

function isRunning({ progress }: Job): boolean {
  return progress.status === 'editor-updating'
}

/**
 * Serves both for a refusal without a job and for a job that failed; `done` tells that nothing
 * more will follow.
 */
function failed(root: string, attemptId: string, message: string): SiteEditorUpdateProgress {
  return { status: 'editor-update-failed', root, attemptId, stage: 'done', message }
}
