import { registerHooks } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ConfigSchema, Context, Fiber, Plugin } from '@kestrove-ai/ravlin'
import type { JsExpr } from './expression.ts'
import { evaluate, evaluated, isJsExpr } from './expression.ts'
import { placeOf } from './failure-place.ts'
import type { PluginPackage } from './packages.ts'
import { findPackage, packageNameOf } from './packages.ts'

/** One plugin of a composition. With `group`, `config` is the list of the rows inside. */
export interface LoaderRow {
  id?: string
  name?: string
  config?: unknown
  disabled?: boolean | JsExpr
  group?: boolean
}

export interface LoaderEntry {
  id: string
  options: LoaderRow
  disabled: boolean
  /** What the row's module offers, once the row was enabled; nothing when there is only a page module. */
  plugin?: Plugin
  /** While the module is on its way. */
  importing?: boolean
  /** The instance of an enabled row. */
  fiber?: Fiber
  /** The package whose root an enabled row names. */
  package?: PluginPackage
}

interface LoaderOptions {
  /** Relative module names are relative to this file. */
  rootConfig: string
  /** Package names are looked up from here. */
  bareModuleBaseUrl: string
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    loader: Loader
  }
  interface Events {
    /** Rows were loaded, or one was switched on or off. */
    'loader/changed': () => void
  }
}

/** The service `loader`: turns composed rows into running plugins. */
export class Loader {
  readonly entries: LoaderEntry[] = []
  readonly #ctx: Context
  readonly #root: URL
  readonly #switching = new WeakMap<LoaderEntry, Promise<void>>()

  constructor(ctx: Context, options: LoaderOptions) {
    this.#ctx = ctx
    this.#root = pathToFileURL(options.rootConfig)
    ctx.effect(() => resolvePackagesFrom(options.bareModuleBaseUrl), 'loader: package resolution')
    ctx.provide('loader', this)
  }

  /** Loads all rows; fails, naming them, when some cannot run. A row that waits for a service can. */
  async load(rows: readonly LoaderRow[]): Promise<void> {
    const added = flatten(rows)
    this.entries.push(...added)
    await this.#run(added, this.#ctx)
    for (const { id, fiber } of added) {
      const missing = fiber?.inject.filter((name) => !this.#ctx.has(name)) ?? []
      if (missing.length) this.#ctx.logger.info(`loader: ${id} waits for ${missing.join(', ')}`)
    }
    this.#ctx.emit('loader/changed')
  }

  /** Loads rows into another context, with which they end: all of them or none. They are no entries. */
  async loadInto(ctx: Context, rows: readonly LoaderRow[]): Promise<void> {
    const added = flatten(rows)
    try {
      await this.#run(added, ctx)
    } catch (error) {
      for (const { fiber } of added.reverse()) await fiber?.dispose()
      throw error
    }
  }

  /** The values that the row's plugin gets from a configuration; fails when it refuses one. */
  values(entry: LoaderEntry, config = entry.options.config): Record<string, unknown> {
    const values = evaluated(config) as Record<string, unknown>
    return schemaOf(entry)?.read?.(values) ?? { ...values }
  }

  /** Checks another configuration for a row; fails when the plugin refuses it. The answer puts it into force. */
  prepare(entry: LoaderEntry, config: unknown): () => Promise<void> {
    const values = evaluated(config)
    schemaOf(entry)?.read?.(values)
    return async () => {
      entry.options = { ...entry.options, config }
      await entry.fiber?.update(values)
    }
  }

  /** Switches a row on or off, one request after the other. One that fails to start stays off. */
  setDisabled(entry: LoaderEntry, disabled: boolean): Promise<void> {
    const before = this.#switching.get(entry) ?? Promise.resolve()
    const done = before.then(() => this.#switch(entry, disabled))
    this.#switching.set(
      entry,
      done.catch(() => undefined),
    )
    return done
  }

  async #switch(entry: LoaderEntry, disabled: boolean): Promise<void> {
    if (disabled === entry.disabled) return
    if (disabled) {
      await entry.fiber?.dispose()
      entry.fiber = undefined
    } else {
      await this.#import(entry)
      this.#start(entry, this.#ctx)
      try {
        await entry.fiber?.await()
      } catch (error) {
        await entry.fiber?.dispose()
        entry.fiber = undefined
        throw error
      }
    }
    entry.disabled = disabled
    this.#ctx.emit('loader/changed')
  }

