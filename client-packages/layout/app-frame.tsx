/*
 * Draws the page's columns and the slots within them, with all widths taken from `frameGeometry`
 * at each drawing. Data runs in a circle: the measured width of the frame and the widths dragged
 * at the column edges go into the layout store, the store causes a new drawing, and the geometry
 * worked out there becomes grid columns, inline widths and slot props. States such as collapsed,
 * dragging or animating reach the styles as data attributes on the outer element.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { HooksOf, SlotProps, StoreProps } from '@kestrove-ai/kvr-client'
import { type CSSProperties, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { ColumnDragLine } from './column-drag-line.tsx'
import { type FrameGeometry, frameGeometry, RIGHTBAR_MIN } from './columns.ts'
import { DocumentTitle } from './document-title.tsx'
import { useDrawerKeyboard } from './drawer-keyboard.ts'
import type { foldedLandscape } from './folded-landscape.ts'
import { useFrameMotion } from './frame-motion.ts'
import type { layoutStore } from './layout-store.ts'
import { SIDEBAR_MODAL } from './toggle-shortcut.ts'

export type FrameProps = SlotProps &
  StoreProps<typeof layoutStore> &
  HooksOf<{ foldedLandscape: typeof foldedLandscape }>

/** The page's outermost part: three columns, what lies over and under them, and the edges to drag. */
export function AppFrame({
  useStore,
  actions,
  renderSlot,
  usePanelInfo,
  useFoldedLandscape,
  useSessions,
  t,
}: FrameProps) {
  const frame = useRef<HTMLDivElement>(null)
  const sidebar = useRef<HTMLDivElement>(null)
  const info = useStore(({ layoutInfo }) => layoutInfo)
  const { activePanelId } = usePanelInfo()
  const [dragging, setDragging] = useState(false)

  const { viewportWidth, rightbarShown, rightbarTrack, rightbarFullscreen, rightbarInstant } = info
  // These marks on the root element are read at each drawing but not watched, so a change to them
  // shows only when something else draws the frame again.
  const marks = document.documentElement.dataset
  const windowsTitlebar = marks.windowsTitlebar !== undefined
  const macos = marks.platform === 'darwin'
  const geometry = frameGeometry(info, { windowsTitlebar, macos, folded: useFoldedLandscape() })
  const { columns, drawer, centred, collapsed, sidebarWidth, rightbarWidth } = geometry
  // While this holds, the sidebar acts as a modal dialog: the centre, right bar, bottom and
  // leading parts become inert, and a click on the mask closes it. A drawer that is closed is
  // inert itself, so the focus cannot land in it out of sight.
  const drawerOpen = drawer && !collapsed
  const motion = useFrameMotion({ frame, geometry, rightbarTrack, viewportWidth })

  useFrameWidth(frame, actions.setViewportWidth)
  useDrawerKeyboard(sidebar, drawerOpen, actions.toggleSidebar)

  // The template names the wanted width of the right bar as a maximum and leaves the final sharing
  // to the grid, so a wish for more room in the centre can be met by styles alone.
  const style: CSSProperties & Record<`--${string}`, string> = { gridTemplateColumns: roomForCentre(geometry) }
  if (windowsTitlebar) style['--kvr-windows-sidebar-width'] = `${columns.sidebar}px`

  // Flags are written as `|| undefined` because React would render a false data attribute as the
  // text "false", and a selector for its presence would then match. Most slots are drawn within
  // `useMemo`, so a step of a drag does not draw the main slot again: its entry depends on the
  // active panel, not on any width. A new prop passed to such a slot must also join its dependency
  // list.
  return (
    <div
      ref={frame}
      className="kvr-frame"
      style={style}
      data-sidebar-collapsed={collapsed || undefined}
      data-sidebar-drawer={drawer || undefined}
      data-sidebar-instant={motion.drawerInstant || undefined}
      data-rightbar-collapsed={columns.rightbar === 0 || undefined}
      data-rightbar-fullscreen={rightbarFullscreen || undefined}
      data-rightbar-instant={rightbarInstant || undefined}
      data-dragging={dragging || undefined}
      data-animating={motion.animating || undefined}
      onTransitionEnd={motion.onTransitionEnd}
    >
      <DocumentTitle usePanelInfo={usePanelInfo} useSessions={useSessions} />
      {drawer && (
        <div
          className="kvr-frame-mask"
          data-sidebar-mask
          aria-hidden
          onClick={drawerOpen ? actions.toggleSidebar : undefined}
        />
      )}
      <div
        ref={sidebar}
        className="kvr-frame-sidebar"
        style={drawer ? { width: sidebarWidth } : undefined}
        inert={drawer && collapsed}
        {...(drawerOpen && {
          role: 'dialog',
          'aria-modal': true,
          'aria-label': t('sidebar'),
          'data-shortcut-modal': SIDEBAR_MODAL,
        })}
      >
        <div style={{ width: sidebarWidth }}>
          {useMemo(
            () => renderSlot('sidebar', { collapsed, width: sidebarWidth, drawer }),
            [renderSlot, collapsed, sidebarWidth, drawer],
          )}
        </div>
      </div>
      <main className="kvr-frame-centre" inert={drawerOpen}>
        <div className="kvr-frame-panel" data-global-panel={activePanelId ?? undefined}>
          {useMemo(
            () => renderSlot('main', {}, { entryKey: activePanelId ?? 'conversation' }),
            [renderSlot, activePanelId],
          )}
        </div>
      </main>
      <div className="kvr-frame-rightbar" data-rightbar-col inert={drawerOpen}>
        {useMemo(
          () => renderSlot('rightbar', { width: rightbarWidth, viewportWidth, canShow: rightbarWidth > 0 }),
          [renderSlot, rightbarWidth, viewportWidth],
        )}
      </div>
      <div className="kvr-frame-bottom" data-shell-bottom inert={drawerOpen}>
        {useMemo(() => renderSlot('shell.bottom'), [renderSlot])}
      </div>
      <div className="kvr-frame-overlay" data-shell-overlay>
        {useMemo(() => renderSlot('shell.overlay'), [renderSlot])}
      </div>
      {(drawer || (macos && collapsed)) && (
        <div className="kvr-frame-leading" data-shell-leading inert={drawerOpen}>
          {renderSlot('shell.leading')}
        </div>
      )}
      {!drawer && !centred && !collapsed && (
        <ColumnDragLine
          side="sidebar"
          at={columns.sidebar}
          width={columns.sidebar}
          resize={actions.setSidebar}
          hold={setDragging}
        />
      )}
      {rightbarShown && !rightbarFullscreen && rightbarWidth > 0 && (
        <ColumnDragLine
          side="rightbar"
          at={viewportWidth - rightbarWidth}
          width={rightbarWidth}
          resize={actions.setRightbar}
          hold={setDragging}
        />
      )}
    </div>
  )
}

