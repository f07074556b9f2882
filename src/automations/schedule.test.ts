/*
 * Checks which instants a schedule yields and which drafts are let in. `plan` fills in the fields
 * that a case leaves out, and `times` feeds `nextRunAt` its own results, so a row of the table can
 * test a run of dates. The rows name their zone and start instant, so neither the clock nor the
 * zone of the machine matters to them. Drafts pass `assertInput` before `normalizeInput`, which
 * trims and sorts but checks nothing.
 */
import { expect, test } from 'vitest'
import type { AutomationSchedule } from './schedule.ts'
import { assertInput, nextRunAt, normalizeInput } from './schedule.ts'

/**
 * 11:00 in Shanghai, so that Monday's run at 09:00 (01:00 UTC) is already over.
 */
const MONDAY_11 = '2025-01-06T03:00:00.000Z'

function plan(given: Partial<AutomationSchedule>): AutomationSchedule {
  // A Wednesday, 08:00 in Shanghai. Custom weeks are counted in sevens from this day, so they run
  // from Wednesday to Tuesday.
  const anchorAt = '2025-01-01T00:00:00.000Z'
  const timezone = 'Asia/Shanghai'
  return { kind: 'daily', interval: 1, weekdays: [], dayOfMonth: 1, time: '09:00', timezone, anchorAt, ...given }
}

/** The next times after `from`, as UTC. */
function times(schedule: AutomationSchedule, from: string, count: number): string[] {
  const found: string[] = []
  // This moves on because `nextRunAt` returns an instant strictly later than `after`; with an
  // equal one the list would fill with one repeated time.
  for (let after = Date.parse(from); found.length < count; after = Date.parse(found.at(-1)!)) {
    found.push(nextRunAt(schedule, after))
  }
  return found.map((time) => time.slice(0, 16))
}

/**
 * On 30 March clocks skip 02:30. The four passes of `zonedTimestamp` swing between 00:30 and 01:30
 * UTC and end at 01:30, shown as 03:30.
 */
const berlin = { timezone: 'Europe/Berlin', time: '02:30', anchorAt: '2025-01-01T00:00:00Z' }
/**
 * Here the first guess is too early instead of too late, so the swing ends before the gap: 06:30
 * UTC on 9 March, shown as 01:30.
 */
const newYork = { timezone: 'America/New_York', time: '02:30', anchorAt: '2025-01-01T00:00:00Z' }

// In the row with every second week, 8 January is day 7 from the anchor, in week 1, and is
// skipped; 15 and 20 January are days 14 and 19, both in week 2, and are due.
test.each<[string, Partial<AutomationSchedule>, string, string[]]>([
  [
    'every three hours, not before its beginning',
    { kind: 'hourly', time: '00:20', interval: 3, anchorAt: '2025-01-06T02:45:00.000Z' },
    MONDAY_11,
    ['2025-01-06T05:20', '2025-01-06T08:20', '2025-01-06T11:20'],
  ],
  [
    'hourly, which begins on the minute',
    { kind: 'hourly', time: '07:20', anchorAt: '2025-01-06T02:20:00.000Z' },
    '2025-01-06T02:00:00Z',
    ['2025-01-06T03:20'],
  ],
  [
    'daily, which begins on the minute',
    { anchorAt: '2025-01-06T01:00:00.000Z' },
    '2025-01-03T00:00:00Z',
    ['2025-01-06T01:00'],
  ],
  ['weekdays', { kind: 'weekdays' }, '2025-01-09T03:00:00Z', ['2025-01-10T01:00', '2025-01-13T01:00']],
  [
    'weekly',
    { kind: 'weekly', weekdays: [1, 3, 5] },
    MONDAY_11,
    ['2025-01-08T01:00', '2025-01-10T01:00', '2025-01-13T01:00'],
  ],
  [
    'every third day',
    { kind: 'custom', customUnit: 'days', interval: 3 },
    MONDAY_11,
    ['2025-01-07T01:00', '2025-01-10T01:00', '2025-01-13T01:00'],
  ],
  [
    'every second day, whose first time is over',
    { kind: 'custom', customUnit: 'days', interval: 2, anchorAt: '2025-01-06T04:00:00.000Z' },
    MONDAY_11,
    ['2025-01-08T01:00'],
  ],
  [
    'every second week, counted from its beginning',
    { kind: 'custom', customUnit: 'weeks', interval: 2, weekdays: [1, 3] },
    MONDAY_11,
    ['2025-01-15T01:00', '2025-01-20T01:00', '2025-01-29T01:00', '2025-02-03T01:00'],
  ],
  [
    'every second month that has such a day',
    { kind: 'custom', customUnit: 'months', interval: 2, dayOfMonth: 31 },
    MONDAY_11,
    ['2025-01-31T01:00', '2025-03-31T01:00', '2025-05-31T01:00', '2025-07-31T01:00', '2026-01-31T01:00'],
  ],
  ['in the hour that summer time leaves out', berlin, '2025-03-29T12:00:00Z', ['2025-03-30T01:30', '2025-03-31T00:30']],
  ['the same, west of Greenwich', newYork, '2025-03-08T12:00:00Z', ['2025-03-09T06:30', '2025-03-10T06:30']],
  ['in the hour that comes twice: once', berlin, '2025-10-25T12:00:00Z', ['2025-10-26T01:30', '2025-10-27T01:30']],
  [
    'the same, west of Greenwich',
    { ...newYork, time: '01:30' },
    '2025-11-01T12:00:00Z',
    ['2025-11-02T05:30', '2025-11-03T06:30'],
  ],
  [
    'hourly across the change',
    { ...berlin, kind: 'hourly', anchorAt: '2025-03-30T00:10:00.000Z' },
    '2025-03-30T00:10:00Z',
    ['2025-03-30T00:30', '2025-03-30T01:30', '2025-03-30T02:30'],
  ],
])('the times of a task: %s', (_name, schedule, from, expected) => {
  expect(times(plan(schedule), from, expected.length)).toEqual(expected)
})

