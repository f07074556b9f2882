import type { ChildExit, ExitReason, Release } from '../contract.ts'
import type { ProtocolSession } from './protocol.ts'

const INTERVAL_MS = 5000

/** The numbers that the browser counts them by. */
const UTILITY = 6
const GPU = 9
const REASONS: Record<string, ExitReason> = {
  'ChildProcess.Crashed2': 'crashed',
  'ChildProcess.Killed2': 'killed',
}

interface Answers {
  processInfo: { id: number; type: string }[]
  histograms: { name: string; buckets: { low: number; count: number }[] }[]
}

/** Tells of processes other than pages' that have died: the browser replaces them, and only counts such ends. */
export function watchHelpers(browser: ProtocolSession, onGone: (gone: ChildExit) => void): Release {
  let utilities = new Map<number, string>()
  const look = async () => {
    const [{ processInfo }, { histograms }]: [Answers, Answers] = await Promise.all([
      browser.send('SystemInfo.getProcessInfo'),
      browser.send('Browser.getHistograms', { query: 'ChildProcess.', delta: true }),
    ])
    const endsOf = (type: number) =>
      histograms.flatMap(({ name, buckets }) => {
        const count = buckets.find(({ low }) => low === type)?.count ?? 0
        return REASONS[name] ? Array<ExitReason>(count).fill(REASONS[name]) : []
      })
    const before = utilities
    utilities = new Map(
      processInfo
        .filter(({ type }) => !['browser', 'renderer', 'GPU'].includes(type))
        .map(({ id, type }) => [id, type]),
    )
    for (const reason of endsOf(GPU)) onGone({ type: 'GPU', reason })
    const ends = endsOf(UTILITY)
    const missing = [...before].filter(([id]) => !utilities.has(id)).map(([, name]) => name)
    // One that nobody needs any more ends in order, and then it can't be told which did not.
    const areKnown = missing.length === ends.length
    for (const [index, reason] of ends.entries())
      onGone({ type: 'Utility', serviceName: areKnown ? missing[index] : undefined, reason })
  }
  const timer = setInterval(() => void look().catch(() => undefined), INTERVAL_MS)
  timer.unref()
  return () => clearInterval(timer)
}
