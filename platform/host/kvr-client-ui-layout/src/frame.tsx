/*
 * Draws the sidebar, the main column and the overlay, each filled from a slot. The width of the
 * frame element goes into the store, which decides whether the sidebar is a drawer, and that comes
 * back here as state. While the drawer is open the main column is inert; while it is closed the
 * drawer is.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { SlotProps, StoreProps } from '@kestrove-ai/kvr-client'
import { useEffect, useRef } from 'react'
import type { layoutStore } from './store.ts'

const SIDEBAR_WIDTH = 272
const RAIL_WIDTH = 56

export function Frame({
  renderSlot,
  useStore,
  actions,
  usePanelInfo,
  useSessions,
}: SlotProps & StoreProps<typeof layoutStore>) {
  const frame = useRef<HTMLDivElement>(null)
  const { sidebarOpen, drawer, drawerOpen } = useStore()
  const { activePanelId } = usePanelInfo()
  // A panel over the conversation gives undefined, which leaves the product's name alone in the
  // window title.
  const title = useSessions(({ ids, byId }) => {
    const current = ids.find((id) => byId[id]?.retainedBy.mainView)
    return current && activePanelId === null ? byId[current]?.displayTitle : undefined
  })
  const collapsed = drawer ? !drawerOpen : !sidebarOpen
  // Only a sidebar beside the page shrinks to the rail. A closed drawer keeps its 272 pixels and
  // is merely inert.
  const width = collapsed && !drawer ? RAIL_WIDTH : SIDEBAR_WIDTH

  useEffect(() => {
    // The observer also reports once when it starts, so the first width needs no measuring of its
    // own.
    const observer = new ResizeObserver(([entry]) => actions.setWidth(entry!.contentRect.width))
    observer.observe(frame.current!)
    return () => observer.disconnect()
  }, [actions])
  useEffect(() => {
    document.title = title ? `${title} — Kestrove Vantrel` : 'Kestrove Vantrel'
  }, [title])

  return (
    <div
      ref={frame}
      className="kvr-frame"
      data-sidebar-drawer={drawer || undefined}
      data-sidebar-collapsed={collapsed || undefined}
    >
      {drawer && !collapsed && (
        <div className="kvr-frame-mask" data-sidebar-mask onPointerDown={actions.toggleSidebar} />
      )}
      <div className="kvr-frame-sidebar" style={{ width }} inert={drawer && collapsed}>
        {renderSlot('sidebar', { collapsed, width, drawer })}
      </div>
      <main className="kvr-frame-main" inert={drawer && !collapsed} data-global-panel={activePanelId ?? undefined}>
        {renderSlot('main', {}, { entryKey: activePanelId ?? 'conversation' })}
      </main>
      {drawer && <div className="kvr-frame-leading">{renderSlot('shell.leading')}</div>}
      <div className="kvr-frame-overlay" data-shell-overlay>
        {renderSlot('shell.overlay')}
      </div>
    </div>
  )
}
