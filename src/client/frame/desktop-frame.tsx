import type { RenderSlot } from '@kestrove-ai/kvr-client'
import type { ComponentType, ReactNode } from 'react'
import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { FrameProps, LayoutState } from '../../../client-packages/layout/index.ts'
import type { DesktopClientEnvironment } from '../../common/environment-contract.ts'

interface DesktopFrameProps {
  /** What the host gives the frame. */
  native: FrameProps
  NativeFrame: ComponentType<FrameProps>
  environment: DesktopClientEnvironment
}

/** The page's frame with what the desktop window adds: room for the site editor, and captions where the system draws none. */
export function DesktopFrame({ native, NativeFrame, environment: { mode, platform } }: DesktopFrameProps) {
  const { useStore, renderSlot } = native
  const [sidebarPanelHidden, setSidebarPanelHidden] = useState(false)
  const [conversationClaimed, setConversationClaimed] = useState(false)
  const caption = mode === 'advanced' && CAPTIONS[platform]

  const useFrameStore = useMemo(
    () => (sidebarPanelHidden ? withHiddenSidebar(useStore) : useStore),
    [sidebarPanelHidden, useStore],
  )
  const renderFrameSlot = useCallback<RenderSlot>(
    (name, owner, options) => {
      if (name === 'sidebar') {
        return (
          <SidebarSurface {...(owner as unknown as SidebarOwner)}>
            {renderSlot(name, { ...owner, sidebarPanelHidden, setSidebarPanelHidden }, options)}
          </SidebarSurface>
        )
      }
      const content = renderSlot(name, owner, options)
      if (name === 'main') {
        return (
          <div className="kvrDesktopConversationSurface" data-editor-active={conversationClaimed || undefined}>
            {!conversationClaimed && content}
            {renderSlot('desktop.visual-editor', {
              conversation: conversationClaimed ? content : undefined,
              setConversationClaimed,
            })}
          </div>
        )
      }
      if (name === 'shell.overlay' && caption) {
        return (
          <>
            <div className={caption} aria-hidden />
            {content}
          </>
        )
      }
      return content
    },
    [renderSlot, sidebarPanelHidden, conversationClaimed, caption],
  )

  return (
    <div className="kvrDesktopFrame" data-desktop-mode={mode} data-desktop-platform={platform}>
      <NativeFrame {...native} useStore={useFrameStore} renderSlot={renderFrameSlot} />
    </div>
  )
}

const CAPTIONS = { darwin: 'kvrDesktopMacCaptionRow', win32: 'kvrDesktopWindowsCaptionRow', linux: undefined }

interface SidebarOwner {
  width: number
  drawer: boolean
  collapsed: boolean
}

function SidebarSurface({ width, drawer, collapsed, children }: SidebarOwner & { children: ReactNode }) {
  const surface = useRef<HTMLDivElement>(null)
  const visible = drawer && collapsed ? 0 : width
  useLayoutEffect(() => {
    const frame = surface.current?.closest<HTMLElement>('.kvrDesktopFrame')
    frame?.style.setProperty('--kvr-desktop-content-left', `${visible}px`)
  }, [visible])
  return (
    <div ref={surface} className="kvrDesktopUpstreamSidebar">
      {children}
    </div>
  )
}

/** The frame's store as it would be with a folded sidebar; what is stored stays as it is. */
function withHiddenSidebar(useStore: FrameProps['useStore']): FrameProps['useStore'] {
  const project = createHiddenSidebarProjection()
  return ((select = (state: LayoutState): unknown => state) =>
    useStore((state) => select(project(state)))) as FrameProps['useStore']
}

/** The same copy for the same state, so that a component that selects from it sees no change where there is none. */
function createHiddenSidebarProjection(): (state: LayoutState) => LayoutState {
  let last: { state: LayoutState; copy: LayoutState } | undefined
  return (state) => {
    if (last?.state !== state)
      last = { state, copy: { ...state, layoutInfo: { ...state.layoutInfo, sidebar: 0, narrowExpanded: false } } }
    return last.copy
  }
}
