import type { ExternalStore, Store, StoreDefinition } from '@kestrove-ai/kvr-client-store'
import type { ComponentType, ReactNode } from 'react'
import type { CommonTexts, RootHooks } from './index.ts'

export interface SlotDeclaration {
  /** `single` shows the entry that wins, `keyed` the one asked for by key, `list` all of them in order. */
  kind: 'single' | 'keyed' | 'list'
  /** Entries of a `session` slot belong to the conversation in which the slot is drawn. */
  scope: 'root' | 'session'
  /** The slot stands in a line of text. */
  inline?: boolean
}

export interface SlotOptions {
  /** The slot to fill. */
  name: string
  id?: string
  /** Selects the entry of a keyed slot. */
  key?: string
  /** Position in a list, ascending. */
  order?: number
  /** Where only one entry shows, the lower number wins; 0 unless given. */
  priority?: number
  registrant?: string
  /** The namespace of the texts that the component gets as `t`. */
  locale?: string
  label?: string | (() => string)
  /** The slots that the component draws in turn. They exist as long as this registration. */
  children?: Record<string, SlotDeclaration>
  /** Reaches the component as `useStore` and `actions`; made once per registration. */
  store?: { create(): Store<any, any> }
  /** Further properties, asked for when the component appears, with its conversation in a `session` slot. `hooks` become `use<Name>`. */
  inject?: (sessionId?: string) => { hooks?: Record<string, HookSource>; [property: string]: unknown }
}

export interface SlotEntry {
  readonly options: SlotOptions
  readonly component: ComponentType<any>
}

/** A store that a component selects from, or one that is found by the hook's arguments. */
export type HookSource = ExternalStore<any> | ((...args: any[]) => ExternalStore<any> | undefined)

type HookOf<S> =
  S extends ExternalStore<infer T>
    ? { (): T; <R>(select: (snapshot: T) => R): R }
    : S extends (...args: infer A) => ExternalStore<infer T> | undefined
      ? (...args: A) => T | undefined
      : never

export type HooksOf<H> = { [K in keyof H & string as `use${Capitalize<K>}`]: HookOf<H[K]> }

/**
 * Answers the text of a key. Whoever names its `Texts` can't ask for one that isn't there; what is only known to be a
 * string, as what the host says, may be asked for anyway.
 */
export type Translate<Texts = any> = <Key extends string>(
  key: KeyIn<Key, keyof (Texts & CommonTexts) & string>,
  values?: Record<string, unknown>,
) => string

type KeyIn<Key, Keys> = Key extends unknown ? ([Extract<Keys, Key>] extends [never] ? Keys : Key) : never

export type RenderSlot = (
  name: string,
  owner?: Record<string, unknown>,
  /** `entryKey` picks one entry by its key or id; `sessionId` names the conversation of `session` slots from here on. */
  options?: { entryKey?: string; sessionId?: string },
) => ReactNode

/** What every slot component gets beside its owner's properties and those of its registration. */
export type SlotProps<Texts = any> = {
  t: Translate<Texts>
  renderSlot: RenderSlot
  /** Draws a component that was registered with `registerFactory`. */
  renderFactorySlot: (name: string, props?: Record<string, unknown>) => ReactNode
  /** In a `session` slot: whether the user may do this to its conversation. */
  useAccess: (action: string) => boolean
} & HooksOf<RootHooks>

/** The properties that `store` adds. */
export type StoreProps<D> =
  D extends StoreDefinition<infer S, infer A> ? { useStore: HookOf<ExternalStore<S>>; actions: A } : never

export interface Slots {
  register(options: SlotOptions, component: ComponentType<any>): () => void
  /** Runs `setup` while a slot of this name exists, and calls what it answers when the slot goes away. */
  inject(name: string, setup: () => (() => void) | undefined): () => void
  /** The entries of a slot as they are shown; the same array until something changes. */
  entries(name: string): readonly SlotEntry[]
  /** The same under its longer name. */
  entriesOfSlot(name: string): readonly SlotEntry[]
  subscribe(name: string, listener: () => void): () => void
  /** Rises with every change of the slot's entries. */
  getVersion(name: string): number
  provideRoot<K extends keyof RootHooks | (string & {})>(
    name: K,
    source: K extends keyof RootHooks ? RootHooks[K] : HookSource,
  ): () => void
  registerFactory(name: string, options: Omit<SlotOptions, 'name'>, component: ComponentType<any>): () => void
}
