export interface RelativeTime {
  unit: 'now' | 'minutes' | 'hours' | 'days' | 'months' | 'years'
  n: number
}

const MINUTE = 60_000
const STEPS = [
  ['years', 365 * 24 * 60 * MINUTE],
  ['months', 30 * 24 * 60 * MINUTE],
  ['days', 24 * 60 * MINUTE],
  ['hours', 60 * MINUTE],
  ['minutes', MINUTE],
] as const

/** How long ago `then` was, in the largest whole unit; both in epoch milliseconds. */
export function relativeTime(then: number, now: number): RelativeTime {
  const passed = now - then
  const step = STEPS.find(([, length]) => passed >= length)
  return step ? { unit: step[0], n: Math.floor(passed / step[1]) } : { unit: 'now', n: 0 }
}
