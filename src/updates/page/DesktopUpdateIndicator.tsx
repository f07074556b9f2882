import type { SlotProps } from '@kestrove-ai/kvr-client'
import { useEffect, useRef, useState } from 'react'
import { SidebarIcon, SidebarTooltip } from '../../../client-packages/sidebar-icon.tsx'
import type { DesktopUpdatesView } from '../updates-contract.ts'
import type { DesktopUpdatesApi } from './desktop-updates-api.ts'
import type { Texts } from './texts.ts'
import { percentOf } from './update-progress.ts'

interface Props extends Pick<SlotProps<Texts>, 't'> {
  api: DesktopUpdatesApi
  /** There is room for words. */
  wide: boolean
}

const ICONS = { available: 'download', downloading: 'loading', ready: 'refresh' } as const
const TITLES = { available: 'availableTitle', downloading: 'downloading', ready: 'readyTitle' }

/** Tells in the sidebar that there is a newer release, and has it installed once it is here. */
export function DesktopUpdateIndicator({ api, t, wide }: Props) {
  const [view, setView] = useState<DesktopUpdatesView>()
  const [installing, setInstalling] = useState(false)
  const [hasFailed, setHasFailed] = useState(false)
  const isAsked = useRef(false)
  useEffect(
    () =>
      api.subscribe((next) => {
        // An install looks for something newer first, which is no reason for the button to go.
        if (!isAsked.current || next.phase !== 'checking') setView(next)
      }),
    [api],
  )

  const install = async () => {
    if (isAsked.current) return
    isAsked.current = true
    setInstalling(true)
    setHasFailed(false)
    await api.install().catch(() => setHasFailed(true))
    isAsked.current = false
    setInstalling(false)
  }

  const phase = view?.phase
  if (phase !== 'available' && phase !== 'downloading' && phase !== 'ready') return null
  const icon = <SidebarIcon name={ICONS[phase]} />
  const look = (kind: string) => `kvr-update-indicator kvr-update-indicator--${kind}${wide ? '' : ' vlq-railControl'}`

  if (phase === 'ready' || (phase === 'available' && !view?.canDownload)) {
    const action = t(installing ? 'checking' : phase === 'ready' ? 'installNow' : 'openDownload')
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it keeps clicks from what the button may stand in.
      <span style={{ display: 'contents' }} onClick={(event) => event.stopPropagation()}>
        {/* Shown after the click as well, which is when an install fails. */}
        <SidebarTooltip label={hasFailed ? t('installFailed') : action} byClick>
          <button
            type="button"
            className={look('actionable')}
            aria-label={action}
            // Not `disabled`, which would take the focus away.
            aria-disabled={installing || undefined}
            onClick={install}
          >
            {icon}
            {wide && phase === 'ready' && <span>{action}</span>}
          </button>
        </SidebarTooltip>
      </span>
    )
  }
  const percent = phase === 'downloading' && view?.progress ? `${Math.round(percentOf(view.progress))}% · ` : ''
  const title = `${percent}${t(TITLES[phase])}`
  return (
    <SidebarTooltip label={title}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard reaches what it says, as the pointer does. */}
      <span role="status" aria-label={title} tabIndex={0} className={look(phase)}>
        {icon}
      </span>
    </SidebarTooltip>
  )
}
