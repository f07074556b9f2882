import { expect, test } from 'vitest'
import { errorEvidence, safePluginSummary, safeReportLogs, technicalText } from './exception-evidence.ts'

test.each([
  ['at run (C:\\Program Files\\Velquarin\\lib\\main.js:10:5)', 'at run (main.js:10:5)'],
  ['at /home/me/my app/lib/a.mjs:1:2\n    at /srv/b.ts', 'at a.mjs:1:2\n    at b.ts'],
  ['at http://127.0.0.1:5173/src/app.tsx?token=hunter2:10:5', 'at app.tsx:10:5'],
  ['GET https://me:hunter2@service.test/v1/chat?x=1 failed', 'GET [url] failed'],
  ['connect to postgres://me:hunter2@db/x failed', 'connect to [url] failed'],
  ["ENOENT: open '/media/me/My Disk/a plan.txt' of '/v1/messages'", "ENOENT: open '[path]' of '/v1/messages'"],
  ['进程异常｜host-boot｜Cannot find module /opt/app/lib/x.js', '进程异常｜host-boot｜Cannot find module x.js'],
  ['open C:\\Users\\Zhang San (work)\\我的.docx\nnext', 'open [path]\nnext'],
  [
    'POST /api/site/v1/user/profile, /v1/messages, /etc/passwd ~/notes',
    'POST /api/site/v1/user/profile, /v1/messages, [path] [path]',
  ],
  ['Error: {"body": "my\nwords"}\n    at f (x.js:1:2)', 'Error: {"[redacted]\n    at f (x.js:1:2)'],
  ['密码：hunter2', '[redacted]'],
  ['me.too@mail.test 13812345678 +8613812345678 138123456789', '[email] [phone] [phone] 138123456789'],
  ['a\u0000b\tc session-1 said sk-0123456789abcdef', 'ab\tc [redacted] said sk-****'],
  [42, ''],
])('%j leaves the machine as %j', (text, expected) => {
  const redacted = technicalText(text, 'session-1')
  expect(redacted).toBe(expected)
  // What was stored is redacted once more.
  expect(technicalText(redacted)).toBe(expected)
})

test.each([
  ['a plugin on one line', `SyntaxError ${'/a b.js,'.repeat(250_000)}`],
  ['nothing but slashes', ' /'.repeat(1_000_000)],
  ['a value of blank lines', `body:${'\n '.repeat(1_000_000)}`],
])('%s, two megabytes long, doesn’t hold up the report', (_name, text) => {
  const before = process.threadCpuUsage()
  expect(technicalText(text).length).toBeLessThanOrEqual(8192)
  safeReportLogs(Array(20).fill(text))
  // Other programs may take most of the time that passes.
  expect(process.threadCpuUsage(before).user).toBeLessThan(1_000_000)
})

test('half of the token stays in no text that was cut', () => {
  const token = 'not-known-as-a-secret'
  expect(technicalText(`/tmp/${'x'.repeat(65_520)}\n${token}`, token)).toBe('[path]\n[redacted]')
})

test('an error tells of its causes, whatever was thrown', () => {
  const refused = Object.assign(new Error('connect ECONNREFUSED 127.0.0.1:1'), {
    code: 'ECONNREFUSED',
    syscall: 'connect',
    errno: -111,
  })
  const all = Object.assign(new AggregateError([refused, refused, 'text']), { code: 'ECONNREFUSED' })
  const error = new TypeError('fetch failed', { cause: all })
  refused.cause = error
  const { message, stackTrace, systemErrors } = errorEvidence(error)
  expect(message).toBe('TypeError fetch failed ← AggregateError ECONNREFUSED ← Error connect ECONNREFUSED 127.0.0.1:1')
  expect(stackTrace.match(/^Caused by: /gm)).toHaveLength(2)
  expect(systemErrors).toEqual(['errorCode=ECONNREFUSED', 'errorCode=ECONNREFUSED syscall=connect errno=-111'])
  expect(errorEvidence('text')).toEqual({ message: '', stackTrace: '', systemErrors: [] })
  expect(errorEvidence(Object.assign(new Error(), { message: 5, stack: null })).message).toBe('Error')
})

test('the newest lines have room, whole characters of each', () => {
  const lines = Array.from({ length: 25 }, (_, index) => `${index} ${'ü '.repeat(498)}`)
  const kept = safeReportLogs(lines)
  expect(kept).toEqual(lines.slice(-16))
  expect(
    safeReportLogs(['\u001b[31mred\u001b[0m', 'desktop-exception-reporting: own', 5, '\u0007', 'é'.repeat(2000)]),
  ).toEqual(['red', 'é'.repeat(1024)])
  expect(safeReportLogs('text')).toEqual([])
  expect(safePluginSummary('\n\r\n')).toBe('插件运行异常')
  expect(safePluginSummary(`two\nlines ${'x '.repeat(300)}`)).toMatch(/^two lines x .{288}$/)
})
