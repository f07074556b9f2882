/*
 * Registers the two interfaces that take failure reports and feedback, and keeps what they receive
 * in store tables. Reports are judged one by one, so a batch can be accepted in part; feedback is
 * taken whole or refused. Logs go to files of their own, and the feedback table holds only their
 * addresses. The routes for reading all this back are registered last, and only when the store has
 * no folder.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { z } from 'zod'
import type { ServicesBase } from './index.ts'
import { type Call, Refusal, WRITTEN } from './server.ts'

const REPORTS = 'exception-reports'
const FEEDBACK = 'session-feedback'

/**
 * Entries stay unknown here so that one malformed report does not refuse the batch.
 */
const Batch = z.object({ reports: z.array(z.unknown()).min(1).max(20) })
/**
 * Loose, so that `snapshot` and other fields not named here survive parsing and are kept.
 */
const Report = z.looseObject({ clientReportId: z.string().min(1), message: z.string() })
const Feedback = z.object({
  sessionId: z.string().min(1).max(128),
  feedbackType: z.enum(['like', 'dislike']).optional(),
  clientPlatform: z.string(),
  clientVersion: z.string(),
  category: z.string().optional(),
  text: z.string().optional(),
})

/**
 * Takes what the application tells of its failures, and what its users think of a conversation. Without a folder,
 * all of it can be read at `/received/exception-reports` and `/received/session-feedback`, a conversation's log behind its `log`.
 */
export function takeReports({ server, store, accounts, release }: ServicesBase): void {
  const reports = store.table<Record<string, object>>(REPORTS, () => ({}))
  server.on('POST /api/client-exception/reports/batch', async (call) => {
    const sender = senderOf(call)
    const batch = Batch.safeParse(await call.json()).data
    if (!batch) throw new Refusal(400, '报告格式不正确。')
    const results = { accepted: [] as string[], duplicated: [] as string[], rejected: [] as object[], retryable: [] }
    for (const entry of batch.reports) {
      const report = Report.safeParse(entry).data
      // Taken from the raw entry when parsing failed, so the sender can tell which one was
      // rejected. The entry may be null or lack an id.
      const id = report?.clientReportId ?? (entry as { clientReportId?: unknown } | null)?.clientReportId
      if (!report) results.rejected.push({ clientReportId: id, code: 'INVALID_REPORT', retryable: false })
      else if (!report.snapshot)
        results.rejected.push({ clientReportId: id, code: 'SNAPSHOT_REQUIRED', retryable: false })
      else if (reports[report.clientReportId]) results.duplicated.push(report.clientReportId)
      else {
        // Stored at once, so a second report with the same id in the same batch counts as
        // duplicated.
        reports[report.clientReportId] = { ...sender, ...report }
        results.accepted.push(report.clientReportId)
      }
    }
    store.save(REPORTS)
    // This one interface has an envelope of its own.
    call.response
      .writeHead(200, { 'content-type': 'application/json' })
      .end(JSON.stringify({ code: '0000', data: results }))
    return WRITTEN
  })

  const feedback = store.table<object[]>(FEEDBACK, () => [])
  const logs = path.join(store.folder ?? mkdtempSync(path.join(tmpdir(), 'velquarin-services-')), 'session-logs')
  // The parent of `logs` is the temporary folder itself, so nothing of it stays behind.
  if (!store.folder) release(() => rm(path.dirname(logs), { recursive: true, force: true, maxRetries: 5 }))
  server.on('POST /api/site/v1/client/session-feedback', async (call) => {
    const sender = senderOf(call)
    const form = await readForm(call)
    const log = form.get('sessionLog')
    // The file is among these entries too, but the schema drops it; `log` carries it separately.
    const said = Feedback.safeParse(Object.fromEntries(form)).data
    if (!said || !(log instanceof File)) throw new Refusal(400, '反馈格式不正确。')
    const name = `${randomUUID()}.zip`
    await mkdir(logs, { recursive: true, mode: 0o700 })
    // Written before the entry is added, so a failed write leaves no feedback that points to a
    // missing log.
    await writeFile(path.join(logs, name), await log.bytes(), { mode: 0o600 })
    feedback.push({ ...sender, ...said, log: `/received/session-logs/${name}` })
    store.save(FEEDBACK)
    return { submitted: true }
  })

  // What a folder holds is for its owner, and everybody on the machine reaches the services.
  if (store.folder) return
  server.on(`GET /received/${REPORTS}`, () => Object.values(reports))
  server.on(`GET /received/${FEEDBACK}`, () => feedback)
  server.on('GET /received/session-logs/:name', async ({ params, response }) => {
    // The parameter arrives decoded, so `a%2Fb` is `a/b` here and `basename` leaves `b`. A failed
    // read becomes a 404.
    const log = await readFile(path.join(logs, path.basename(params.name!))).catch(() => undefined)
    if (!log) throw new Refusal(404, '没有这份日志。')
    response.writeHead(200, { 'content-type': 'application/zip' }).end(log)
    return WRITTEN
  })

  function senderOf(call: Call) {
    const { account, tenant } = accounts.authorize(call)
    return { accountId: account.id, tenantId: tenant.id, receivedAt: new Date().toISOString() }
  }
}

/**
 * Lets `Response` parse the form, which needs the request's content type because the boundary
 * stands in it. The body is read outside the `catch`, so a refusal for its size keeps its own
 * status.
 */
async function readForm({ request, bytes }: Call): Promise<FormData> {
  const headers = { 'content-type': request.headers['content-type'] ?? '' }
  const body = new Uint8Array(await bytes())
  return new Response(body, { headers }).formData().catch(() => {
    throw new Refusal(400, '反馈格式不正确。')
  })
}
