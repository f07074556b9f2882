import { randomUUID } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import type { Context } from '@kestrove-ai/ravlin'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import { withinTime } from '../common/within-time.ts'
import type { PluginGuard } from './plugin-guard.ts'

export const DEFAULT_QUIESCE_TIMEOUT_MS = 5000

type Release = () => void | Promise<void>

/** Owns the one host of this process and everything acquired for it, and frees each thing once. */
export class DesktopStartupGeneration {
  readonly id = randomUUID()

  readonly #logger: { error(text: string): void }
  readonly #quiesceTimeoutMs: number
  readonly #readyListeners = new Set<() => void>()
  readonly #releases: (() => Promise<void>)[] = []
  #ready = false
  #released = false
  #host: Context | undefined
  #guardStop: (() => Promise<PluginGuard>) | undefined
  #hostDisposal: Promise<boolean> | undefined
  /** It has had its time to stop, and goes with the process. */
  #hostHangs = false
  #releaseTask: Promise<void> | undefined

  constructor(logger: { error(text: string): void }, quiesceTimeoutMs = DEFAULT_QUIESCE_TIMEOUT_MS) {
    if (!Number.isSafeInteger(quiesceTimeoutMs) || quiesceTimeoutMs < 1) {
      throw new Error('kvr-plugin-desktop: startup generation quiesce timeout must be a positive integer')
    }
    this.#logger = logger
    this.#quiesceTimeoutMs = quiesceTimeoutMs
  }

  onReady(listener: () => void): () => void {
    if (this.#ready) {
      listener()
      return () => undefined
    }
    this.#readyListeners.add(listener)
    return () => void this.#readyListeners.delete(listener)
  }

  markReady(): void {
    if (this.#ready) return
    this.#ready = true
    for (const listener of this.#readyListeners) listener()
    this.#readyListeners.clear()
  }

  bindHost(host: Context): void {
    this.#assertLive()
    if (this.#host && this.#host !== host)
      throw new Error('kvr-plugin-desktop: startup generation already owns another Host')
    this.#host = host
  }

  /** For a host with plugins that may not let it stop. */
  guardStop(guard: () => Promise<PluginGuard>): void {
    this.#guardStop = guard
  }

  /** Keeps a release until the end; the answer runs it earlier, and later callers share the outcome. */
  own(release: Release): () => Promise<void> {
    this.#assertLive()
    let outcome: Promise<void> | undefined
    const once = () => {
      outcome ??= Promise.try(release)
      return outcome
    }
    this.#releases.push(once)
    return once
  }

  /** Stops the host before anything on disk is changed for recovery; true means that this is safe now. */
  async quiesceForRecovery(): Promise<boolean> {
    if (this.#released) return false
    if (!this.#host) return true
    const fibers = [...this.#host.registry].flatMap((entry) => entry.fibers)
    this.#hostDisposal ??= this.#disposeHost().then(
      () => true,
      (error) => {
        this.#logger.error(`kvr-plugin-desktop: failed to stop the plugin Host before recovery: ${messageOf(error)}`)
        return false
      },
    )
    const stopped = await withinTime(this.#hostDisposal, this.#quiesceTimeoutMs)
    if (stopped !== undefined) return stopped
    this.#hostHangs = true
    void this.#hostDisposal.then(() => {
      this.#hostHangs = false
    })
    this.#logger.error(
      'kvr-plugin-desktop: plugin Host did not stop in time; mutating recovery actions are unavailable',
    )
    const pending = fibers.filter((fiber) => fiber.inertia).map((fiber) => maskSecrets(fiber.name.slice(0, 120)))
    this.#logger.error(
      `kvr-plugin-desktop: pending Host lifecycle work (not failure attribution): ${JSON.stringify(pending.slice(0, 32))}`,
    )
    return false
  }

  release(): Promise<void> {
    this.#releaseTask ??= this.#releaseAll()
    return this.#releaseTask
  }

  /** All but the host, which may hang. */
  async releaseOwned(): Promise<void> {
    const failures: unknown[] = []
    for (const release of this.#releases.toReversed()) await release().catch((error) => failures.push(error))
    if (failures.length) throw failures[0]
  }

  async #releaseAll(): Promise<void> {
    this.#released = true
    this.#readyListeners.clear()
    const failures: unknown[] = []
    // The user does not wait for the same plugin twice.
    if (!this.#hostHangs && !(await this.#hostDisposal))
      await this.#disposeHost().catch((error) => {
        this.#logger.error(`kvr-plugin-desktop: failed to stop the plugin Host: ${messageOf(error)}`)
        failures.push(error)
      })
    await this.releaseOwned().catch((error) => failures.push(error))
    if (failures.length) throw failures[0]
  }

  async #disposeHost(): Promise<void> {
    const host = this.#host
    if (!host) return
    const dispose = () => host.fiber.dispose()
    const hmr = this.#ready
      ? (host.get('hmr') as { runExclusive(task: Release): Promise<void> } | undefined)
      : undefined
    const stop = async () => void (await (hmr ? hmr.runExclusive(dispose) : dispose()))
    // Without one it stops all the same, as where there is no memory left for it.
    const guard = await this.#guardStop?.().catch(() => undefined)
    try {
      // In a turn of its own: an endless loop is interrupted together with everything that waits for it there.
      await (guard ? guard.during(setImmediate().then(stop)) : stop())
    } finally {
      await guard?.release()
    }
    if (this.#host === host) this.#host = undefined
  }

  #assertLive(): void {
    if (this.#released) throw new Error('kvr-plugin-desktop: startup generation is already released')
  }
}
