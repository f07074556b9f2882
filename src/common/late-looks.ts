import { realpath } from 'node:fs/promises'
import { withinTime } from './within-time.ts'

/**
 * A drive that is gone may take minutes to say so, and each look at it keeps one of the few threads that read all files of
 * the application. So whoever does not look at the drive first asks how many looks are late, and begins no third one there.
 */
export const MOST_LATE = 2

/** How long a question to the user, or the row of a site, waits for a drive that may be gone. */
const LOOK_MS = 500

const late = new Set<Promise<unknown>>()

export function lateLooks(): number {
  return late.size
}

/** What the look finds, or nothing when it is late. */
export async function lookWithin<Found>(look: Promise<Found>, patienceMs: number): Promise<Found | undefined> {
  const found = await withinTime(look, patienceMs)
  if (found !== undefined) return found
  const end = () => void late.delete(look)
  late.add(look)
  look.then(end, end)
  return undefined
}

/** Where a path leads in the end, or nothing when nobody can tell soon. */
export async function realpathSoon(file: string): Promise<string | undefined> {
  if (late.size >= MOST_LATE) return undefined
  return await lookWithin(realpath(file), LOOK_MS).catch(() => undefined)
}
