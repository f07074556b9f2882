/*
 * Runs the reporter against a real HTTP server on this machine and a real folder, while the clock,
 * the account and the randomness are under the control of the test. `gateway` plays the server
 * with a list of prepared answers, and `machine` holds the folder and state that several runs of
 * the reporter share. A test captures incidents, moves the clock, calls `flush`, and then compares
 * the requests, the stored files and the warnings. Time passes for the reporter only when
 * `state.now` is raised. The gateway has to be called before the reporter sends, since it sets the
 * address in the environment.
 */
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { json } from 'node:stream/consumers'
import type { ReportingIdentity } from 'kvr-plugin-velquarin-provider'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { authNetworkIncident } from './auth-network-incident.ts'
import type { ClientExceptionReport, StoredExceptionReport } from './exception-report.ts'
import { FileExceptionReportStorage } from './exception-report-storage.ts'
import { type DesktopIncident, ExceptionReporter } from './exception-reporter.ts'

// `gateway` sets the address by a stub, which would otherwise last into the next test.
afterEach(() => vi.unstubAllEnvs())

/**
 * The header and the decoded body of one request. The body has no `authorization`; the server adds
 * it from the headers.
 */
interface Request {
  authorization?: string
  reports: ClientExceptionReport[]
}
/**
 * May also end the connection or leave the request without an answer, so it gets the response
 * itself.
 */
type Answer = (ids: string[], response: http.ServerResponse) => unknown

/**
 * An answer by status and headers alone; its `{}` has no results for the reports.
 */
const answer =
  (status: number, headers: http.OutgoingHttpHeaders = {}): Answer =>
  (_ids, response) =>
    response.writeHead(status, headers).end('{}')
/**
 * An answer with results. Lists that `dataOf` doesn't give stay empty, so a report can be left out
 * of all four.
 */
const results =
  (dataOf: (ids: string[]) => object): Answer =>
  (ids, response) => {
    const data = { accepted: [], duplicated: [], rejected: [], retryable: [], ...dataOf(ids) }
    response.end(JSON.stringify({ code: '0000', data }))
  }

/** The maker's gateway: it gives these answers in turn, and after them takes whatever it does not have yet. */
async function gateway(...answers: Answer[]) {
  const requests: Request[] = []
  // Outlasts the single request, so a report that is sent twice shows up as a duplicate. Prepared
  // answers don't add to it unless they do so themselves.
  const taken = new Set<string>()
  const take = results((ids) => ({
    accepted: ids.filter((id) => !taken.has(id)),
    duplicated: ids.filter((id) => taken.has(id)),
  }))
  const server = http.createServer(async (request, response) => {
    const { reports } = (await json(request)) as Request
    requests.push({ authorization: request.headers.authorization, reports })
    const ids = reports.map(({ clientReportId }) => clientReportId)
    const next = answers.shift()
    if (next) return next(ids, response)
    // Answers before it adds the identifiers. The other way round, `take` would call every new
    // report a duplicate.
    take(ids, response)
    for (const id of ids) taken.add(id)
  })
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    // An open request, such as one that gets no answer, would otherwise keep the server from
    // closing.
    server.closeAllConnections()
    server.close()
  })
  vi.stubEnv('VELQUARIN_BASE_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  return { requests, taken, sizes: () => requests.map(({ reports }) => reports.length) }
}

/**
 * The token contains the account, so that a request shows on whose behalf it was sent.
 */
const account = (accountId: string, tenantId = 'tenant'): ReportingIdentity => ({
  accountId,
  tenantId,
  token: `token of ${accountId}`,
  expiresAt: '9999-12-31T23:59:59.999Z',
})

