import type { SlotProps } from '@kestrove-ai/kvr-client'
import { Tooltip } from '@kestrove-ai/kvr-client-ui-primitives'
import Download from 'lucide-react/icons/download'
import LoaderCircle from 'lucide-react/icons/loader-circle'
import RefreshCw from 'lucide-react/icons/refresh-cw'
import { useEffect, useRef, useState } from 'react'
import type { DesktopUpdatesView } from '../updates-contract.ts'
import type { DesktopUpdatesApi } from './desktop-updates-api.ts'
import { percentOf } from './update-progress.ts'

interface Props extends Pick<SlotProps, 't'> {
  api: DesktopUpdatesApi
  /** There is room for words. */
  wide: boolean
}

const ICONS = { available: Download, downloading: LoaderCircle, ready: RefreshCw }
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
  const Icon = ICONS[phase]
  const icon = <Icon size={16} aria-hidden />
  const look = (kind: string) => `kvr-update-indicator kvr-update-indicator--${kind}${wide ? '' : ' vlq-railControl'}`

  if (phase === 'ready' || (phase === 'available' && !view?.canDownload)) {
    const action = t(installing ? 'checking' : phase === 'ready' ? 'installNow' : 'openDownload')
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it keeps clicks from what the button may stand in.
      <span style={{ display: 'contents' }} onClick={(event) => event.stopPropagation()}>
        {/* Shown after the click as well, which is when an install fails. */}
        <Tooltip label={hasFailed ? t('installFailed') : action} side="right" delay={HOVER_MS} byClick>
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
        </Tooltip>
      </span>
    )
  }
  const percent = phase === 'downloading' && view?.progress ? `${Math.round(percentOf(view.progress))}% · ` : ''
  const title = `${percent}${t(TITLES[phase])}`
  return (
    <Tooltip label={title} side="right" delay={HOVER_MS}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard reaches what it says, as the pointer does. */}
      <span role="status" aria-label={title} tabIndex={0} className={look(phase)}>
        {icon}
      </span>
    </Tooltip>
  )
}

const HOVER_MS = 350
