import { ConfigSchema } from './config.ts'
import type { Context, Disposer, Plugin } from './context.ts'
import { Service } from './service.ts'

export const FiberState = { pending: 0, loading: 1, active: 2, failed: 3, disposed: 4, unloading: 5 } as const
export type FiberState = (typeof FiberState)[keyof typeof FiberState]

/** States in which nothing of a plugin runs. */
const IDLE: readonly FiberState[] = [FiberState.pending, FiberState.failed, FiberState.disposed]

interface Held {
  label: string
  release: Disposer
  /** A failure means that something still runs, so it is kept for the next attempt. */
  vital: boolean
}

let lastUid = 0

/**
 * One running instance of a plugin. It loads once every service it needs is there, unloads when one
 * of them goes away, and releases what it holds in reverse order.
 */
export class Fiber {
  /** None once the fiber is disposed. */
  uid: number | null = ++lastUid
  state: FiberState = FiberState.pending
  /** The work under way, while there is any. */
  inertia: Promise<void> | undefined
  error: unknown
  /** Settles once a load has failed, while what the plugin holds may still be on its way out. */
  failure = Promise.withResolvers<void>()
  config: unknown
  readonly name: string
  readonly inject: readonly string[]
  readonly runtime: { name: string }

  readonly #ctx: Context
  readonly #body: Plugin | undefined
  readonly #parent: Fiber | undefined
  #held: Held[] = []
  #raw: unknown
  #follow: ((next: unknown) => boolean) | undefined
  #service: Service | undefined
  #offered: string | undefined
  #stopped = false
  #busy = false
  readonly #leave: () => void

