/*
 * Gives sidebar entries their icons and tooltips in one uniform style. Callers pick an icon by
 * name from a fixed table and need not import the icon library, while size and stroke are set
 * here. The tooltip wraps its child and shares one side, delay and width among all its uses.
 */
import { Tooltip } from '@kestrove-ai/kvr-client-ui-primitives'
import BookOpen from 'lucide-react/icons/book-open'
import ChartNoAxesColumn from 'lucide-react/icons/chart-no-axes-column'
import Clock from 'lucide-react/icons/clock'
import Download from 'lucide-react/icons/download'
import Funnel from 'lucide-react/icons/funnel'
import Globe from 'lucide-react/icons/globe'
import House from 'lucide-react/icons/house'
import LoaderCircle from 'lucide-react/icons/loader-circle'
import Mail from 'lucide-react/icons/mail'
import MessageCircleMore from 'lucide-react/icons/message-circle-more'
import PanelLeftClose from 'lucide-react/icons/panel-left-close'
import PanelLeftOpen from 'lucide-react/icons/panel-left-open'
import Plug from 'lucide-react/icons/plug'
import RefreshCw from 'lucide-react/icons/refresh-cw'
import SquarePen from 'lucide-react/icons/square-pen'
import type { ReactNode } from 'react'

/**
 * The keys make up the type of `name`. A new entry can be used at once, and removing one makes its
 * users fail to compile.
 */
const icons = {
  chat: House,
  workbench: ChartNoAxesColumn,
  inquiries: Funnel,
  mail: Mail,
  messages: MessageCircleMore,
  website: Globe,
  schedule: Clock,
  plugin: Plug,
  knowledge: BookOpen,
  new: SquarePen,
  panel: PanelLeftClose,
  panelExpand: PanelLeftOpen,
  refresh: RefreshCw,
  download: Download,
  loading: LoaderCircle,
}

/** Gives everything that the product adds to the sidebar the same look. */
export function SidebarIcon({ name }: { name: keyof typeof icons }) {
  const Icon = icons[name]
  return (
    <span className="vlq-icon vlq-sidebarIcon" aria-hidden>
      <Icon size={18} strokeWidth={1.75} data-sidebar-icon={name} />
    </span>
  )
}

interface TooltipProps {
  label: string
  disabled?: boolean
  /** Shows it on a click too. */
  byClick?: boolean
  children: ReactNode
}

export function SidebarTooltip({ label, ...properties }: TooltipProps) {
  // Made a block because a maximum width has no effect on an inline span. Longer labels wrap at
  // 224 pixels.
  const text = <span style={{ display: 'block', maxWidth: 224 }}>{label}</span>
  // The rest is spread last. Since `label` was taken out of it, the plain string cannot replace
  // the wrapped text.
  return <Tooltip label={text} side="right" delay={350} {...properties} />
}
