/*
 * Keeps the page's slots: which names are declared, which entries fill them, and who wants to hear
 * of changes. Registering an entry can declare child slots, which last as long as the entry does.
 * Setups given to `inject` run while their slot is declared and are released when its last
 * declaration goes. Each change to entries or declarations raises the slot's version and then
 * calls its listeners.
 */
import type { ExternalStore, Store } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { HookSource, SlotDeclaration, SlotEntry, SlotOptions, Slots } from './slots.ts'

/** The slots as the page's own code sees them, with what drawing needs. */
export interface SlotRegistry extends Slots {
  entries(name: string): readonly RegisteredEntry[]
  declaration(name: string): SlotDeclaration | undefined
  readonly rootHooks: ExternalStore<Readonly<Record<string, HookSource>>>
}

export interface RegisteredEntry extends SlotEntry {
  readonly serial: number
  readonly store?: Store<any, any>
}

interface Slot {
  entries: readonly RegisteredEntry[]
  /**
   * A name may be declared more than once. The first declaration counts, and the slot stays
   * declared until the last one is gone.
   */
  declarations: readonly SlotDeclaration[]
  version: number
  listeners: Set<() => void>
  setups: Set<Setup>
}

interface Setup {
  run: () => (() => void) | undefined
  /**
   * Set only while the setup is in effect and gave something to undo.
   */
  release?: () => void
}

/**
 * One shared array, so that asking twice for an unknown slot gives the same reference.
 */
const NO_ENTRIES: readonly RegisteredEntry[] = []

/** `page` are the slots that exist without a registration. */
export function createSlotRegistry(page: Readonly<Record<string, SlotDeclaration>>): SlotRegistry {
  const slots = new Map<string, Slot>()
  let serial = 0
  const rootHooks = createSnapshotStore<Readonly<Record<string, HookSource>>>({})

  // Makes the slot on first use, so entries, listeners and setups may come before the declaration.
  function at(name: string): Slot {
    let slot = slots.get(name)
    if (!slot) {
      slot = { entries: NO_ENTRIES, declarations: [], version: 0, listeners: new Set(), setups: new Set() }
      slots.set(name, slot)
    }
    return slot
  }

  function changed(slot: Slot): void {
    slot.version += 1
    // Goes over a copy, because a listener may subscribe or leave while it is called.
    for (const listener of [...slot.listeners]) listener()
  }

  function declare(name: string, declaration: SlotDeclaration): () => void {
    const slot = at(name)
    slot.declarations = [...slot.declarations, declaration]
    changed(slot)
    // Only the step from none to one starts the setups. The copy matters: a setup that injects
    // into the same slot has its new one started by `inject`, and going over the live set would
    // start it again.
    if (slot.declarations.length === 1) for (const setup of [...slot.setups]) start(name, setup)
    return () => {
      slot.declarations = slot.declarations.filter((other) => other !== declaration)
      if (!slot.declarations.length) for (const setup of slot.setups) end(setup)
      changed(slot)
    }
  }

  function register(options: SlotOptions, component: SlotEntry['component']): () => void {
    const slot = at(options.name)
    const entry: RegisteredEntry = { serial: ++serial, options, component, store: options.store?.create() }
    // The sort is stable, so entries with equal order and priority stay in the order of
    // registration.
    slot.entries = [...slot.entries, entry].sort(byPlace)
    // Before the listeners are called, so that whoever draws the new entry finds its child slots
    // declared. On release the entry goes first and its children follow, the last one first.
    const children = Object.entries(options.children ?? {}).map(([name, child]) => declare(name, child))
    changed(slot)
    return once(() => {
      slot.entries = slot.entries.filter((other) => other !== entry)
      changed(slot)
      for (const release of children.reverse()) release()
    })
  }

  for (const [name, declaration] of Object.entries(page)) declare(name, declaration)
  const entries = (name: string) => slots.get(name)?.entries ?? NO_ENTRIES

  return {
    register,
    registerFactory(name, options, component) {
      const close = declare(name, { kind: 'single', scope: 'root' })
      const release = register({ ...options, name }, component)
      return once(() => {
        release()
        close()
      })
    },
    inject(name, run) {
      const { setups, declarations } = at(name)
      const setup: Setup = { run }
      setups.add(setup)
      if (declarations.length) start(name, setup)
      return once(() => {
        // Taken out first, so that a declaration made during the release can't start it again.
        setups.delete(setup)
        end(setup)
      })
    },
    entries,
    entriesOfSlot: entries,
    declaration: (name) => slots.get(name)?.declarations[0],
    getVersion: (name) => slots.get(name)?.version ?? 0,
    subscribe(name, listener) {
      const { listeners } = at(name)
      // A function of its own for each subscription: the same listener given twice is called
      // twice, and each release removes just its own.
      const entry = () => listener()
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    rootHooks,
    provideRoot(name, source) {
      if (Object.hasOwn(rootHooks.getSnapshot(), name)) throw new Error(`root hook ${name} is already provided`)
      rootHooks.set({ ...rootHooks.getSnapshot(), [name]: source as HookSource })
      return once(() => {
        const { [name as string]: _, ...rest } = rootHooks.getSnapshot()
        rootHooks.set(rest)
      })
    },
  }
}

/**
 * When `run` throws, `release` stays as it was, undefined, and a later `end` has nothing to undo.
 */
function start(name: string, setup: Setup): void {
  try {
    setup.release = setup.run()
  } catch (error) {
    // The slot belongs to someone else, who must not fail with its guest.
    console.error(`slot ${name}: a registration failed:`, error)
  }
}

function end(setup: Setup): void {
  const { release } = setup
  // Cleared before the call, so a release that leads back here doesn't run twice.
  setup.release = undefined
  release?.()
}

function byPlace(left: SlotEntry, right: SlotEntry): number {
  const { order: a = 0, priority: p = 0 } = left.options
  const { order: b = 0, priority: q = 0 } = right.options
  return a - b || p - q
}

function once(release: () => void): () => void {
  let done = false
  return () => {
    if (done) return
    // Set before the call, so that a release which calls itself, or throws, isn't run again.
    done = true
    release()
  }
}
