const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

const UNITS = [
  ['years', 365 * DAY],
  ['months', 30 * DAY],
  ['days', DAY],
  ['hours', HOUR],
  ['minutes', MINUTE],
] as const

/** How long ago something was, in the largest unit that fits. Less than a minute is "now". */
export function relativeTime(then: number, now: number): { unit: 'now' | (typeof UNITS)[number][0]; n: number } {
  const [unit, length] = UNITS.find(([, size]) => now - then >= size) ?? ['now', MINUTE]
  return { unit, n: unit === 'now' ? 0 : Math.floor((now - then) / length) }
}
