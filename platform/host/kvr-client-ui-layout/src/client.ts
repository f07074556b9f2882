import type {} from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

export interface PanelInfo {
  /** The panel that covers the conversation; null while the conversation shows. */
  activePanelId: string | null
}

/** The page's frame: which panel the main column shows, and the columns beside it. */
export interface Layout {
  readonly panelInfo: ExternalStore<PanelInfo>
  /** Shows the entry of the slot `main` with this key; null shows the conversation. Ends the navigation under way. */
  selectPanel(panelId: string | null): void
  /** For whoever is about to show something that takes time: its signal aborts when the user goes elsewhere. */
  beginNavigation(): AbortSignal
  toggleSidebar(): void
  /** Shows the right bar, with `track` in a column of its own and else over the page. */
  openRightbar(track: boolean, fullscreen: boolean): void
  closeRightbar(): void
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    layout: Layout
  }
  interface RootHooks {
    panelInfo: ExternalStore<PanelInfo>
  }
}

/** The product brings a frame of its own, which does all of the above. */
export function apply(): void {}
