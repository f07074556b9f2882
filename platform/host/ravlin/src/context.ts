import { EventBus } from './events.ts'
import { Fiber } from './fiber.ts'
import type { Logger } from './logger.ts'
import { LogHub } from './logger.ts'
import type { Service } from './service.ts'

export type Awaitable<T> = T | Promise<T>
export type Disposer = () => Awaitable<void>

/** Services by name. A package that provides one adds it here by declaration merging. */
export interface Services {}

/** Events by name, with the signature of their listeners. */
export interface Events {
  /** Runs over the raw configuration of a plugin instance before it is checked; `next()` gives what the others made of it. */
  'internal/config': (instance: Fiber, next: () => unknown) => unknown
  /** A plugin instance came or went. */
  'internal/plugin': (instance: Fiber) => void
}

export interface ListenerOptions {
  /** Hear this event from every scope, not only from the listener's own. */
  global?: boolean
  /** Run before the listeners that are there already. */
  prepend?: boolean
}

export interface PluginModule<C = any> {
  name?: string
  inject?: readonly string[]
  Config?: unknown
  apply(ctx: Context, config: C): unknown
}

export type Plugin<C = any> =
  | PluginModule<C>
  | (((ctx: Context, config: C) => unknown) & { inject?: readonly string[]; Config?: unknown })
  | ((new (ctx: Context, config: C) => Service) & { inject?: readonly string[]; Config?: unknown })

type Name = keyof Services | (string & {})
type ServiceOf<N> = N extends keyof Services ? Services[N] : any
type EventName = keyof Events | (string & {})
type ListenerOf<E> = E extends keyof Events ? Events[E] : (...args: any[]) => any
type ArgumentsOf<E> = Parameters<ListenerOf<E>>

interface Offer {
  value: unknown
  /** Still there for whoever uses it, no longer for anybody new. */
  leaving: boolean
}

/** What all contexts of one tree share. */
class Core {
  readonly events = new EventBus()
  readonly logs = new LogHub()
  readonly fibers = new Set<Fiber>()

  /** By name: the service in place, and behind one that is leaving the next. */
  readonly #offers = new Map<string, Offer[]>()
  #postponing = false

  service(name: string): Offer | undefined {
    return this.#offers.get(name)?.[0]
  }

  offer(name: string, value: unknown): Offer {
    const before = this.#offers.get(name) ?? []
    if (before.some((other) => !other.leaving)) throw new Error(`service ${name} is already provided`)
    const offer = { value, leaving: false }
    this.#offers.set(name, [...before, offer])
    return offer
  }

  /** A service came or went: every plugin looks again whether it can run. */
  changed(): void {
    if (this.#postponing) return
    for (const fiber of [...this.fibers]) fiber.refresh()
  }

  /** Runs `work` and tells of the services that it changed a moment later. */
  postponed(work: () => void): void {
    this.#postponing = true
    try {
      work()
    } finally {
      this.#postponing = false
      queueMicrotask(() => this.changed())
    }
  }

  /** Takes a service away once every plugin that counts on it has unloaded. */
  async withdraw(name: string, offer: Offer, owner: Fiber): Promise<void> {
    offer.leaving = true
    if (this.service(name) === offer) {
      const users = [...this.fibers].filter((fiber) => fiber.inject.includes(name) && !owner.isWithin(fiber))
      this.changed()
      await Promise.all(users.map((fiber) => fiber.inertia?.catch(() => undefined)))
    }
    const rest = this.#offers.get(name)!.filter((other) => other !== offer)
    if (rest.length) this.#offers.set(name, rest)
    else this.#offers.delete(name)
    if (this.service(name)) this.changed()
  }

  forget(fiber: Fiber): void {
    this.fibers.delete(fiber)
  }
}

export interface Context extends Services {}

/**
 * A plugin's view of the container. Services are its properties; everything that it registers
 * belongs to its fiber and is undone with it.
 */
export class Context {
  readonly root: Context
  readonly fiber: Fiber
  readonly core: Core
  readonly scope: object
  // No private field: methods run on the proxy below, which has none.
  readonly overrides: Readonly<Record<string, unknown>>

  constructor(
    name = 'root',
    parent?: Context,
    parts: Partial<Pick<Context, 'scope'>> & {
      fiber?: (ctx: Context) => Fiber
      overrides?: Record<string, unknown>
    } = {},
  ) {
    const self = new Proxy(this, {
      get: (target, key, receiver) =>
        typeof key === 'symbol' || key in target ? Reflect.get(target, key, receiver) : target.get(key),
      has: (target, key) => key in target || (typeof key === 'string' && target.has(key)),
    })
    this.root = parent?.root ?? self
    this.core = parent?.core ?? new Core()
    this.scope = parts.scope ?? parent?.scope ?? this.core
    this.overrides = { ...parent?.overrides, ...parts.overrides }
    this.fiber = parts.fiber?.(self) ?? parent?.fiber ?? new Fiber(self, { name })
    // biome-ignore lint/correctness/noConstructorReturn: services are read as properties.
    return self
  }

  get logger(): Logger {
    return this.core.logs.logger(this.fiber.name)
  }

  /** Every plugin with its running instances. */
  get registry(): Iterable<{ name: string; fibers: Fiber[] }> {
    const byName = Map.groupBy(this.core.fibers, (fiber) => fiber.name)
    return [...byName].map(([name, fibers]) => ({ name, fibers }))
  }

