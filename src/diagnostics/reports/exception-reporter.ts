import { randomUUID } from 'node:crypto'
import type { ReportingIdentity } from 'kvr-plugin-velquarin-provider'
import { AGGREGATE_MS, type DeliveryWarning, ExceptionDelivery, type ReportSender } from './exception-delivery.ts'
import { REPORTER_NAME, safeReportLogs } from './exception-evidence.ts'
import { clientReportId, pluginFailureLog, REPORT_OWNER, type ReportClient } from './exception-report.ts'
import { ExceptionReportQueue, FUTURE_TOLERANCE_MS } from './exception-report-queue.ts'
import type { FileExceptionReportStorage } from './exception-report-storage.ts'
import {
  type DesktopIncident,
  incidentReport,
  type PluginFailure,
  pluginFailureReport,
  type RecoveredRun,
  type ReportContents,
  type Surroundings,
} from './incident-report.ts'

export type { DesktopIncident, PluginFailure } from './incident-report.ts'

const MAX_PENDING = 1000
const WARNING_INTERVAL_MS = 60_000

export type ReportingPrincipal = Pick<ReportingIdentity, 'accountId' | 'tenantId'>

export interface IncidentOrigin {
  /** Whom it happened to, if that is known; null for the account that is signed in. */
  principal?: ReportingPrincipal | null
  recovered?: RecoveredRun
}

interface ExceptionReporterOptions {
  /** The profile that incidents belong to now. */
  profile(): string
  storage: Pick<FileExceptionReportStorage, 'salt' | 'load' | 'put' | 'remove'>
  client: ReportClient
  identity(): ReportingIdentity | undefined
  /** May be known when nothing can be sent. */
  principal(): ReportingPrincipal | undefined
  /** Told whose the incidents of now are, in a form that says nothing. */
  ownerChanged?(owner: string): void
  isOnline(): boolean
  /** What the application did shortly before that time. */
  recentActivity(time: number): readonly string[]
  warn(text: string): void
  /** Writes one line of a report into the log, with the id under which the gateway knows it. */
  recordFailure(line: string, reportId: string): void
  now?: () => number
  random?: () => number
  fetch?: typeof fetch
}

/**
 * Turns what goes wrong into reports without secrets, keeps them on this machine, and sends them only while
 * the user is signed in to whom it happened. No call of it fails, and none waits for the network.
 */
export class ExceptionReporter {
  readonly #options: ExceptionReporterOptions
  readonly #now: () => number
  readonly #queue: ExceptionReportQueue
  readonly #delivery: ExceptionDelivery
  /** The reports of windows that were blank in this run, also those that the gateway has by now. */
  readonly #blank = new Set<string>()
  #closed = false
  #pending = 0
  #lastWarning = Number.NEGATIVE_INFINITY

