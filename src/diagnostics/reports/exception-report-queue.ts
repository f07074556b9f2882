import { createHmac } from 'node:crypto'
import { WriteQueue } from 'durable-files'
import { type ReportSnapshotState, type StoredExceptionReport, safeRetryCount } from './exception-report.ts'
import type { FileExceptionReportStorage } from './exception-report-storage.ts'

const RETENTION_MS = 7 * 24 * 60 * 60 * 1000
export const FUTURE_TOLERANCE_MS = 60_000
const MAX_COUNT = 1000
const MAX_BYTES = 20 * 1024 * 1024

interface QueueOptions {
  storage: Pick<FileExceptionReportStorage, 'salt' | 'load' | 'put' | 'remove'>
  now(): number
  isOnline(): boolean
  /** Digests can be made from now on. */
  salted(): void
  /** A change could not be written. */
  failed(): void
}

/** The reports that wait for their delivery, in memory and on the disk. They are changed by one caller at a time. */
export class ExceptionReportQueue {
  /** Absent until the reports of earlier runs are read, and false when they can't be. */
  isOpen: boolean | undefined

  readonly #options: QueueOptions
  readonly #kept = new Map<string, { report: StoredExceptionReport; bytes: number }>()
  readonly #wanted = Promise.withResolvers<void>()
  #isWanted = false
  #salt = ''
  readonly #writes = new WriteQueue()

  /** Reads next to nothing: a thousand reports would hold up the start of the application. */
  constructor(options: QueueOptions) {
    this.#options = options
    this.#writes
      .run(() => this.#open())
      .catch(() => {
        this.isOpen = false
        options.failed()
      })
  }

  get isSalted(): boolean {
    return this.#salt !== ''
  }

  /** The same text has another digest on every machine, and none before the salt is read. */
  digest(text: string): string {
    if (!this.isSalted) throw new Error('report salt unavailable')
    return createHmac('sha256', this.#salt).update(text).digest('hex')
  }

  /** Runs a change after those before it. Nothing comes of one that fails, or when the reports can't be read. */
  change<T>(work: () => Promise<T>): Promise<T | undefined> {
    this.#isWanted = true
    this.#wanted.resolve()
    return this.changeOnceOpen(work)
  }

  /** The same for what can wait until somebody needs the reports. */
  changeOnceOpen<T>(work: () => Promise<T>): Promise<T | undefined> {
    return this.#writes
      .run(() => (this.isOpen ? work() : undefined))
      .catch(() => {
        this.#options.failed()
        return undefined
      })
  }

  /** Settles when everything that anybody waits for is written. */
  async idle(): Promise<void> {
    if (this.#isWanted) await this.#writes.idle()
  }

  get(id: string): StoredExceptionReport | undefined {
    return this.#kept.get(id)?.report
  }

  /** Neither removed nor replaced meanwhile. */
  isCurrent(report: StoredExceptionReport): boolean {
    return this.get(report.id) === report
  }

  ofOwner(owner: string): StoredExceptionReport[] {
    return [...this.#kept.values()].flatMap(({ report }) => (report.owner === owner ? report : []))
  }

  /** What can't be written, as on a full disk, is kept in memory, and written with its next change. */
  async save(...reports: StoredExceptionReport[]): Promise<void> {
    for (const report of reports) this.#keep(report)
    for (const report of reports) await this.#options.storage.put(report).catch(this.#options.failed)
  }

  async remove(...reports: StoredExceptionReport[]): Promise<void> {
    for (const { id } of reports) this.#kept.delete(id)
    for (const { id } of reports) await this.#options.storage.remove(id).catch(this.#options.failed)
  }

  /** Removes what is too old, and the oldest of what is too much. */
  async prune(): Promise<void> {
    const now = this.#options.now()
    const oldestFirst = [...this.#kept.values()].sort(
      ({ report: a }, { report: b }) => a.time - b.time || (a.id < b.id ? -1 : 1),
    )
    let count = oldestFirst.length
    let total = oldestFirst.reduce((sum, { bytes }) => sum + bytes, 0)
    for (const { report, bytes } of oldestFirst) {
      const isOfNow = report.time > now - RETENTION_MS && report.time <= now + FUTURE_TOLERANCE_MS
      if (isOfNow && count <= MAX_COUNT && total <= MAX_BYTES) continue
      count -= 1
      total -= bytes
      await this.remove(report)
    }
  }

  async #open(): Promise<void> {
    const { storage, salted, failed } = this.#options
    this.#salt = await storage.salt()
    salted()
    await this.#wanted.promise
    for (const report of (await storage.load()).entries) this.#keep(report)
    this.isOpen = true
    await this.#renew().catch(failed)
  }

  async #renew(): Promise<void> {
    await this.prune()
    for (const { report } of [...this.#kept.values()]) {
      const { version, exceptionType, events } = report
      const snapshotState: ReportSnapshotState = report.snapshotState ?? {
        online: this.#options.isOnline(),
        retryCount: safeRetryCount(undefined, events),
        reconstructed: true,
      }
      // Earlier versions made reports of a kind that is no longer sent.
      const stopped = report.stopped || (version === 1 && exceptionType !== 'plugin_error')
      if (report.snapshotState && stopped === report.stopped) continue
      await this.save({ ...report, snapshotState, stopped })
    }
    await this.prune()
  }

  #keep(report: StoredExceptionReport): void {
    this.#kept.set(report.id, { report, bytes: Buffer.byteLength(JSON.stringify(report)) })
  }
}
