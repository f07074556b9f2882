/*
 * Turns the entries of a slot registry into React elements, starting at the slot `root` and going
 * deeper as components call `renderSlot`. A drawn slot subscribes to the registry by its name,
 * picks the entries to show and puts each behind its own error boundary. Context carries the
 * registry and the current conversation downwards, so a nested slot inherits both unless its
 * caller names another conversation. Before a component is drawn, stores and lookups become
 * `use<Name>` hooks that keep their identity as long as their source does.
 */
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { useStore } from '@kestrove-ai/kvr-client-store'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ReactNode } from 'react'
import { Component, createContext, useCallback, useContext, useMemo, useSyncExternalStore } from 'react'
import type { RegisteredEntry, SlotRegistry } from './slot-registry.ts'
import type { HookSource, RenderSlot, SlotDeclaration, Translate } from './slots.ts'

/**
 * The default is `undefined`, and the readers below assert that it isn't: `Slot`, `Entry` and
 * `Failure` work only somewhere under `SlotRoot`.
 */
const PlaceContext = createContext<{ registry: SlotRegistry; sessionId?: string } | undefined>(undefined)

/** Draws whatever is registered in the slot `root`, and through it the whole page. */
export function SlotRoot({ registry, children }: { registry: SlotRegistry; children?: ReactNode }) {
  const place = useMemo(() => ({ registry }), [registry])
  return (
    <PlaceContext value={place}>
      <Slot name="root" />
      {children}
    </PlaceContext>
  )
}

export const renderSlot: RenderSlot = (name, owner, options) => <Slot name={name} owner={owner} {...options} />
const renderFactorySlot = (name: string, props?: Record<string, unknown>) => <Slot name={name} owner={props} />

function Slot(props: { name: string; owner?: Record<string, unknown>; entryKey?: string; sessionId?: string }) {
  const { name, owner, entryKey } = props
  const outer = useContext(PlaceContext)!
  const { registry } = outer
  // A `root` slot in between still hands the conversation on through `place`, though its own
  // entries get none, so a `session` slot further down finds it.
  const sessionId = props.sessionId ?? outer.sessionId
  const place = useMemo(() => ({ registry, sessionId }), [registry, sessionId])
  // The snapshot is a number, so React draws again only when the version differs. Without
  // `useCallback` the slot would subscribe anew after every render.
  useSyncExternalStore(
    useCallback((listener) => registry.subscribe(name, listener), [registry, name]),
    () => registry.getVersion(name),
  )
  const declaration = registry.declaration(name)
  if (!declaration) return null
  const Wrapper = declaration.inline ? 'span' : 'div'
  // A component of a conversation starts anew with another one: nothing typed or opened is carried over.
  const conversation = declaration.scope === 'session' ? sessionId : undefined
  return (
    <PlaceContext value={place}>
      {choose(declaration, registry.entries(name), entryKey).map((entry) => (
        <Wrapper key={entry.serial} data-slot={name} style={{ display: 'contents' }}>
          <Guard key={conversation} place={[name, entry.options.id].filter(Boolean).join(' ')}>
            <Entry entry={entry} owner={owner} sessionId={conversation} />
          </Guard>
        </Wrapper>
      ))}
    </PlaceContext>
  )
}

/**
 * Of priorities 1000 and 0 the entry with 0 is kept. The sort is stable, so equal priorities leave
 * the earlier entry in front, and `toSorted` copies, so the registry's array stays as it is. A
 * list isn't sorted here but keeps the order of `entries`.
 */
function choose(
  { kind }: SlotDeclaration,
  entries: readonly RegisteredEntry[],
  key: string | undefined,
): readonly RegisteredEntry[] {
  // The id counts only for an entry without a key of its own.
  const asked = key === undefined ? entries : entries.filter(({ options }) => (options.key ?? options.id) === key)
  if (kind === 'list') return asked
  return asked.toSorted((left, right) => (left.options.priority ?? 0) - (right.options.priority ?? 0)).slice(0, 1)
}