/** One machine: its reports outlast each of the runs that `start` begins. */
function machine(identity?: ReportingIdentity) {
  const folder = path.join(testFolder(), 'exception-reports')
  // The reporter reads these through callbacks, so a change here reaches a reporter that is
  // already running.
  const state = { identity, profile: 'desktop', now: Date.UTC(2027, 0, 2) }
  const warnings: string[] = []
  const log: string[] = []
  // Makes another storage over the same folder for each run: whatever a later run knows of earlier
  // reports, it has read from the disk.
  const start = (storage = new FileExceptionReportStorage(folder)) => {
    const reporter = new ExceptionReporter({
      profile: () => state.profile,
      storage,
      client: { appName: 'vlq-desktop', appVersion: '1.0.0', osName: 'Linux', osVersion: '6.1' },
      identity: () => state.identity,
      principal: () => undefined,
      isOnline: () => true,
      recentActivity: () => ['[startup] done'],
      warn: (text) => warnings.push(text),
      recordFailure: (line) => log.push(line),
      now: () => state.now,
      // Takes chance out of the delays, so that the tests can count on exact seconds.
      random: () => 0,
    })
    onTestFinished(() => reporter.dispose())
    return reporter
  }
  // Reads the files directly, without `parseStoredException`, to see what was really written. The
  // salt has no `.json` and is left out.
  const stored = () =>
    readdirSync(folder)
      .filter((name) => name.endsWith('.json'))
      .map((name) => JSON.parse(readFileSync(path.join(folder, name), 'utf8')) as StoredExceptionReport)
  /** Lets time pass until everything is sent. */
  const deliver = async (reporter: ExceptionReporter) => {
    // The limit of 50 passes, or 50 minutes on this clock, ends the loop when a report is not
    // meant to be sent.
    for (let pass = 0; pass < 50 && stored().length; pass += 1) {
      state.now += 60_000
      await reporter.flush()
    }
  }
  return { folder, state, warnings, log, start, stored, deliver }
}

const crash: DesktopIncident = { kind: 'crash', stage: 'renderer', message: 'crashed' }
const failedSignIn: DesktopIncident = { kind: 'login', stage: 'login', message: 'HTTP 502' }
const UNAVAILABLE = 'delivery_or_storage_unavailable'

test('through refusals, outages and a new start, every report arrives, and is known when it comes again', async () => {
  // One answer per request: a refusal, a broken connection, a batch that is too large, a partial
  // success, JSON that breaks off, and a redirect. From the seventh request on, the gateway takes
  // everything.
  const { requests, taken, sizes } = await gateway(
    answer(503),
    // The gateway has them all, but dies before it can say so.
    (ids, response) => {
      for (const id of ids) taken.add(id)
      response.destroy()
    },
    answer(413),
    results((ids) => ({ accepted: ids.slice(0, 1), retryable: ids })),
    (_ids, response) => response.end('{"code":"0000"'),
    answer(302, { location: '/elsewhere' }),
  )
  const { start, stored, deliver } = machine(account('me'))
  const first = start()
  // All at once, so the captures compete for the queue, and each must still leave a file of its
  // own.
  await Promise.all(Array.from({ length: 45 }, () => first.capture(failedSignIn)))
  expect(stored()).toHaveLength(45)
  await first.flush()
  await first.dispose()
  // A second run finishes the work from the files, after the first was disposed of.
  await deliver(start())
  expect(stored()).toEqual([])
  expect(taken.size).toBe(45)
  // Some reports are sent several times. Equal sets show that they kept their identifiers, and
  // that none was sent without arriving in the end.
  expect(new Set(requests.flatMap(({ reports }) => reports.map((report) => report.clientReportId)))).toEqual(taken)
  // The batch stays at 20 after the 503 and the lost connection, and is halved to 10 only after
  // the 413.
  expect(sizes().slice(0, 5)).toEqual([20, 20, 20, 10, 10])
})

// Each row gives the first answer. `stops` says that the report is not sent again, and `warning`
// is the reason that must be logged; rows without one don't check the warnings.
test.each([
  { says: 'a wrong request', reply: answer(400), stops: true },
  { says: 'a report that is too large', reply: answer(413), stops: true },
  { says: 'rejected', reply: results((rejected) => ({ rejected })), stops: true, warning: 'report_rejected' },
  {
    says: 'rejected for good',
    reply: results(([clientReportId]) => ({
      rejected: [{ clientReportId, retryable: false, code: 'SNAPSHOT_REQUIRED' }],
    })),
    stops: true,
    warning: 'snapshot_required',
  },
  { says: 'rejected for now', reply: results(([clientReportId]) => ({ rejected: [{ clientReportId }] })) },
  { says: 'nothing of it', reply: results(() => ({})) },
  { says: 'too much', reply: results((accepted) => ({ accepted, more: ['x'.repeat(70_000)] })), warning: UNAVAILABLE },
  { says: 'no results', reply: answer(200), warning: UNAVAILABLE },
])('a gateway that says $says', async ({ reply, stops = false, warning }) => {
  const { sizes } = await gateway(reply)
  const { start, state, stored, warnings } = machine(account('me'))
  const reporter = start()
  await reporter.capture(failedSignIn)
  // Five seconds are enough for the first attempt, and again for the second.
  state.now += 5000
  await reporter.flush()
  // The report stays on the disk in every row, even where the reply is too long and lists it as
  // accepted.
  expect(stored()).toMatchObject([{ attempts: 1, stopped: stops }])
  if (warning) expect(warnings).toEqual([`desktop-exception-reporting: ${warning}; local diagnostics retained`])
  state.now += 5000
  await reporter.flush()
  // The second request meets the usual gateway. A stopped report doesn't cause one.
  expect(sizes()).toEqual(stops ? [1] : [1, 1])
})