  async #run(added: readonly LoaderEntry[], ctx: Context): Promise<void> {
    const enabled = added.filter((entry) => !entry.disabled)
    const failures = new Map<LoaderEntry, unknown>()
    const failed = (entry: LoaderEntry) => (error: unknown) => void failures.set(entry, error)
    await Promise.all(enabled.map((entry) => this.#import(entry).catch(failed(entry))))
    if (!failures.size) {
      for (const entry of enabled) {
        try {
          this.#start(entry, ctx)
        } catch (error) {
          failures.set(entry, error)
        }
      }
      // One plugin's service may set others going, so look until nothing moves. One that has failed may never stop.
      const moving = () => enabled.flatMap(({ fiber }) => (fiber?.inertia && fiber.error === undefined ? [fiber] : []))
      for (let fibers = moving(); fibers.length; fibers = moving())
        await Promise.allSettled(fibers.map(({ inertia, failure }) => Promise.race([inertia, failure.promise])))
      for (const entry of enabled) if (entry.fiber?.error !== undefined) failed(entry)(entry.fiber.error)
    }
    if (failures.size) throw new LoadError(await Promise.all([...failures].map((failure) => this.#located(...failure))))
  }

  async #located(entry: LoaderEntry, error: unknown) {
    const importAgain = () => this.#import(entry)
    return { id: entry.id, error, place: await placeOf({ error, packageDir: entry.package?.dir, importAgain }) }
  }

  #packageOf(name: string): PluginPackage | undefined {
    const packages = this.#ctx.get('pluginPackages')
    return packages ? packages.packageOf(name, this.#root) : findPackage(name, this.#root)
  }

  async #import(entry: LoaderEntry): Promise<void> {
    const { name } = entry.options
    if (!name) throw new Error('the row names no module')
    if (packageNameOf(name) === name) entry.package = this.#packageOf(name)
    const manifest = entry.package?.manifest
    const hasPageModule = Boolean((manifest?.kvr as { client?: unknown } | undefined)?.client)
    if (hasPageModule && !hasRootModule(manifest?.exports)) return
    entry.importing = true
    const module = await import(this.#address(name)).finally(() => {
      entry.importing = false
    })
    const plugin = 'apply' in module ? module : module.default
    if (typeof plugin === 'function' || typeof plugin?.apply === 'function') entry.plugin = plugin
    // The root of a page package may just as well hold what both sides share.
    else if (!hasPageModule) throw new Error(`${name} is no plugin`)
  }

  #address(name: string): string {
    if (name.startsWith('.')) return new URL(name, this.#root).href
    return path.isAbsolute(name) ? pathToFileURL(name).href : name
  }

  #start(entry: LoaderEntry, ctx: Context): void {
    const { plugin, id, options } = entry
    if (!plugin) return
    // A class or function has a name of its own, which says less than the row's.
    const name = (typeof plugin === 'object' && plugin.name) || id
    entry.fiber = ctx.load(plugin, evaluated(options.config), name)
  }
}

class LoadError extends Error {
  /** The ids of those that failed. */
  readonly rows: string[]

  constructor(failures: readonly { id: string; error: unknown; place?: string }[]) {
    const lines = failures.map(({ id, error, place }) => {
      const text = `${id}: ${error instanceof Error ? error.message : error}`
      return place ? `${text} (${place})` : text
    })
    super(`plugins did not load: ${lines.join('; ')}`, { cause: failures[0]?.error })
    this.rows = failures.map(({ id }) => id)
  }
}

function schemaOf({ plugin }: LoaderEntry): Partial<ConfigSchema<any>> | undefined {
  return plugin?.Config as Partial<ConfigSchema<any>> | undefined
}

/** The rows without their groups; what is inside a group that is off is off. */
function flatten(rows: readonly LoaderRow[], off = false): LoaderEntry[] {
  return rows.flatMap((options) => {
    const disabled = off || isDisabled(options)
    if (options.group) return flatten((options.config ?? []) as LoaderRow[], disabled)
    return [{ id: options.id ?? options.name ?? '', options, disabled }]
  })
}

function isDisabled({ disabled }: LoaderRow): boolean {
  return isJsExpr(disabled) ? Boolean(evaluate(disabled.__jsExpr, { process })) : disabled === true
}

function hasRootModule(exports: unknown): boolean {
  const paths = typeof exports === 'object' && exports !== null ? Object.keys(exports) : []
  return !paths.some((key) => key.startsWith('.')) || paths.includes('.')
}

/** Lets this module's own imports find packages from `base`, as the installation's other modules don't. */
function resolvePackagesFrom(base: string): () => void {
  const hooks = registerHooks({
    resolve: (specifier, context, next) =>
      context.parentURL === import.meta.url && packageNameOf(specifier)
        ? next(specifier, { ...context, parentURL: base })
        : next(specifier, context),
  })
  return () => hooks.deregister()
}
