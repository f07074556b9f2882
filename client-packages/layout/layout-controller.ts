/*
 * Turns calls from the rest of the page into actions of the layout store and exposes its
 * `panelInfo` part for reading. The layout state stays in the store; the one thing kept here is
 * the abort controller of the latest navigation, which a newer navigation, a panel choice or
 * disposal ends.
 */
import type { ExternalStore, Store } from '@kestrove-ai/kvr-client-store'
import type { Layout, PanelInfo } from '@kestrove-ai/kvr-client-ui-layout/client'
import type { LayoutState, layoutStore } from './layout-store.ts'

type Panels = ReturnType<typeof layoutStore.create>['actions']

/** The service `layout`: what the rest of the page may do with the frame. */
export class LayoutController implements Layout {
  readonly panelInfo: ExternalStore<PanelInfo>
  readonly #panels: Panels
  readonly #hasMainPanel: (key: string) => boolean
  #navigation = new AbortController()

  constructor(store: Store<LayoutState, Panels>, hasMainPanel: (key: string) => boolean) {
    this.#panels = store.actions
    this.#hasMainPanel = hasMainPanel
    this.panelInfo = { getSnapshot: () => store.getSnapshot().panelInfo, subscribe: store.subscribe }
  }

  /**
   * The check comes before any change, so an unknown key throws and leaves both the navigation and
   * the shown panel as they were. Null passes unchecked.
   */
  selectPanel(panelId: string | null): void {
    if (panelId !== null && !this.#hasMainPanel(panelId))
      throw new Error(`layout.selectPanel: main panel "${panelId}" is not registered`)
    this.#navigation.abort()
    this.#panels.selectPanel(panelId)
  }

  beginNavigation(): AbortSignal {
    this.#navigation.abort()
    this.#navigation = new AbortController()
    return this.#navigation.signal
  }

  toggleSidebar(): void {
    this.#panels.toggleSidebar()
  }

  openRightbar(track: boolean, fullscreen: boolean): void {
    this.#panels.openRightbar(track, fullscreen)
  }

  closeRightbar(): void {
    this.#panels.closeRightbar()
  }

  dispose(): void {
    this.#navigation.abort()
  }
}