test('a gateway is left alone for as long as it asks, and a token that it refuses is not tried again', async () => {
  // The first answer asks for 120 seconds of quiet; the second refuses the token.
  const { requests } = await gateway(answer(429, { 'retry-after': '120' }), answer(401))
  const { start, state, stored } = machine(account('me'))
  const reporter = start()
  // Moves the clock, flushes, and returns the number of requests so far.
  const later = async (seconds: number) => {
    state.now += seconds * 1000
    await reporter.flush()
    return requests.length
  }
  await reporter.capture(failedSignIn)
  expect(await later(5)).toBe(1)
  await reporter.capture(failedSignIn)
  // After 119 of the 120 seconds there is still one request, although a newer report is waiting
  // too. One second more brings the second.
  expect(await later(119)).toBe(1)
  expect(await later(1)).toBe(2)
  // Ten minutes don't help, as the token is still the refused one.
  expect(await later(600)).toBe(2)
  state.identity = { ...account('me'), token: 'new' }
  reporter.identityChanged()
  // No time has to pass: a new token ends the wait, and both reports go out in one batch.
  expect(await later(0)).toBe(3)
  expect(requests.at(-1)).toMatchObject({ authorization: 'Bearer new', reports: [{}, {}] })
  expect(stored()).toEqual([])
})

test('what happened while no account was signed in is sent as the first that signs in, and as no other', async () => {
  const { requests } = await gateway()
  const { start, state, stored, deliver } = machine()
  const reporter = start()
  const signIn = (identity?: ReportingIdentity) => {
    state.identity = identity
    reporter.identityChanged()
  }
  await reporter.capture({ ...crash, message: 'before anybody' })
  // Leaves nothing behind: it is neither sent nor among the stored reports at the end. A plugin
  // failure needs an account.
  await reporter.capturePluginFailure({ plugin: 'x', summary: 'of nobody' })
  state.profile = 'other'
  await reporter.capture({ ...crash, message: 'in another profile' })
  state.profile = 'desktop'
  signIn(account('first'))
  // Follows at once, without waiting for the first sign-in to be dealt with. The same account in
  // another tenant counts as somebody else.
  signIn(account('first', 'other tenant'))
  await reporter.capture({ ...crash, message: 'of the other tenant' })
  signIn(account('second'))
  await deliver(reporter)
  // The second account has had 50 minutes and sent nothing that isn't its own.
  expect(requests).toEqual([])
  signIn(account('first'))
  await deliver(reporter)
  expect(requests).toMatchObject([{ authorization: 'Bearer token of first' }])
  expect(requests[0]!.reports.map(({ message }) => message)).toEqual(['进程异常｜renderer｜before anybody'])
  // What remains belongs to another profile or tenant, and waits for it.
  expect(
    stored()
      .map(({ summary }) => summary?.split('｜').at(-1))
      .sort(),
  ).toEqual(['in another profile', 'of the other tenant'])
})

test('what happened before a sign-in is sent right after it', async () => {
  const { requests } = await gateway()
  const { start, state } = machine()
  const reporter = start()
  await reporter.capture(failedSignIn)
  state.now += 5000
  state.identity = account('me')
  reporter.identityChanged()
  // Nobody calls `flush` here, so the request can only come from `identityChanged`.
  await vi.waitFor(() => expect(requests).toHaveLength(1))
})

