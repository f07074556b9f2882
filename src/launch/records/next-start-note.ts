import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { uptime } from 'node:os'
import path from 'node:path'
import { z } from 'zod'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { messageOf } from '../../common/message-of.ts'
import { makePrivateFolder, PRIVATE_FILE } from '../../common/private-file.ts'
import { inUserData } from '../../common/user-data.ts'
import { STARTUP_STAGES } from '../../health/startup-contract.ts'

const FailedStart = z.object({ stage: z.enum(STARTUP_STAGES), detail: z.string() })
const Note = FailedStart.extend({
  /** Nobody knows of a failure yet. When the machine has ended, no plugin is to blame. */
  bootedAt: z.number().optional(),
})

/** A start that has ended, and that the user is yet to decide about. */
export type FailedStart = z.infer<typeof FailedStart>

const MAX_DETAIL = 8000
const CLOCK_TOLERANCE_MS = 60_000
const TRIAL_MS = 30_000

/**
 * What the next start has to know if this process dies, or has to be ended, before the user could decide about it: a
 * plugin can take the process with it at any moment, and a host that hangs is in the way of every change.
 */
export class NextStartNote {
  readonly #file: string
  readonly #logger: { error(text: string): void }
  #suspects = ''
  #isLeft = false

  constructor(userData: string, logger: { error(text: string): void }) {
    this.#file = inUserData(userData, 'failedStart')
    this.#logger = logger
  }

  /** Answers what the start before this one has left, once. */
  take(): FailedStart | undefined {
    try {
      const { bootedAt, ...failed } = Note.parse(JSON.parse(readFileSync(this.#file, 'utf8')))
      rmSync(this.#file, { force: true, maxRetries: 5 })
      const isMachines = bootedAt !== undefined && Math.abs(bootedAt - bootTime()) > CLOCK_TOLERANCE_MS
      return isMachines ? undefined : failed
    } catch {
      return undefined
    }
  }

  /** These are loaded now, and may end the process without a word. */
  suspect(plugins: readonly string[]): void {
    this.#suspects = plugins.join(', ')
    this.#doubt('host-boot', `The last start ended while it loaded ${this.#suspects}.`)
  }

  get hasSuspects(): boolean {
    return this.#suspects !== ''
  }

  /** Something has gone wrong meanwhile, which is the likelier reason. */
  explain(detail: string): void {
    if (this.#suspects) this.#doubt('host-boot', detail)
  }

  /** The start has succeeded, but the first use of a plugin may still end the process. */
  trust(): void {
    if (!this.#suspects) return
    this.#doubt('health-commit', `The application ended moments after its last start, with ${this.#suspects}.`)
    setTimeout(() => this.clear(), TRIAL_MS).unref()
  }

  /** The next start asks, and this one ends in order before it. */
  leave(failed: FailedStart): void {
    this.write(failed)
    this.#isLeft = true
  }

  clear(): void {
    if (!this.#isLeft) rmSync(this.#file, { force: true, maxRetries: 5 })
  }

  write({ detail, ...rest }: z.infer<typeof Note>): void {
    try {
      makePrivateFolder(path.dirname(this.#file), 'kvr-plugin-desktop: startup recovery directory is invalid')
      const note = { ...rest, detail: maskSecrets(detail).slice(0, MAX_DETAIL) }
      // At once: the process may be gone a moment later.
      writeFileSync(this.#file, JSON.stringify(note), { mode: PRIVATE_FILE })
    } catch (error) {
      this.#logger.error(`kvr-plugin-desktop: the next start will not know of a failure: ${messageOf(error)}`)
    }
  }

  #doubt(stage: FailedStart['stage'], detail: string): void {
    this.write({ stage, detail, bootedAt: bootTime() })
  }
}

function bootTime(): number {
  return Date.now() - uptime() * 1000
}
