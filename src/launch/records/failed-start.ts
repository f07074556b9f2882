import { z } from 'zod'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { STARTUP_STAGES } from '../../health/startup-contract.ts'

const FailedStart = z.object({ stage: z.enum(STARTUP_STAGES), detail: z.string() })

/** A start that has ended, and that the user is yet to decide about. */
export type FailedStart = z.infer<typeof FailedStart>

const VARIABLE = 'KVR_DESKTOP_FAILED_START'
const MAX_DETAIL = 8000

/** A host that hangs is in the way of every change until its process has gone, so the next one asks. */
export function leaveToNextStart({ stage, detail }: FailedStart): void {
  process.env[VARIABLE] = JSON.stringify({ stage, detail: maskSecrets(detail).slice(0, MAX_DETAIL) })
}

/** The next start finds it once, and no program that is started from here finds it at all. */
export function takeFailedStart(): FailedStart | undefined {
  const written = process.env[VARIABLE]
  delete process.env[VARIABLE]
  try {
    return written === undefined ? undefined : FailedStart.parse(JSON.parse(written))
  } catch {
    return undefined
  }
}