/** A frame that is hidden has no width; the last one stays. */
function useFrameWidth(frame: React.RefObject<HTMLElement | null>, store: (width: number) => void): void {
  // Kept stable between drawings, because the effect below depends on it and would otherwise build
  // a new observer each time.
  const measure = useCallback(() => {
    const width = frame.current?.clientWidth
    if (width) store(width)
  }, [frame, store])
  // By the time a layout effect runs the ref is filled, which is what the `!` relies on.
  useLayoutEffect(() => {
    // The browser asks once for each picture, before it is drawn, and so for the first.
    const observer = new ResizeObserver(measure)
    observer.observe(frame.current!)
    return () => observer.disconnect()
  }, [frame, measure])
}

/** What the centre shows may need more room beside a right bar than a conversation does, which keeps its least width. */
function roomForCentre({ template, columns }: FrameGeometry): string {
  // The most that the centre may claim: the whole width less the sidebar's column and the right
  // bar's least width. With a rail of 56 in a frame of 1000 that is 1000 - 356 = 644, however much
  // more is asked for.
  const most = `calc(100% - ${columns.sidebar + RIGHTBAR_MIN}px)`
  // The pattern wants a least width that does not begin with 0, so it matches `minmax(400px, 1fr)`
  // beside a right bar and leaves `minmax(0px, 1fr)` alone when there is none. `$1` puts the
  // matched 400px back as the default of the custom property. If the form of the template in
  // `frameGeometry` changes, this pattern must change with it, or the wish is silently ignored.
  return template.replace(/minmax\(([1-9]\d*px), 1fr\)/, `minmax(min(var(--kvr-frame-centre-min, $1), ${most}), 1fr)`)
}
