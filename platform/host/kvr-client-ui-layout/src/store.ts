import { defineStore } from '@kestrove-ai/kvr-client-store'

export interface PanelInfo {
  /** The panel that covers the conversation; null while the conversation shows. */
  activePanelId: string | null
}

/** Below this width the sidebar lies over the page and stays closed until it is asked for. */
const DRAWER_BELOW = 768

export const layoutStore = defineStore({
  state: () => ({
    panelInfo: { activePanelId: null } as PanelInfo,
    sidebarOpen: true,
    drawer: false,
    drawerOpen: false,
  }),
  actions: {
    selectPanel(draft, panelId: string | null) {
      draft.panelInfo.activePanelId = panelId
      draft.drawerOpen = false
    },
    toggleSidebar(draft) {
      if (draft.drawer) draft.drawerOpen = !draft.drawerOpen
      else draft.sidebarOpen = !draft.sidebarOpen
    },
    setWidth(draft, width: number) {
      const drawer = width < DRAWER_BELOW
      if (drawer === draft.drawer) return
      draft.drawer = drawer
      draft.drawerOpen = false
    },
  },
})
