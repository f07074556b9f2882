import { stat, utimes } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { messageOf } from '../../common/message-of.ts'

/** For longer Git holds the index only while it changes it. */
const LONGEST_LOOK_MS = 2_000
const PAUSE_MS = 20

/**
 * For whatever takes the index before it does anything else. An editor that asks for the status over and over holds it for a
 * moment each time.
 */
export async function onceIndexIsFree<Result>(work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  const waitsFrom = performance.now()
  for (;;) {
    try {
      return await work()
    } catch (failure) {
      if (!HELD.test(messageOf(failure)) || performance.now() - waitsFrom > LONGEST_LOOK_MS) throw failure
      await delay(PAUSE_MS, undefined, { signal })
    }
  }
}

/** As Git says it, and as the system does. */
const HELD = /index\.lock'(?:: File exists|$)/m

/** Git compares the content of files that are as new as their index. A copy that seemed newer would miss changes. */
export async function copyTimes(from: string, to: string): Promise<void> {
  const { atime, mtime } = await stat(from)
  await utimes(to, atime, mtime)
}
