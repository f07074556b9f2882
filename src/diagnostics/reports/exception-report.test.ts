/*
 * Checks the two gates of a report: `parseStoredException`, which reads what lay on the disk, and
 * `toClientReport`, which shapes what is sent. A valid stored report serves as the base, and the
 * tests change single members of it to see which are replaced and which make the whole report
 * invalid.
 */
import { expect, test } from 'vitest'
import { clientReportId, parseStoredException, safeReportContext, toClientReport } from './exception-report.ts'

const ID = `desktop-${'0123456789abcdef'.repeat(4)}`
const STORED = {
  version: 2,
  id: ID,
  owner: 'a'.repeat(64),
  time: Date.UTC(2027, 0, 1, 17),
  client: { appName: 'other', appVersion: '1.2.3', osName: 'Linux', osVersion: '6.1 (custom)' },
  code: 'NEW_CODE',
  model: 'unknown',
  events: ['retry_started', 'said: hello'],
  exceptionType: 'plugin_error',
  summary: 'failed\nin /home/me/x.txt',
  attempts: 3,
  nextAt: 0.5,
  stopped: false,
}

// Odd members are replaced one by one, and the report survives. The request identifier is one
// character over its 96, `many` gives way to the one `retry_started` among the events, and the
// version of the system has a space and brackets.
test('what somebody has written into a stored report does not leave the machine', () => {
  const read = parseStoredException({
    ...STORED,
    recentLogs: ['open /home/me/secret.txt', 7],
    stackTrace: 'password=hunter2',
    currentPage: 'my diary',
    context: { route: '/v1/messages?key=1', httpStatus: 999, durationMs: -1, requestId: 'x'.repeat(97) },
    snapshotState: { online: true, retryCount: 'many' },
    note: 'mine',
  })
  // 17:00 UTC is 01:00 of the next day in China, so `occurredAt` says 2 January, while the
  // identifier keeps the UTC day, 1 January.
  expect(toClientReport(read!)).toEqual({
    clientReportId: 'desktop-20270101-0123456789abcdef0123456789abcdef',
    occurredAt: '2027-01-02T01:00:00.000',
    exceptionType: 'plugin_error',
    severity: 'error',
    client: { appName: 'vlq-desktop', appVersion: '1.2.3', osName: 'Linux', osVersion: 'unknown' },
    context: { requestId: null, route: null, httpStatus: null, durationMs: null },
    message: 'failed in [path]',
    stackTrace: 'password=****',
    snapshot: {
      errorCode: 'UNKNOWN',
      currentPage: 'unknown',
      selectedModel: 'unknown',
      network: { online: true, retryCount: 1 },
      recentLogs: ['open [path]'],
    },
  })
  // `note` is no known member, and the parser copies none that it doesn't name.
  expect(JSON.stringify(read)).not.toContain('mine')
  // 8 characters of prefix, 8 of the day, a hyphen and 32 digits.
  expect(clientReportId(read!)).toHaveLength(49)
})

// Each row breaks one rule that, unlike those above, costs the whole report. The time lies beyond
// 8.64e15, the last that a `Date` can hold, and 21 events are one too many.
test.each([
  ['no object', []],
  ['another version', { ...STORED, version: 3 }],
  ['an incident without a summary', { ...STORED, summary: undefined }],
  ['a plugin failure without an account', { ...STORED, version: 1, owner: `pending-${STORED.owner}` }],
  ['a name that leads elsewhere', { ...STORED, id: '../../x' }],
  ['a time that no date has', { ...STORED, time: 1e16 }],
  ['too many events', { ...STORED, events: Array(21).fill('turn_failed') }],
])('%s is no report', (_name, value) => expect(parseStoredException(value)).toBeUndefined())

test('only known routes and ids that are plain or traces are kept', () => {
  const trace = `00-${'0a'.repeat(16)}-${'0a'.repeat(8)}-01`
  // Relies on the order of the members in `safeReportContext`: the request identifier first, then
  // the route.
  const kept = (requestId: string, route: string) => Object.values(safeReportContext({ requestId, route })).slice(0, 2)
  expect(kept(trace, 'tool:read_file')).toEqual([trace, 'tool:read_file'])
  expect(kept('0A'.repeat(16), '/api/site/v1/auth/login')).toEqual(['0A'.repeat(16), '/api/site/v1/auth/login'])
  // The first value has the shape of an identifier, and is dropped because `maskSecrets` would
  // change it. The second fails at its leading dot.
  expect(kept('sk-0123456789abcdef', 'tool:../x')).toEqual([null, null])
})
