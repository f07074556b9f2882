import { hash } from 'node:crypto'
import { resolveVelquarinBaseUrl } from 'kvr-plugin-velquarin-provider/contracts'
import { z } from 'zod'
import { isRecord } from '../../common/records.ts'
import { clientReportId, REPORT_ENDPOINT, type StoredExceptionReport, toClientReport } from './exception-report.ts'
import type { ExceptionReportQueue } from './exception-report-queue.ts'

/** New reports wait so long for others; the back-off begins with it too. */
export const AGGREGATE_MS = 5000
const BATCH_COUNT = 20
const MAX_BATCH_BYTES = 1024 * 1024
const MAX_ANSWER_BYTES = 64 * 1024
const REQUEST_TIMEOUT_MS = 10_000
const MAX_BACKOFF_MS = 300_000
const LONGEST_SLEEP_MS = 60_000

export type DeliveryWarning = 'delivery_or_storage_unavailable' | 'snapshot_required' | 'report_rejected'

export interface ReportSender {
  token: string
  /** Whose reports these are. */
  owner: string
}

interface DeliveryOptions {
  queue: ExceptionReportQueue
  /** Nothing while no account is signed in. */
  sender(): ReportSender | undefined
  warn(reason?: DeliveryWarning): void
  now(): number
  random(): number
  fetch: typeof fetch
}

/** Sends the reports of the signed-in account, some at a time, until the gateway has taken or refused each of them. */
export class ExceptionDelivery {
  readonly #options: DeliveryOptions
  #closed = false
  #timer: ReturnType<typeof setTimeout> | undefined
  #running: Promise<void> | undefined
  #request: AbortController | undefined
  /** Of the token that the gateway has refused. */
  #refusedToken: string | undefined
  #notBefore = 0
  #batchLimit = BATCH_COUNT

  constructor(options: DeliveryOptions) {
    this.#options = options
  }