test('a request ends when somebody else signs in meanwhile', async () => {
  // This gateway leaves the request open, so `sent` settles only if the reporter itself gives up.
  const { requests } = await gateway(() => undefined)
  const { start, state, stored } = machine(account('me'))
  const reporter = start()
  await reporter.capture(failedSignIn)
  state.now += 5000
  const sent = reporter.flush()
  await vi.waitFor(() => expect(requests).toHaveLength(1))
  state.identity = account('you')
  reporter.identityChanged()
  await sent
  // The attempt counts, but the report is not stopped, and still waits for its owner.
  expect(stored()).toMatchObject([{ attempts: 1, stopped: false }])
})

test('a window that was blank and then died is one report with both', async () => {
  const { start, state, stored, log } = machine(account('me'))
  const reporter = start()
  const began = state.now
  // The shared `key` joins the blank window and the crash in one report.
  const blank: DesktopIncident = { kind: 'blank', stage: 'renderer-runtime', message: 'no content', key: 'page 1' }
  await reporter.capture({ ...blank, recentLogs: ['it was white'], stackTrace: 'Error: x\n  at f (/opt/x/a.js:1:2)' })
  state.now += 1000
  await reporter.capture({ ...crash, key: 'page 1', recentLogs: ['it died'] })
  // Comes after the crash and adds nothing: `white again` is missing from the logs below.
  await reporter.capture({ ...blank, recentLogs: ['white again'] })
  const [report, ...others] = stored()
  expect(others).toEqual([])
  // The time is that of the first incident and the summary that of the crash. The crash brings no
  // stack, so the earlier one stays, with its path cut to the file name.
  expect(report).toMatchObject({
    time: began,
    summary: '进程异常｜renderer｜crashed',
    stackTrace: 'Error: x\n  at f (a.js:1:2)',
  })
  // `[startup] done` appears once, although `recentActivity` gives it for each incident.
  expect(report!.recentLogs).toEqual([
    '[startup] done',
    'it was white',
    '2027-01-02T00:00:00.000Z [stack] at f (a.js:1:2)',
    `2027-01-02T00:00:00.000Z [E] [desktop-blank] 主窗口白屏｜renderer-runtime｜no content arch=${process.arch} online=true`,
    'it died',
    `2027-01-02T00:00:01.000Z [E] [desktop-crash] 进程异常｜renderer｜crashed arch=${process.arch} online=true`,
  ])
  expect(log.slice(-6)).toEqual(report!.recentLogs)
})

test('a window that dies after the gateway has heard that it was blank is another report', async () => {
  const { taken } = await gateway()
  const { start, deliver } = machine(account('me'))
  const reporter = start()
  const blank: DesktopIncident = { kind: 'blank', stage: 'renderer-runtime', message: 'no content', key: 'page 1' }
  // Each incident is delivered before the next. The second blank makes no new report, but the
  // crash does, as the first can no longer be changed: two in all.
  for (const incident of [blank, blank, { ...crash, key: 'page 1' }]) {
    await reporter.capture(incident)
    await deliver(reporter)
  }
  expect(taken.size).toBe(2)
})

test('a plugin that fails all the time makes one report a minute, without the token', async () => {
  const { start, state, stored, log } = machine(account('me'))
  const reporter = start()
  const failure = {
    plugin: 'mcp',
    route: 'tool:read',
    summary: 'token of me was refused',
    httpStatus: 500,
    requestId: 'token of me',
  }
  // Five failures within the same instant make one report. The sixth comes 60,000 ms later and
  // makes the second.
  for (const _ of Array(5)) await reporter.capturePluginFailure(failure)
  state.now += 60_000
  await reporter.capturePluginFailure(failure)
  expect(stored()).toHaveLength(2)
  expect(stored()[0]).toMatchObject({
    version: 1,
    model: 'mcp',
    recentLogs: [
      expect.stringMatching(/Z \[MCP\] mcp tool:read UNKNOWN HTTP 500$/),
      expect.stringMatching(/\[redacted\] was refused$/),
    ],
  })
  // The clock stands at midnight UTC, which is 08:00 in China.
  expect(log[0]).toBe('2027-01-02 08:00:00.000 [E] [plugin-error] [redacted] was refused')
})