  /** The same operations under the name by which page packages know them. */
  get reflect(): Pick<Context, 'provide'> {
    return { provide: (name, value) => this.provide(name, value) }
  }

  /** The service, or nothing; never waits. */
  get<N extends Name>(name: N): ServiceOf<N> | undefined {
    if (Object.hasOwn(this.overrides, name)) return this.overrides[name] as ServiceOf<N>
    const service = this.core.service(name)
    if (service) return service.value as ServiceOf<N>
    const dot = name.lastIndexOf('.')
    if (dot < 0) return undefined
    return (this.get(name.slice(0, dot)) as Record<string, unknown> | undefined)?.[name.slice(dot + 1)] as
      | ServiceOf<N>
      | undefined
  }

  has(name: string): boolean {
    return !this.core.service(name)?.leaving && this.get(name) !== undefined
  }

  /** Offers a service for the life of this context, or from the moment when a leaving one of that name has gone. */
  provide<N extends Name>(name: N, value: ServiceOf<N>): () => Promise<void> {
    const offer = this.core.offer(name, value)
    const release = this.fiber.hold(`provide ${name}`, () => this.core.withdraw(name, offer, this.fiber))
    this.core.changed()
    return release
  }

  /** Runs `work` with a child context once all services exist; what it registers ends when one of them goes away. */
  inject(names: readonly Name[], work: (ctx: Context) => unknown): () => Promise<void> {
    const name = `inject ${names.join(', ')}`
    const fiber = spawn(this, { name, inject: names, body: work })
    return () => fiber.dispose()
  }

  /** Loads a child plugin; settles when it runs, and fails when it failed. */
  plugin<C>(plugin: Plugin<C>, config?: C): Promise<Fiber> {
    const fiber = this.load(plugin, config)
    const ready = fiber.await().then(() => fiber)
    // The fiber logs its failure; a caller that does not wait has nothing more to do.
    ready.catch(() => undefined)
    return ready
  }

  /** Starts a child plugin and answers its instance at once. */
  load<C>(plugin: Plugin<C>, config?: C, name = ('name' in plugin && plugin.name) || 'anonymous'): Fiber {
    return spawn(this, { name, inject: plugin.inject ?? [], body: plugin as Plugin, raw: config })
  }

  /**
   * Runs `setup` now and keeps the disposer that it answers. A failure of an asynchronous setup is
   * logged, and the rest goes on without it.
   */
  effect(setup: () => unknown, label = 'effect'): () => Promise<void> {
    const result = setup()
    const ready =
      result instanceof Promise
        ? result.catch((error) => {
            this.logger.error(`${label}:`, error)
          })
        : result
    return this.fiber.hold(label, async () => {
      const release = await ready
      if (typeof release === 'function') await release()
    })
  }

  on<E extends EventName>(event: E, listener: ListenerOf<E>, options: ListenerOptions = {}): () => void {
    const release = this.fiber.hold(
      `on ${event}`,
      this.core.events.add(event, listener as never, { ...options, scope: this.scope }),
    )
    return () => void release()
  }

  /** Tells every listener; one that fails is logged and does not stop the others. */
  emit<E extends EventName>(event: E, ...args: ArgumentsOf<E>): void {
    for (const listener of this.core.events.listeners(event, this.scope)) {
      try {
        const result = listener(...args)
        if (result instanceof Promise) result.catch((error) => this.logger.error(`${event}:`, error))
      } catch (error) {
        this.logger.error(`${event}:`, error)
      }
    }
  }

  /** Like `emit`, and settles when every listener has finished. */
  async parallel<E extends EventName>(event: E, ...args: ArgumentsOf<E>): Promise<void> {
    await Promise.all(
      this.core.events.listeners(event, this.scope).map(async (listener) => {
        try {
          await listener(...args)
        } catch (error) {
          this.logger.error(`${event}:`, error)
        }
      }),
    )
  }

  /** The first answer that is not nothing. */
  bail<E extends EventName>(event: E, ...args: ArgumentsOf<E>): any {
    for (const listener of this.core.events.listeners(event, this.scope)) {
      const answer = listener(...args)
      if (answer !== undefined && answer !== null) return answer
    }
    return undefined
  }

  /** Passes through all listeners, each of which may call the next; the last argument answers at the end. */
  waterfall(event: EventName, ...args: any[]): any {
    const last = args.pop() as () => unknown
    const listeners = this.core.events.listeners(event, this.scope)
    const step = (index: number): unknown =>
      index < listeners.length ? listeners[index]!(...args, () => step(index + 1)) : last()
    return step(0)
  }

  /** The same context, except for the given members. */
  extend(overrides: Record<string, unknown>): Context {
    return new Context('', this, { overrides })
  }

  /** A child with events and a life of its own, such as one agent. */
  isolate(name: string): Context {
    return new Context(name, this, { scope: {}, fiber: (ctx) => new Fiber(ctx, { name, parent: this.fiber }) })
  }
}

function spawn(
  parent: Context,
  plugin: { name: string; inject: readonly string[]; body: Plugin; raw?: unknown },
): Fiber {
  const { fiber } = new Context(plugin.name, parent, {
    fiber: (ctx) => new Fiber(ctx, { ...plugin, parent: parent.fiber }),
  })
  parent.core.fibers.add(fiber)
  parent.emit('internal/plugin', fiber)
  fiber.refresh()
  return fiber
}