function Entry({ entry, owner, sessionId }: { entry: RegisteredEntry; owner?: object; sessionId?: string }) {
  const { component: Content, options, store } = entry
  const rootHooks = useStore(useContext(PlaceContext)!.registry.rootHooks)
  const t = useTexts(rootHooks.locale as Texts | undefined, options.locale)
  // `inject` is asked again for another conversation or registration, not on every render, so what
  // it creates lasts between renders.
  const { hooks, ...injected } = useMemo(() => options.inject?.(sessionId) ?? {}, [options, sessionId])
  // Later spreads win: a hook from `inject` replaces a root hook of the same name. `useAccess` has
  // the conversation filled in, so a component passes just the action; without a conversation it
  // isn't given.
  const given = useMemo(() => {
    const access = rootHooks.sessionAccess as ((id: string, action: string) => ExternalStore<boolean>) | undefined
    return {
      ...toHooks(rootHooks),
      ...(sessionId && access && toHooks({ access: (action: string) => access(sessionId, action) })),
      ...(store && { ...toHooks({ store }), actions: store.actions }),
      ...toHooks(hooks),
    }
  }, [rootHooks, hooks, store, sessionId])
  return (
    <Content {...given} {...injected} {...owner} t={t} renderSlot={renderSlot} renderFactorySlot={renderFactorySlot} />
  )
}

/** What the service `locale` is to a slot; it comes as a root hook like everything that any component may read. */
interface Texts extends ExternalStore<unknown> {
  bind(namespace: string): Translate
}

/**
 * Takes the place of a missing store, so that `useStore` still runs and the order of hooks stays
 * the same from render to render.
 */
const NOTHING: ExternalStore<undefined> = { getSnapshot: () => undefined, subscribe: () => () => undefined }
const NO_TEXTS: Texts = { ...NOTHING, bind: () => (key) => key }

function useTexts(texts = NO_TEXTS, namespace = 'common'): Translate {
  const language = useStore(texts)
  // A new function for a new language, so that components which compare their properties follow.
  return useMemo(() => texts.bind(namespace), [texts, namespace, language])
}

/**
 * Weak keys let a hook go together with its source.
 */
const hookOfSource = new WeakMap<HookSource, (...args: any[]) => unknown>()

/** Named `use<Name>`; one source always gives the same function. */
function toHooks(sources: Readonly<Record<string, HookSource>> = {}): Record<string, (...args: any[]) => unknown> {
  return Object.fromEntries(
    Object.entries(sources).map(([name, source]) => {
      let hook = hookOfSource.get(source)
      if (!hook) {
        // A function is taken for a lookup by arguments, anything else for a store to select from.
        hook = typeof source === 'function' ? finding(source) : selecting(source)
        hookOfSource.set(source, hook)
      }
      return [`use${name[0]?.toUpperCase()}${name.slice(1)}`, hook]
    }),
  )
}

function selecting(source: ExternalStore<unknown>) {
  return function useSource(select?: (snapshot: unknown) => unknown) {
    return select ? useStore(source, select) : useStore(source)
  }
}

function finding(find: (...args: any[]) => ExternalStore<unknown> | undefined) {
  // The lookup runs on every render, so other arguments lead to another store, and one that finds
  // nothing reads as `undefined`.
  return function useFound(...args: unknown[]) {
    return useStore(find(...args) ?? NOTHING)
  }
}

export interface GuardProps {
  /** The slot and the entry, for whoever looks for the fault. */
  place: string
  children: ReactNode
}

/** Keeps a fault of one entry from taking the page down. */
class Guard extends Component<GuardProps, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override render() {
    if (!this.state.failed) return this.props.children
    // Clearing the flag mounts the children afresh; if they throw again, the notice comes back.
    return <Failure retry={() => this.setState({ failed: false })} />
  }
}

function Failure({ retry }: { retry: () => void }) {
  // No namespace is passed, so the notice uses `common` and doesn't depend on the texts of the
  // entry that failed.
  const t = useTexts(useStore(useContext(PlaceContext)!.registry.rootHooks).locale as Texts | undefined)
  return (
    <span role="alert" className="kvr-slot-failure">
      {t('part.failed')}
      <Button look="quiet" onClick={retry}>
        {t('retry')}
      </Button>
    </span>
  )
}
