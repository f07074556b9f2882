import type { LayoutInfo } from './layout-store.ts'

/** Below this width the sidebar is folded unless it is asked for. */
export const SIDEBAR_AUTO_COLLAPSE = 1024
/** Below this width it lies over the page. */
export const DRAWER_BELOW = 768
export const SIDEBAR_WIDTH = 280
export const RIGHTBAR_MIN = 300
export const RIGHTBAR_MAX_RATIO = 0.7
export const RIGHTBAR_DEFAULT_RATIO = 0.45

const RAIL = 56
const CENTRE_MIN = 400
const DRAWER_MARGIN = 48

/** What the page around the frame says of the window. */
export interface Surroundings {
  windowsTitlebar: boolean
  macos: boolean
  /** A screen that folds in its middle, held like a book. */
  folded: boolean
}

export type FrameGeometry = ReturnType<typeof frameGeometry>

/** Where everything in the frame stands, from what was dragged and opened and from the room there is. */
export function frameGeometry(info: LayoutInfo, { windowsTitlebar, macos, folded }: Surroundings) {
  const { viewportWidth, rightbarShown, rightbarTrack } = info
  const narrow = viewportWidth < SIDEBAR_AUTO_COLLAPSE
  const drawer = viewportWidth < DRAWER_BELOW && !windowsTitlebar
  const centred = folded && viewportWidth >= DRAWER_BELOW
  const collapsed = narrow ? !info.narrowExpanded : info.sidebar === 0
  const open = info.sidebar || SIDEBAR_WIDTH
  // A drawer takes no room from the columns.
  const sidebar = collapsed || drawer ? 0 : open
  const rightbar = info.rightbar ?? viewportWidth * RIGHTBAR_DEFAULT_RATIO
  const rail = drawer || macos || windowsTitlebar ? 0 : RAIL

  const columns = computeColumns(viewportWidth, sidebar, rightbarTrack ? rightbar : 0, rail, centred)
  // In a narrow window the sidebar folds when the right bar opens, so its room counts as free until then.
  const beside = narrow && !rightbarShown ? 0 : sidebar
  return {
    columns,
    template: `${columns.sidebar}px minmax(${columns.rightbar ? CENTRE_MIN : 0}px, 1fr) minmax(0px, ${
      columns.rightbar ? clampRightbar(rightbar, viewportWidth) : 0
    }px)`,
    drawer,
    centred,
    collapsed,
    sidebarWidth: drawer ? Math.max(0, Math.min(open, viewportWidth - DRAWER_MARGIN)) : columns.sidebar,
    /** What the right bar may fill, also while it is closed; 0 where there is no room for it. */
    rightbarWidth: computeColumns(viewportWidth, beside, rightbar, rail, centred).rightbar,
  }
}

/** Shares the width out. The centre keeps its least width beside a right bar, which goes without room first. */
export function computeColumns(
  viewport: number,
  sidebar: number,
  rightbar: number,
  collapsedWidth = RAIL,
  centred = false,
): { sidebar: number; centre: number; rightbar: number } {
  const left = sidebar === 0 ? collapsedWidth : centred ? viewport / 2 : clampSidebar(sidebar)
  const room = viewport - left - CENTRE_MIN
  const right = rightbar === 0 || room < RIGHTBAR_MIN ? 0 : Math.min(room, clampRightbar(rightbar, viewport))
  return { sidebar: left, centre: Math.max(0, viewport - left - right), rightbar: right }
}

export function clampSidebar(px: number): number {
  return clamp(px, 264, 420)
}

export function clampRightbar(px: number, viewport: number): number {
  return clamp(px, RIGHTBAR_MIN, Math.max(RIGHTBAR_MIN, Math.round(viewport * RIGHTBAR_MAX_RATIO)))
}

function clamp(px: number, min: number, max: number): number {
  return Math.min(Math.max(Math.round(px), min), max)
}
