import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import { IconButton, named, StateDot, Tooltip } from '@kestrove-ai/kvr-client-ui-primitives'
import PanelLeft from 'lucide-react/icons/panel-left'
import Settings from 'lucide-react/icons/settings'
import SquarePen from 'lucide-react/icons/square-pen'
import type { ReactNode, RefCallback } from 'react'
import { useMemo, useState } from 'react'
import type { SidebarHooks } from './client.tsx'
import type { Texts } from './texts.ts'

export interface SidebarServices {
  toggleSidebar: () => void
  startSession: () => void
  openSettings: () => void
  openPanel: (id: string) => void
}

type Props = SlotProps<Texts> & SidebarServices & HooksOf<SidebarHooks>

/** The column at the left: as a narrow rail when it is folded, else with the list of conversations. */
export function Sidebar(props: Props & { collapsed: boolean; drawer: boolean }) {
  const { t, renderSlot, collapsed, drawer, toggleSidebar, startSession, openSettings, openPanel } = props
  const newKeys = useKeys(props, 'session.new')
  const panels = props.usePanels()
  const { activePanelId } = props.usePanelInfo()
  const wide = drawer || !collapsed
  const [useSectionScroller] = useState(keepScroll)
  // The list can be long, and has nothing to do while only the width changes.
  const workspaces = useMemo(
    () =>
      renderSlot('sidebar.workspaces', {
        wide,
        expandSidebar: () => collapsed && toggleSidebar(),
        useSectionScroller,
      }),
    [renderSlot, wide, collapsed, toggleSidebar, useSectionScroller],
  )
  return (
    <nav className="kvr-sidebar" data-rail={!wide || undefined} aria-label={t('label')}>
      <div className="kvr-sidebar-head">
        {wide ? <ToggleButton {...props} label={t('hide')} /> : <LeadingButton {...props} />}
      </div>
      <Entry
        wide={wide}
        label={t('new')}
        keys={newKeys}
        icon={<SquarePen size={16} aria-hidden />}
        onClick={startSession}
      />
      {panels.map(({ options: { id = '', label = id } }) => (
        <Entry
          key={id}
          wide={wide}
          label={typeof label === 'function' ? label() : label}
          icon={renderSlot('sidebar.panel', {}, { entryKey: id })}
          current={activePanelId === id}
          onClick={() => openPanel(id)}
        />
      ))}
      <div className="kvr-sidebar-section" data-kvr-workspace-drop-target>
        {workspaces}
      </div>
      <div className="kvr-sidebar-foot">
        <Entry
          wide={wide}
          label={t('settings')}
          icon={<Settings size={16} aria-hidden />}
          current={activePanelId === 'settings'}
          onClick={openSettings}
        />
        {renderSlot('sidebar.account.indicator', { wide })}
      </div>
    </nav>
  )
}

/** Gives the section's scrolling element its place again after a time in which the rail had no room for it. */
function keepScroll(): () => RefCallback<HTMLElement> {
  let top = 0
  const bind: RefCallback<HTMLElement> = (element) => {
    if (!element) return undefined
    // Asked for nothing too, the browser would lay out a page that is still being made.
    if (top) element.scrollTop = top
    const remember = () => {
      top = element.scrollTop
    }
    element.addEventListener('scroll', remember, { passive: true })
    return () => element.removeEventListener('scroll', remember)
  }
  return () => bind
}

/** Brings the sidebar back. While its list can't be seen, this tells of a conversation that waits for the user. */
export function LeadingButton(props: Props) {
  const { t } = props
  const isAsked = useHiddenQuestion(props)
  return (
    <span className="kvr-sidebar-show">
      <ToggleButton {...props} label={isAsked ? named(t('show'), t('waits')) : t('show')} />
      {isAsked && <StateDot state="warning" />}
    </span>
  )
}

function useHiddenQuestion({ useSessionStatus, useSessions, usePanelInfo }: Props): boolean {
  const statuses = useSessionStatus()
  const isConversationShown = usePanelInfo(({ activePanelId }) => activePanelId === null)
  const asked = Object.keys(statuses).filter((id) => statuses[id]?.pendingInteraction)
  return useSessions(({ byId }) =>
    asked.some((id) => byId[id] && !(isConversationShown && byId[id].retainedBy.mainView)),
  )
}

function ToggleButton(props: Props & { label: string }) {
  return (
    <IconButton
      label={props.label}
      keys={useKeys(props, 'sidebar.left.toggle')}
      side="right"
      onClick={props.toggleSidebar}
    >
      <PanelLeft size={17} aria-hidden />
    </IconButton>
  )
}

function Entry(props: {
  wide: boolean
  label: string
  keys?: string
  icon: ReactNode
  current?: boolean
  onClick: () => void
}) {
  const { wide, label, keys, icon, current, onClick } = props
  return (
    <Tooltip label={label} keys={keys} side="right" disabled={wide}>
      <button
        type="button"
        className="kvr-sidebar-entry"
        aria-label={label}
        aria-current={current ? 'page' : undefined}
        onClick={onClick}
      >
        {icon}
        {wide && <span>{label}</span>}
        {wide && keys && <kbd aria-hidden>{keys}</kbd>}
      </button>
    </Tooltip>
  )
}

function useKeys({ useShortcuts }: Props, id: string): string | undefined {
  return useShortcuts((rows) => rows.find((row) => row.id === id)?.keys)
}