  constructor(options: ExceptionReporterOptions) {
    const { storage, isOnline, now = Date.now, random = Math.random, fetch = globalThis.fetch } = options
    const warn = (reason?: DeliveryWarning) => this.#warn(reason)
    const salted = () => this.#tellOwner()
    this.#options = options
    this.#now = now
    this.#queue = new ExceptionReportQueue({ storage, isOnline, now, salted, failed: () => warn() })
    this.#delivery = new ExceptionDelivery({
      queue: this.#queue,
      sender: () => this.#sender(),
      warn,
      now,
      random,
      fetch,
    })
    this.identityChanged()
  }

  /** Settles when the report is written, or dropped. */
  async capture(incident: DesktopIncident, { principal, recovered }: IncidentOrigin = {}): Promise<void> {
    await this.#keep(incident.time, (surroundings, identity, profile) => {
      if (recovered && !REPORT_OWNER.test(recovered.owner)) return undefined
      const { kind, stage, key = randomUUID() } = incident
      const affected = (principal === undefined ? this.#options.principal() : principal) ?? identity
      const activity = recovered ? [] : this.#options.recentActivity(surroundings.time)
      const contents = incidentReport(incident, surroundings, activity, recovered)
      return async () => {
        const owner = recovered?.owner ?? this.#ownerOf(affected, profile)
        const isOfWindow = kind === 'blank' || stage === 'renderer'
        const parts = [profile, isOfWindow ? '' : owner, isOfWindow ? 'window' : kind, key]
        const first = this.#idOf(parts)
        // The gateway has heard that the window is blank, and would take its crash for the same report.
        const isLate = kind === 'crash' && this.#blank.has(first) && !this.#queue.get(first)
        const id = isLate ? this.#idOf([...parts, kind]) : first
        if (kind === 'blank') this.#blank.add(id)
        const former = this.#queue.get(id)
        if (!former) return this.#add({ ...contents, id, owner }, contents.recentLogs)
        // A window that was blank and has died is one incident.
        if (!isOfWindow || kind !== 'crash' || former.owner !== owner || former.stopped) return
        const { time } = former
        const stackTrace = contents.stackTrace || former.stackTrace
        const recentLogs = safeReportLogs([...new Set([...(former.recentLogs ?? []), ...(contents.recentLogs ?? [])])])
        await this.#add({ ...contents, id, owner, time, stackTrace, recentLogs }, recentLogs)
      }
    })
  }

  /** Dropped while no account is signed in: none that signs in later may send it. */
  async capturePluginFailure(failure: PluginFailure): Promise<void> {
    const isTimeKnown = Number.isSafeInteger(failure.time)
    await this.#keep(isTimeKnown ? failure.time : undefined, (surroundings, identity, profile) => {
      if (!identity) return undefined
      const contents = pluginFailureReport(failure, surroundings)
      return async () => {
        const minute = Math.floor(contents.time / 60_000)
        const { plugin, route = null } = failure
        const id = this.#idOf([profile, 'plugin', plugin, route, contents.summary, minute])
        if (this.#queue.get(id)) return
        await this.#add({ ...contents, id, owner: this.#ownerOf(identity, profile) }, [pluginFailureLog(contents)])
      }
    })
  }

  /** After a sign-in, a sign-out, and a change of the tenant or the profile. */
  identityChanged(): void {
    if (this.#closed) return
    this.#delivery.interrupt()
    this.#tellOwner()
    const profile = this.#options.profile()
    const identity = this.#identity()
    const claimed = identity && this.#queue.changeOnceOpen(() => this.#claim(identity, profile))
    this.#delivery.schedule()
    // Only then are the reports from before the sign-in those of the account.
    void claimed?.then(() => this.#delivery.schedule())
  }

  /** Sends what is due. */
  async flush(): Promise<void> {
    await this.#delivery.flush()
  }

  /** Settles when everything is written. What is not sent by now waits for the next start. */
  async dispose(): Promise<void> {
    this.#closed = true
    this.#delivery.close()
    await this.#queue.idle()
  }

  /** What `prepare` sees is taken up at once, and stays as it was however long the report waits to be written. */
  async #keep(
    happened: number | undefined,
    prepare: (
      surroundings: Surroundings,
      identity: ReportingIdentity | undefined,
      profile: string,
    ) => (() => Promise<void>) | undefined,
  ): Promise<void> {
    const time = happened ?? this.#now()
    const isReportable = Number.isSafeInteger(time) && time >= 0 && time <= this.#now() + FUTURE_TOLERANCE_MS
    if (this.#closed || this.#pending >= MAX_PENDING || !isReportable) return
    let write: (() => Promise<void>) | undefined
    try {
      const { client, isOnline, profile } = this.#options
      const identity = this.#identity()
      write = prepare({ time, client, online: isOnline(), token: identity?.token }, identity, profile())
    } catch {
      this.#warn()
    }
    if (!write) return
    this.#pending += 1
    await this.#queue.change(write)
    this.#pending -= 1
    this.#delivery.schedule()
  }

  async #add(report: ReportContents & { id: string; owner: string }, lines: readonly string[] = []): Promise<void> {
    const reportId = clientReportId(report)
    for (const line of lines) {
      try {
        this.#options.recordFailure(line, reportId)
      } catch {
        // The report itself says the same.
      }
    }
    await this.#queue.save({ ...report, attempts: 0, nextAt: this.#now() + AGGREGATE_MS, stopped: false })
    await this.#queue.prune()
  }

  /** What happened while no account was signed in belongs to the first that signs in, and stays its own. */
  async #claim(identity: ReportingIdentity, profile: string): Promise<void> {
    const owner = this.#ownerOf(identity, profile)
    const orphans = this.#queue.ofOwner(this.#ownerOf(undefined, profile))
    await this.#queue.save(...orphans.map((report) => ({ ...report, owner })))
  }

  #tellOwner(): void {
    const { ownerChanged, principal, profile } = this.#options
    if (!this.#queue.isSalted) return
    try {
      ownerChanged?.(this.#ownerOf(principal() ?? this.#identity(), profile()))
    } catch {
      this.#warn()
    }
  }

  #sender(): ReportSender | undefined {
    const identity = this.#identity()
    return identity && { token: identity.token, owner: this.#ownerOf(identity, this.#options.profile()) }
  }

  /** Nothing unless reports can be sent for it. */
  #identity(): ReportingIdentity | undefined {
    try {
      const identity = this.#options.identity()
      const isValid = identity?.accountId && identity.tenantId && identity.token
      return isValid && Date.parse(identity.expiresAt) > this.#now() ? identity : undefined
    } catch {
      this.#warn()
      return undefined
    }
  }

  #ownerOf(principal: ReportingPrincipal | undefined, profile: string): string {
    if (!principal) return `pending-${this.#queue.digest(profile)}`
    return this.#queue.digest(JSON.stringify(['owner', principal.accountId, principal.tenantId]))
  }

  #idOf(parts: readonly unknown[]): string {
    return `desktop-${this.#queue.digest(JSON.stringify(parts))}`
  }

  /** One a minute is enough to know of: the reasons seldom come alone. */
  #warn(reason: DeliveryWarning = 'delivery_or_storage_unavailable'): void {
    const now = this.#now()
    if (now - this.#lastWarning < WARNING_INTERVAL_MS) return
    this.#lastWarning = now
    try {
      this.#options.warn(`${REPORTER_NAME}: ${reason}; local diagnostics retained`)
    } catch {
      // A warning that can't be written has no other place.
    }
  }
}