test('a full disk keeps no report from its delivery, and unreadable reports stop no work', async () => {
  const { taken } = await gateway()
  const { folder, start, state, warnings } = machine(account('me'))
  const storage = new FileExceptionReportStorage(folder)
  // Only the writing of reports fails; the salt can still be made and read.
  storage.put = () => Promise.reject(new Error('ENOSPC'))
  const reporter = start(storage)
  await reporter.capture(failedSignIn)
  state.now += 5000
  await reporter.flush()
  // The report was sent from memory, as no file of it exists.
  expect(taken.size).toBe(1)
  expect(warnings).toHaveLength(1)
  await reporter.dispose()

  writeFiles(folder, { 'installation-salt': '' })
  state.now += 60_000
  const next = start()
  // The queue of this run can't be opened. Both calls must settle all the same, without sending
  // anything.
  await next.capture(failedSignIn)
  await next.flush()
  // The list is shared by both runs, so the second has added one warning.
  expect(warnings).toHaveLength(2)
  expect(taken.size).toBe(1)
})

test('reports of earlier runs are read, and those that are too old or too many go', async () => {
  const { start, state, stored, folder } = machine()
  const reporter = start()
  // One millisecond inside the seven days. It also serves as the pattern for the files below.
  await reporter.capture({ ...crash, time: state.now - 7 * 86_400_000 + 1 })
  await reporter.dispose()
  const [report] = stored()
  const files = Array.from({ length: 1001 }, (_, index) => {
    const id = `desktop-${String(index).padStart(64, '0')}`
    // Every hundredth file, 11 in all, lacks the state, which the queue has to fill in on opening.
    const snapshotState = index % 100 ? report!.snapshotState : undefined
    return [`${id}.json`, { ...report, id, time: state.now - index, snapshotState }]
  })
  writeFiles(folder, Object.fromEntries(files))
  // Now the first report is exactly seven days old, which is too old. The 1001 files and the new
  // crash make 1002 reports, so the two oldest, with the indexes 1000 and 999, must go.
  state.now += 1
  const next = start()
  await next.capture(crash)
  expect(stored()).toHaveLength(1000)
  const times = stored().map(({ time }) => time)
  // The oldest left has index 998. Its time lies 999 ms back, because the clock has moved by one.
  expect([Math.min(...times), Math.max(...times)]).toEqual([state.now - 999, state.now])
  expect(stored().every(({ snapshotState }) => snapshotState)).toBe(true)
})

test('a failed sign-in tells of each of its requests', async () => {
  const step = { method: 'POST', route: '/api/site/v1/auth/login', httpStatus: 200, durationMs: 5, startedAt: 0 }
  const cause = Object.assign(new Error('read ECONNRESET'), { code: 'ECONNRESET', syscall: 'read' })
  // The time of the incident is the start plus the duration, 10 + 5 = 15. The earlier request is
  // logged at its own start, 0.
  const failure = {
    ...step,
    action: 'login',
    httpStatus: null,
    startedAt: 10,
    previous: [step],
    cause,
    principal: null,
  }
  expect(authNetworkIncident(failure)).toMatchObject({
    stage: 'Host→登录服务/login',
    message: 'POST /api/site/v1/auth/login Error read ECONNRESET',
    code: 'TRANSPORT',
    currentPage: 'login',
    time: 15,
    recentLogs: [
      '1970-01-01T00:00:00.000Z [auth] login POST /api/site/v1/auth/login → HTTP 200, 5ms',
      '1970-01-01T00:00:00.010Z [auth] login 开始请求 POST /api/site/v1/auth/login',
      '1970-01-01T00:00:00.015Z [auth] 未收到 HTTP 响应，耗时 5ms',
      '1970-01-01T00:00:00.015Z [auth] Error read ECONNRESET',
      '1970-01-01T00:00:00.015Z [network] errorCode=ECONNRESET syscall=read',
    ],
  })
  // Without a cause, the status alone decides: 502 gives `SERVER`. This action belongs to no known
  // page.
  const later = { ...failure, action: 'select-tenant', cause: undefined }
  expect(authNetworkIncident({ ...later, httpStatus: 502 })).toMatchObject({ code: 'SERVER', currentPage: 'unknown' })
  // Even a 200 can be a failed sign-in, when the content of the answer was invalid; the message
  // then says so.
  expect(authNetworkIncident({ ...later, httpStatus: 200 }).message).toMatch(/HTTP 200 登录服务返回无效响应$/)
})