test('a schedule without any time says so', () => {
  // Twelve months after February is February again, which has no 30th, so the search runs through
  // its 3660 days and throws. This holds from any start, so the call can leave out `after`.
  const schedule = { kind: 'custom', customUnit: 'months', interval: 12, dayOfMonth: 30 } as const
  expect(() => nextRunAt(plan({ ...schedule, anchorAt: '2025-02-01T00:00:00Z' }))).toThrow(
    'could not calculate next run',
  )
})

test('a draft is checked whole, and stored in one form', () => {
  // The title has 82 characters with its spaces, but length is measured after trimming, so it just
  // meets the limit of 80.
  const draft = {
    title: ` ${'t'.repeat(80)} `,
    instruction: 'Look ',
    target: { mode: 'new_chat', workspacePath: '/' },
    schedule: plan({ kind: 'weekly', weekdays: [5, 1, 5] }),
    notification: 'all',
    enabled: true,
    creationMode: 'manual',
  }
  const refusal = (value: unknown) => {
    try {
      assertInput(value)
    } catch (error) {
      return (error as Error).message
    }
    return undefined
  }
  const inSchedule = (change: object) => refusal({ ...draft, schedule: { ...draft.schedule, ...change } })
  // This also narrows the type: `mode` and `notification` are plain strings in `draft`, which
  // `normalizeInput` would not take.
  assertInput(draft)
  expect(normalizeInput(draft)).toMatchObject({
    title: 't'.repeat(80),
    instruction: 'Look',
    schedule: { weekdays: [1, 5] },
  })
  const { instruction: _, ...incomplete } = draft
  // The hint about other names is added because `prompt` is present while a required field is
  // missing.
  expect(refusal({ ...incomplete, prompt: 'Look' })).toMatch(
    /^automation draft is incomplete; include all fields: instruction\. Use instruction instead of prompt/,
  )
  // The order matches the messages below. `+00:00` is refused because an anchor must end in Z,
  // while a missing timezone passes and means the machine's own.
  expect([
    refusal([]),
    refusal({ ...draft, title: 't'.repeat(81) }),
    refusal({ ...draft, target: { mode: 'current_chat', workspacePath: '/', sessionId: ' ', sessionTitle: '' } }),
    refusal({ ...draft, target: { ...draft.target, model: { provider: 'p', model: '' } } }),
    inSchedule({ weekdays: [] }),
    inSchedule({ customUnit: 'days' }),
    inSchedule({ interval: 1.5 }),
    inSchedule({ time: '9:00' }),
    inSchedule({ timezone: 'Mars/Base' }),
    inSchedule({ anchorAt: '2025-01-01T00:00:00+00:00' }),
    inSchedule({ timezone: undefined }),
  ]).toEqual([
    'invalid automation payload',
    'title or instruction is invalid',
    'target session is invalid',
    'target model is invalid',
    'schedule weekdays are required',
    'custom schedule unit is invalid',
    'schedule interval is invalid',
    'schedule time is invalid',
    'schedule timezone is invalid',
    'schedule anchor is invalid',
    undefined,
  ])
})
