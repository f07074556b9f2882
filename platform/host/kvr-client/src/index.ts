import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { Context, Events } from '@kestrove-ai/ravlin'
import type { ClientLoader, Modules } from './client-plugins.ts'
import type { ContextMenus } from './context-menus.tsx'
import type { Shortcuts } from './shortcuts.ts'
import type { Slots } from './slots.ts'

export type { ClientEntry, ClientGraph, ClientLoader, ClientModule, Modules } from './client-plugins.ts'
export type { ContextMenuItem, ContextMenuSource, ContextMenus, ContextMenuTarget } from './context-menus.tsx'
export { INDEX_PAGE, PAGE_SCRIPT_FILE, PAGE_SCRIPT_PATH } from './index-page.ts'
export { MODULES_MARK } from './modules-mark.ts'
export type { Shortcut, ShortcutAnswer, ShortcutRow, Shortcuts } from './shortcuts.ts'
export type {
  HookSource,
  HooksOf,
  RenderSlot,
  SlotDeclaration,
  SlotEntry,
  SlotOptions,
  SlotProps,
  Slots,
  StoreProps,
  Translate,
} from './slots.ts'

/** Services of the page by name. A page package that provides one adds it here by declaration merging. */
export interface PageServices {
  loader: ClientLoader
  modules: Modules
  slots: Slots
  shortcuts: Shortcuts
  contextMenus: ContextMenus
}

/** Stores that every slot component can read as `use<Name>`; given with `slots.provideRoot`. */
export interface RootHooks {
  contextMenu: ExternalStore<ContextMenus>
  contextMenuTarget: ContextMenus['active']
}

/** Texts that every page package may use beside its own. Whoever has them adds their names here. */
export interface CommonTexts {}

type Name = keyof PageServices | (string & {})
type ServiceOf<N> = N extends keyof PageServices ? PageServices[N] : any

/** The plugin context as a page package sees it: the same container as the host's, with the page's services. */
export interface PageContext extends PageServices, Pick<Context, 'fiber' | 'effect' | 'emit' | 'bail' | 'on'> {
  readonly root: PageContext
  readonly logger: Context['logger']
  readonly reflect: Pick<PageContext, 'provide'>
  get<N extends Name>(name: N): ServiceOf<N> | undefined
  provide<N extends Name>(name: N, value: ServiceOf<N>): () => Promise<void>
  inject(names: readonly Name[], work: (ctx: PageContext) => unknown): () => Promise<void>
  extend(overrides: Record<string, unknown>): PageContext
  /** A child with events and a life of its own, such as one conversation. */
  isolate(name: string): PageContext
  waterfall(event: keyof Events | (string & {}), ...args: any[]): any
}
