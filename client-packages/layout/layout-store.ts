import { defineStore } from '@kestrove-ai/kvr-client-store'
import type { PanelInfo } from '@kestrove-ai/kvr-client-ui-layout/client'
import {
  clampRightbar,
  clampSidebar,
  DRAWER_BELOW,
  RIGHTBAR_DEFAULT_RATIO,
  SIDEBAR_AUTO_COLLAPSE,
  SIDEBAR_WIDTH,
} from './columns.ts'

export interface LayoutInfo {
  /** In pixels, like every width here; 0 when it is folded. */
  sidebar: number
  viewportWidth: number
  /** In a narrow window the sidebar stays folded until it is asked for. */
  narrowExpanded: boolean
  /** Nothing until the right bar has had a width. */
  rightbar: number | null
  rightbarShown: boolean
  /** Whether the right bar has a column of its own or lies over the page. */
  rightbarTrack: boolean
  rightbarFullscreen: boolean
  /** The last change left the full screen, which does not glide. */
  rightbarInstant: boolean
}

export interface LayoutState {
  panelInfo: PanelInfo
  layoutInfo: LayoutInfo
}

export const layoutStore = defineStore({
  state: (): LayoutState => ({
    panelInfo: { activePanelId: null },
    layoutInfo: {
      sidebar: SIDEBAR_WIDTH,
      viewportWidth: window.innerWidth,
      narrowExpanded: false,
      rightbar: null,
      rightbarShown: false,
      rightbarTrack: false,
      rightbarFullscreen: false,
      rightbarInstant: false,
    },
  }),
  actions: {
    selectPanel({ panelInfo, layoutInfo }, panelId: string | null) {
      panelInfo.activePanelId = panelId
      if (layoutInfo.viewportWidth < DRAWER_BELOW) layoutInfo.narrowExpanded = false
    },
    /** Shows the conversation when the panel in front of it has gone. */
    retainMainPanels({ panelInfo }, keys: readonly (string | undefined)[]) {
      if (panelInfo.activePanelId !== null && !keys.includes(panelInfo.activePanelId)) panelInfo.activePanelId = null
    },
    setSidebar({ layoutInfo }, px: number) {
      layoutInfo.rightbarInstant = false
      layoutInfo.sidebar = clampSidebar(px)
    },
    toggleSidebar({ layoutInfo }) {
      layoutInfo.rightbarInstant = false
      if (layoutInfo.viewportWidth < SIDEBAR_AUTO_COLLAPSE) layoutInfo.narrowExpanded = !layoutInfo.narrowExpanded
      else layoutInfo.sidebar = layoutInfo.sidebar === 0 ? SIDEBAR_WIDTH : 0
    },
    setViewportWidth({ layoutInfo }, width: number) {
      if (width === layoutInfo.viewportWidth) return
      const crosses = (limit: number) => width < limit !== layoutInfo.viewportWidth < limit
      if (crosses(SIDEBAR_AUTO_COLLAPSE) || crosses(DRAWER_BELOW)) layoutInfo.narrowExpanded = false
      layoutInfo.rightbarInstant = false
      layoutInfo.viewportWidth = width
    },
    setRightbar({ layoutInfo }, px: number) {
      layoutInfo.rightbarInstant = false
      layoutInfo.rightbar = clampRightbar(px, layoutInfo.viewportWidth)
    },
    openRightbar({ layoutInfo }, track: boolean, fullscreen: boolean) {
      const { rightbarShown, rightbarTrack, rightbarFullscreen, viewportWidth } = layoutInfo
      if (!rightbarShown || rightbarTrack !== track || rightbarFullscreen !== fullscreen)
        layoutInfo.rightbarInstant = rightbarFullscreen && !fullscreen
      if (!rightbarShown && viewportWidth < SIDEBAR_AUTO_COLLAPSE) layoutInfo.narrowExpanded = false
      layoutInfo.rightbar ??= clampRightbar(viewportWidth * RIGHTBAR_DEFAULT_RATIO, viewportWidth)
      layoutInfo.rightbarShown = true
      layoutInfo.rightbarTrack = track
      layoutInfo.rightbarFullscreen = fullscreen
    },
    closeRightbar({ layoutInfo }) {
      if (layoutInfo.rightbarShown) layoutInfo.rightbarInstant = layoutInfo.rightbarFullscreen
      layoutInfo.rightbarShown = false
      layoutInfo.rightbarTrack = false
      layoutInfo.rightbarFullscreen = false
    },
  },
})