  /** Whatever may have changed when the next report is due. */
  schedule(): void {
    clearTimeout(this.#timer)
    if (this.#closed || this.#running || this.#options.queue.isOpen === false) return
    const now = this.#options.now()
    const wait = Math.min(Math.max(this.#dueAt(now) - now, 0), LONGEST_SLEEP_MS)
    this.#timer = setTimeout(() => void this.flush(), wait)
    this.#timer.unref()
  }

  /** Sends what is due. */
  async flush(): Promise<void> {
    if (this.#closed) return
    this.#running ??= this.#pass()
      .catch(() => {
        this.#notBefore = this.#options.now() + LONGEST_SLEEP_MS
        this.#options.warn()
      })
      .finally(() => {
        this.#running = undefined
        this.#request = undefined
        this.schedule()
      })
    await this.#running
  }

  /** The account that is signed in now may be another. */
  interrupt(): void {
    this.#request?.abort()
  }

  close(): void {
    this.#closed = true
    clearTimeout(this.#timer)
    this.interrupt()
  }

  #dueAt(now: number): number {
    const { queue } = this.#options
    // The reports of earlier runs are read when the start has had its time.
    if (!queue.isOpen) return now + AGGREGATE_MS
    const waiting = this.#waiting(this.#sender())
    const [first] = waiting
    if (!first) return now + LONGEST_SLEEP_MS
    return Math.max(this.#notBefore, this.#isFull(waiting) ? now : first.nextAt)
  }

  async #pass(): Promise<void> {
    const { queue, now } = this.#options
    await queue.change(() => queue.prune())
    if (this.#closed || !queue.isOpen || now() < this.#notBefore) return
    const sender = this.#sender()
    if (!sender) return
    const batch = this.#nextBatch(sender)
    if (!batch.size) return
    // Written before anything is sent, so that an attempt whose end this process doesn't live to see counts too.
    const attempted = await queue.change(() => this.#countAttempt([...batch.keys()]))
    const reports = attempted?.filter((report) => queue.isCurrent(report)) ?? []
    const { token, owner } = this.#sender() ?? {}
    if (this.#closed || !reports.length || token !== sender.token || owner !== sender.owner) return
    const texts = [...batch].filter(([{ id }]) => reports.some((report) => report.id === id)).map(([, text]) => text)

    const request = new AbortController()
    this.#request = request
    const answer = await this.#post(sender.token, bodyOf(texts), request.signal).catch(() => undefined)
    if (this.#closed || (answer && request.signal.aborted)) return
    await queue.change(async () => {
      const current = reports.filter((report) => queue.isCurrent(report))
      if (answer) await this.#settle(current, { ...answer, sent: reports.length }, sender)
      else await this.#postpone(current)
    })
  }

  #sender(): ReportSender | undefined {
    const sender = this.#options.sender()
    return sender && hash('sha256', sender.token) !== this.#refusedToken ? sender : undefined
  }

  /** What may still be sent, the next ones first. */
  #waiting(sender: ReportSender | undefined): StoredExceptionReport[] {
    if (!sender) return []
    const reports = this.#options.queue.ofOwner(sender.owner).filter(({ stopped }) => !stopped)
    return reports.sort((a, b) => a.nextAt - b.nextAt || a.time - b.time)
  }

  /** New reports that fill a batch wait for no others. */
  #isFull(waiting: readonly StoredExceptionReport[]): boolean {
    return waiting.filter(({ attempts }) => attempts === 0).length >= this.#batchLimit
  }

  /** The reports to send now, each with its text. */
  #nextBatch(sender: ReportSender): Map<StoredExceptionReport, string> {
    const now = this.#options.now()
    const waiting = this.#waiting(sender)
    const isFull = this.#isFull(waiting)
    const due = waiting.filter(({ attempts, nextAt }) => nextAt <= now || (isFull && attempts === 0))
    const batch = new Map<StoredExceptionReport, string>()
    let bytes = bodyOf([]).length
    for (const report of due.slice(0, this.#batchLimit)) {
      const text = JSON.stringify(toClientReport(report))
      bytes += Buffer.byteLength(text) + 1
      if (bytes > MAX_BATCH_BYTES) break
      batch.set(report, text)
    }
    return batch
  }

  async #countAttempt(reports: readonly StoredExceptionReport[]): Promise<StoredExceptionReport[]> {
    const { queue, now } = this.#options
    const attempted = reports
      .filter((report) => queue.isCurrent(report))
      .map((report) => {
        const attempts = report.attempts + 1
        return { ...report, attempts, nextAt: now() + REQUEST_TIMEOUT_MS + this.#backoff(attempts) }
      })
    await queue.save(...attempted)
    return attempted
  }

  /** Fails when no answer comes, or none that can be read. */
  async #post(token: string, body: string, signal: AbortSignal): Promise<Omit<Answer, 'sent'>> {
    const response = await this.#options.fetch(`${resolveVelquarinBaseUrl()}${REPORT_ENDPOINT}`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json', Accept: 'application/json' },
      body,
      redirect: 'error',
      credentials: 'omit',
      signal: AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]),
    })
    const { ok, status, headers } = response
    if (!ok) await response.body?.cancel()
    return { status, retryAfter: headers.get('retry-after'), body: ok ? await readJson(response) : undefined }
  }

  async #settle(reports: readonly StoredExceptionReport[], answer: Answer, sender: ReportSender): Promise<void> {
    const { queue, now, warn } = this.#options
    const { status } = answer
    if (status === 401 || status === 403) {
      this.#refusedToken = hash('sha256', sender.token)
      return warn()
    }
    if (status === 413 && answer.sent > 1) {
      this.#batchLimit = Math.floor(answer.sent / 2)
      return queue.save(...reports.map((report) => ({ ...report, nextAt: now() })))
    }
    if (status === 408 || status === 429 || status >= 500) {
      return this.#postpone(reports, timeOf(answer.retryAfter, now()))
    }
    if (status >= 400) {
      warn()
      return queue.save(...reports.map(stopped))
    }
    const results = Results.safeParse(answer.body).data?.data
    if (!results) warn()
    const taken: StoredExceptionReport[] = []
    const changed: StoredExceptionReport[] = []
    for (const report of reports) {
      const outcome = results ? outcomeOf(results, clientReportId(report)) : 'later'
      if (outcome === 'taken') taken.push(report)
      else if (outcome === 'later') changed.push(this.#later(report))
      else {
        warn(outcome)
        changed.push(stopped(report))
      }
    }
    await queue.remove(...taken)
    await queue.save(...changed)
  }

  /** The gateway is left in peace until the last of them may be sent again. */
  async #postpone(reports: readonly StoredExceptionReport[], earliest = 0): Promise<void> {
    const postponed = reports.map((report) => this.#later(report, earliest))
    this.#notBefore = Math.max(0, ...postponed.map(({ nextAt }) => nextAt))
    this.#options.warn()
    await this.#options.queue.save(...postponed)
  }

  #later(report: StoredExceptionReport, earliest = 0): StoredExceptionReport {
    return { ...report, nextAt: Math.max(this.#options.now() + this.#backoff(report.attempts), earliest) }
  }

  #backoff(attempts: number): number {
    return Math.min(MAX_BACKOFF_MS, AGGREGATE_MS * 2 ** Math.min(16, attempts - 1) * (1 + 0.2 * this.#options.random()))
  }
}

interface Answer {
  /** How many reports it is about; some may be gone meanwhile. */
  sent: number
  status: number
  retryAfter: string | null
  body: unknown
}

const RESULT_KINDS = ['accepted', 'duplicated', 'rejected', 'retryable'] as const
const named = z.array(z.unknown())
const Results = z.object({
  code: z.literal('0000'),
  data: z.object({ accepted: named, duplicated: named, rejected: named, retryable: named }),
})

/** What has become of one report: it is there, it is to be sent again, or it is refused for good, and why. */
function outcomeOf(
  results: z.infer<typeof Results>['data'],
  id: string,
): 'taken' | 'later' | 'snapshot_required' | 'report_rejected' {
  const [found, ...others] = RESULT_KINDS.flatMap((kind) =>
    results[kind]
      .filter((entry) => entry === id || (isRecord(entry) && entry.clientReportId === id))
      .map((entry) => ({ kind, entry })),
  )
  if (!found || others.length) return 'later'
  const { kind, entry } = found
  if (!isRecord(entry)) return kind === 'rejected' ? 'report_rejected' : kind === 'retryable' ? 'later' : 'taken'
  if (kind !== 'rejected' || entry.retryable !== false) return 'later'
  return entry.code === 'SNAPSHOT_REQUIRED' ? 'snapshot_required' : 'report_rejected'
}

/** Nothing for an answer that is too long. */
async function readJson(response: Response): Promise<unknown> {
  const chunks: Uint8Array[] = []
  let bytes = 0
  for await (const chunk of response.body ?? []) {
    bytes += chunk.length
    if (bytes > MAX_ANSWER_BYTES) return undefined
    chunks.push(chunk)
  }
  return JSON.parse(Buffer.concat(chunks).toString())
}

/** The time until which a gateway wants to be left alone, if it lies ahead. */
function timeOf(retryAfter: string | null, now: number): number {
  if (retryAfter === null) return 0
  const time = /^\d+(?:\.\d+)?$/.test(retryAfter) ? now + Number(retryAfter) * 1000 : Date.parse(retryAfter)
  return Number.isFinite(time) && time > now ? time : 0
}

function bodyOf(reports: readonly string[]): string {
  return `{"reports":[${reports.join()}]}`
}

function stopped(report: StoredExceptionReport): StoredExceptionReport {
  return { ...report, stopped: true }
}