  constructor(
    ctx: Context,
    {
      name,
      parent,
      inject = [],
      body,
      raw,
    }: { name: string; parent?: Fiber; inject?: readonly string[]; body?: Plugin; raw?: unknown },
  ) {
    this.#ctx = ctx
    this.name = name
    this.runtime = { name }
    this.#parent = parent
    this.inject = inject
    this.#body = body
    this.#raw = raw
    if (!body) this.state = FiberState.active
    const held: Held = { label: name, release: () => this.dispose(), vital: true }
    this.#leave = () => {
      if (parent) parent.#drop(held)
    }
    if (parent) parent.#keep(held)
  }

  /** Whether this is `other` or was loaded, directly or not, by it. */
  isWithin(other: Fiber): boolean {
    return this === other || (this.#parent?.isWithin(other) ?? false)
  }

  /** Settles when the work under way has ended; fails when the plugin failed. */
  async await(): Promise<void> {
    while (this.inertia) await this.inertia
    if (this.state === FiberState.failed) throw this.error
  }

  /** Applies a new configuration: live fields follow in place, anything else loads the plugin anew. */
  async update(raw: unknown, forced = false): Promise<void> {
    const former = this.#raw
    this.#raw = raw
    try {
      const isRunning = this.state === FiberState.active || this.state === FiberState.loading
      if (isRunning && !forced && this.#follow?.(this.#resolveConfig())) return
    } catch (error) {
      // The plugin goes on with what it has, also when it loads again later.
      this.#raw = former
      throw error
    }
    // What is on its way out loads with the new one anyway, and its last words may be what brings it.
    if (this.state === FiberState.unloading) return
    while (this.inertia) await this.inertia
    if (this.state === FiberState.active || this.state === FiberState.failed) {
      await this.#run(async () => {
        await this.#unload()
      })
    }
    this.refresh()
    await this.await()
  }

  /** Keeps one thing to release with the fiber; the answer releases it now, once. */
  hold(label: string, release: Disposer): () => Promise<void> {
    const held: Held = { label, release, vital: false }
    this.#keep(held)
    return async () => {
      if (this.#drop(held)) await release()
    }
  }

  /** What a plugin's unfinished work brings after the plugin has ended is undone at once. */
  #keep(held: Held): void {
    if (IDLE.includes(this.state)) {
      void this.#release(held)
      throw new Error(`${this.name} has ended and cannot hold ${held.label}`)
    }
    this.#held.push(held)
  }

  #drop(held: Held): boolean {
    const index = this.#held.indexOf(held)
    if (index >= 0) this.#held.splice(index, 1)
    return index >= 0
  }

  /**
   * Called by the constructor of a service. One that is loaded as a plugin is offered once it is
   * complete and started; one that a plugin makes itself is there at once, but whoever waits for it
   * hears of it only after its constructor has returned.
   */
  offer(service: Service, name: string): void {
    this.#service ??= service
    if (isServiceClass(this.#body)) this.#offered = name
    else this.#ctx.core.postponed(() => this.#ctx.provide(name, service))
  }

  /** Looks again whether the plugin can run, and loads or unloads it. */
  refresh(): void {
    if (!this.#body || this.#busy || this.#settled()) return
    void this.#run(async () => {
      while (!this.#settled()) {
        if (this.#ready()) await this.#load()
        else await this.#unload()
      }
    })
  }

  async dispose(): Promise<void> {
    this.#stopped = true
    while (this.inertia) await this.inertia
    if (this.state === FiberState.disposed) return
    await this.#run(async () => {
      const failures = await this.#unload()
      if (failures.length) throw new AggregateError(failures, `${this.name} did not stop`)
      this.state = FiberState.disposed
      this.uid = null
      this.#leave()
      this.#ctx.core.forget(this)
      this.#ctx.emit('internal/plugin', this)
    })
  }

  #ready(): boolean {
    return (
      !this.#stopped && this.#parent?.state !== FiberState.unloading && this.inject.every((name) => this.#ctx.has(name))
    )
  }

  #settled(): boolean {
    if (this.#stopped || this.state === FiberState.disposed) return true
    return this.#ready()
      ? this.state === FiberState.active || this.state === FiberState.failed
      : this.state === FiberState.pending
  }

  /** One piece of work at a time; `busy` also covers the part that runs before the promise exists. */
  #run(work: () => Promise<void>): Promise<void> {
    this.#busy = true
    const task = work().finally(() => {
      this.#busy = false
      this.inertia = undefined
      // A service may have come or gone while the work ran.
      this.refresh()
    })
    this.inertia = task
    // Whoever awaits the fiber sees the failure; the chain itself must not end the process.
    task.catch(() => undefined)
    return task
  }

  async #load(): Promise<void> {
    this.state = FiberState.loading
    if (this.error !== undefined) this.failure = Promise.withResolvers()
    this.error = undefined
    try {
      const waiting = this.#apply()
      if (waiting) await waiting
      this.state = FiberState.active
    } catch (error) {
      // Not after it has unloaded, which may never end.
      this.#ctx.logger.error(`${this.name}:`, error)
      this.error = error ?? new Error('the plugin has thrown nothing')
      this.failure.resolve()
      await this.#unload()
      this.state = FiberState.failed
    }
  }

  #apply(): Promise<void> | undefined {
    const body = this.#body!
    this.config = this.#bindConfig(body, this.#resolveConfig())
    if (isServiceClass(body)) {
      const service = new body(this.#ctx, this.config)
      this.#service = service
      const starting = service[Service.start]?.()
      const offer = () => {
        if (this.#offered) this.#ctx.provide(this.#offered, service)
        this.#offered = undefined
      }
      if (starting) return Promise.resolve(starting).then(offer)
      offer()
      return undefined
    }
    const result = typeof body === 'function' ? body(this.#ctx, this.config) : body.apply(this.#ctx, this.config)
    return result instanceof Promise ? result.then(() => undefined) : undefined
  }

  #resolveConfig(): unknown {
    return this.#ctx.waterfall('internal/config', this, () => this.#raw)
  }

  #bindConfig(body: Plugin, raw: unknown): unknown {
    this.#follow = undefined
    const schema = (body as { Config?: unknown }).Config
    if (schema instanceof ConfigSchema || isSchemaLike(schema)) {
      const bound = (schema as ConfigSchema<any>).bind(raw)
      this.#follow = bound.follow
      return bound.config
    }
    return raw
  }

  /** Releases everything in reverse order and answers the failures that mean something still runs. */
  async #unload(): Promise<unknown[]> {
    this.state = FiberState.unloading
    const failures: unknown[] = []
    const kept: Held[] = []
    if (this.#service?.[Service.stop]) {
      const service = this.#service
      this.#held.unshift({ label: `${this.name}: stop`, release: () => service[Service.stop]?.(), vital: true })
    }
    this.#service = undefined
    this.#offered = undefined
    while (this.#held.length) {
      const held = this.#held.pop()!
      const failure = await this.#release(held)
      if (!failure || !held.vital) continue
      failures.push(failure.error)
      kept.unshift(held)
    }
    this.#held = kept
    this.state = FiberState.pending
    return failures
  }

  async #release({ label, release }: Held): Promise<{ error: unknown } | undefined> {
    try {
      await release()
      return undefined
    } catch (error) {
      this.#ctx.logger.error(`${label}: release failed:`, error)
      return { error }
    }
  }
}

type ServiceClass = new (ctx: Context, config: any) => Service

function isServiceClass(body: unknown): body is ServiceClass {
  return typeof body === 'function' && 'start' in body && (body as { start?: unknown }).start === Service.start
}

// Two copies of this package may meet in one process; what counts is that the schema can bind.
function isSchemaLike(schema: unknown): boolean {
  return typeof schema === 'object' && schema !== null && typeof (schema as { bind?: unknown }).bind === 'function'
}
