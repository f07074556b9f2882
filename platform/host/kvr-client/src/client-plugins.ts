import type { Context, Fiber } from '@kestrove-ai/ravlin'
import { FiberState } from '@kestrove-ai/ravlin'
import type { PageModule } from './module-scripts.ts'
import { placeInScript } from './module-scripts.ts'

/** The page modules that the host wants to run: `__KVR_CLIENT_GRAPH__` at the start, later by `sync`. */
export interface ClientGraph {
  modules: readonly ClientModule[]
}

export interface ClientModule {
  /** The package; also the id under which its script registers itself. */
  name: string
  /** The loader row that asks for it. */
  row: string
  /** The address of the script; a new address means new code. */
  url: string
  /** Packages whose page modules this one counts on. */
  inject: readonly string[]
}

/** One page module that the host wants; rows that are switched off have none. */
export interface ClientEntry {
  readonly options: { name: string }
  readonly disabled: boolean
  /** The running plugin; missing while its script could not be loaded. */
  readonly fiber?: Fiber
}

export interface ClientLoader {
  readonly entries: readonly ClientEntry[]
  /** Settles when the activation under way has finished; fails when a module failed. */
  await(): Promise<void>
}

interface ModuleFailure {
  id: string
  message: string
  /** It may still come: another plugin, or the host, can bring what it waits for. */
  isWaiting?: boolean
}

export interface Modules {
  readonly manifest: {
    readonly plugins: readonly { id: string }[]
    readonly modules: readonly { id: string; inject: readonly string[] }[]
  }
  importError(id: string): Error | undefined
  readonly entries: {
    /** What does not run, and why. */
    state(): { failures: ModuleFailure[] }
    /** Starts, renews and stops modules until exactly those of the graph run. */
    sync(graph: ClientGraph): Promise<void>
    /** Loads the failed modules again. */
    retry(): Promise<void>
  }
}

interface Running extends ClientEntry {
  module: ClientModule
  error?: Error
  /** Where in its script it has failed. */
  place?: string
}

/** Runs the page modules of a graph as plugins of `root`. */
export function createClientPlugins(
  root: Context,
  importModule: (module: ClientModule) => Promise<PageModule>,
): { loader: ClientLoader; modules: Modules } {
  let wanted: ClientGraph = { modules: [] }
  let running: readonly Running[] = []
  let work = Promise.resolve()

  const state = () => ({ failures: running.flatMap((entry) => [...failureOf(entry), ...waitingOf(entry)]) })

  /** A misspelt service is waited for in vain. */
  function waitingOf({ module, fiber }: Running): ModuleFailure[] {
    const missing = fiber?.state === FiberState.pending ? fiber.inject.filter((name) => !root.has(name)) : []
    if (!missing.length) return []
    const names = missing.map((name) => JSON.stringify(name)).join(', ')
    return [{ id: module.name, message: `waits for ${names}, which no plugin offers`, isWaiting: true }]
  }

  /** Brings the page to the wanted graph, whole steps at a time; `keep` says which plugins may stay. */
  function arrange(keep: (entry: Running) => boolean): Promise<void> {
    const next = work.then(async () => {
      const { modules } = wanted
      const kept = running.filter((entry) => keep(entry) && modules.some((module) => sameModule(module, entry.module)))
      for (const entry of running.toReversed()) if (!kept.includes(entry)) await stop(entry)
      // All scripts first, so that plugins start together and the page is drawn once.
      const imported = await Promise.all(
        modules.map((module) => kept.find((entry) => sameModule(module, entry.module)) ?? fetchModule(module)),
      )
      running = imported.map((entry) => ('start' in entry ? entry.start() : entry))
      await settled()
      await Promise.all(running.map(locate))
    })
    work = next.catch(() => undefined)
    return next
  }

  async function fetchModule(module: ClientModule): Promise<Running | { start: () => Running }> {
    const entry = { module, options: { name: module.name }, disabled: false }
    try {
      const plugin = await importModule(module)
      return { start: () => ({ ...entry, fiber: root.load(plugin, undefined, module.name) }) }
    } catch (error) {
      root.logger.error(`${module.name}:`, error)
      return { ...entry, error: error as Error }
    }
  }

  async function locate(entry: Running): Promise<void> {
    const cause = causeOf(entry)
    if (cause instanceof Error) entry.place = await placeInScript(entry.module.url, cause).catch(() => undefined)
  }

  async function stop(entry: Running): Promise<void> {
    try {
      await entry.fiber?.dispose()
    } catch (error) {
      root.logger.error(`${entry.module.name}:`, error)
    }
  }

  /** A plugin that starts may bring the service for which another one waits. */
  async function settled(): Promise<void> {
    for (;;) {
      const busy = running.flatMap(({ fiber }) => fiber?.inertia ?? [])
      if (!busy.length) return
      await Promise.allSettled(busy)
    }
  }

  return {
    loader: {
      get entries() {
        return running
      },
      async await() {
        await work
        await settled()
        const failures = running.flatMap(failureOf)
        if (failures.length)
          throw new Error(
            `Failed to load plugins: ${failures.map(({ id, message }) => `${id}: ${message}`).join('; ')}`,
          )
      },
    },
    modules: {
      get manifest() {
        return {
          plugins: wanted.modules.map(({ name }) => ({ id: name })),
          modules: wanted.modules.map(({ name, inject }) => ({ id: name, inject })),
        }
      },
      importError: (id) => running.find(({ module }) => module.name === id)?.error,
      entries: {
        state,
        async sync(graph) {
          if (!Array.isArray(graph?.modules)) throw new Error('the graph of page modules has no list of modules')
          wanted = graph
          await arrange(() => true)
        },
        retry: () => arrange((entry) => !failureOf(entry).length),
      },
    },
  }
}

function sameModule(left: ClientModule, right: ClientModule): boolean {
  return left.row === right.row && left.name === right.name && left.url === right.url
}

function causeOf({ error, fiber }: Running): unknown {
  return error ?? (fiber?.state === FiberState.failed ? fiber.error : undefined)
}

function failureOf(entry: Running): ModuleFailure[] {
  const cause = causeOf(entry)
  if (cause === undefined) return []
  const message = cause instanceof Error ? cause.message : String(cause)
  return [{ id: entry.module.name, message: entry.place ? `${message} (${entry.place})` : message }]
}
