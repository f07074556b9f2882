import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { Fiber } from '@kestrove-ai/ravlin'

/** The page modules that the host wants to run: `globalThis.__KVR_CLIENT_GRAPH__` at the start, later by `sync`. */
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
  /** Packages whose page modules must be there first. */
  inject: readonly string[]
}

export interface ClientEntry {
  readonly options: { name: string }
  readonly disabled: boolean
  readonly fiber?: Fiber
}

export interface ClientLoader {
  readonly entries: readonly ClientEntry[]
  /** Settles when the activation under way has finished; fails when a module failed. */
  await(): Promise<void>
}

export interface Modules {
  readonly manifest: {
    plugins: readonly { id: string }[]
    modules: readonly { id: string; inject: readonly string[] }[]
  }
  importError(id: string): Error | undefined
  readonly entries: {
    readonly state: ExternalStore<{ failures: readonly { id: string; message: string }[] }>
    /** Starts, renews and stops modules until exactly those of the graph run. */
    sync(graph: ClientGraph): Promise<void>
    /** Loads the failed modules again. */
    retry(): Promise<void>
  }
}
