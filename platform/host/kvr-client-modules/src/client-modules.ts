/*
 * Works out which page modules the enabled loader rows bring and tells pages about them. `#read`
 * builds the graph from the rows, and `#current` holds the last one for `graph()` and for the
 * index page, which gets it as a global together with a script for each address. When the loader
 * reports a change, `#refresh` builds it anew and calls the listeners only if it differs. Pages
 * can report drawing faults back through a remote.
 */
import path from 'node:path'
import { checked } from '@kestrove-ai/kvr-api-remotes'
import type { ClientGraph, ClientModule } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-connection'
import type {} from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import { Service } from '@kestrove-ai/ravlin'
import type { LoaderEntry } from '@kestrove-ai/ravlin-plugin-loader'
import { z } from 'zod'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    clientModules: ClientModules
  }
}

/** Which page modules every page of this host runs: those of the enabled loader rows whose package has one. */
export class ClientModules extends Service {
  static readonly inject = ['loader', 'webServer']

  readonly #listeners = new Set<() => void>()
  #current: ClientGraph = { modules: [] }

  constructor(ctx: Context) {
    super(ctx, 'clientModules')
  }

  override [Service.start](): void {
    this.#current = this.#read()
    this.ctx.on('loader/changed', () => this.#refresh())
    this.ctx.on('webserver/index-inject', (rows) => {
      rows.push({ kind: 'global', name: '__KVR_CLIENT_GRAPH__', value: this.#current })
      // Rows that lead to the same address share one script, while each keeps its own place in the
      // graph.
      const scripts = new Set(this.#current.modules.map((module) => module.url))
      rows.push(...[...scripts].map((url) => ({ kind: 'module', url }) as const))
    })
    // Asked for here and not in the static `inject`, so that the modules are served on a host
    // without remotes too.
    this.ctx.inject(['remotes'], (ctx) => {
      const report = checked(z.tuple([z.string()]), (_call, fault) =>
        this.ctx.logger.error(`The page could not draw ${fault}`),
      )
      ctx.effect(() => ctx.remotes.register('pageFaults', { report }), 'page faults: remote')
    })
  }

  graph(): ClientGraph {
    return this.#current
  }

  /** Calls `listener` after every change of the graph. */
  onGraphChanged(listener: () => void): () => void {
    // Wrapped, so that one function registered twice is two entries and each returned function
    // removes its own.
    const entry = () => listener()
    this.#listeners.add(entry)
    return () => void this.#listeners.delete(entry)
  }

  #refresh(): void {
    const next = this.#read()
    // The comparison is by text, so the same modules in another order count as a change.
    if (JSON.stringify(next) === JSON.stringify(this.#current)) return
    this.#current = next
    // `#current` is already the new graph when listeners call `graph()`. The copy keeps a listener
    // that is added meanwhile out of this round.
    for (const listener of [...this.#listeners]) listener()
  }

  #read(): ClientGraph {
    return { modules: this.ctx.loader.entries.flatMap((entry) => this.#moduleOf(entry) ?? []) }
  }

  #moduleOf({ id, disabled, package: owner }: LoaderEntry): ClientModule | undefined {
    const manifest = owner?.manifest as Manifest | undefined
    const file = manifest?.exports?.['./client']?.default
    // An empty `client` object is enough to count; `inject` then becomes an empty list.
    if (!owner || disabled || !manifest?.kvr?.client || !file) return undefined
    return {
      name: owner.name,
      row: id,
      url: this.#addressOf(path.join(owner.dir, file)),
      inject: manifest.kvr.client.inject ?? [],
    }
  }

  /**
   * For a file that the server gives no address, '/x/client.js' becomes '/_kvr/missing/client.js'.
   */
  #addressOf(file: string): string {
    try {
      return this.ctx.webServer.addressOf(file)
    } catch {
      // The page does not find it there either, and can say which module is missing.
      return `/_kvr/missing/${path.basename(file)}`
    }
  }
}

interface Manifest {
  exports?: Record<string, { default?: string } | undefined>
  kvr?: { client?: { inject?: string[] } }
}
