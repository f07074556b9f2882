import type { SlotProps } from '@kestrove-ai/kvr-client'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import { useState } from 'react'
import type { DesktopSettingsApi } from './desktop-settings-api.ts'
import type { SettingsTexts } from './texts/en.ts'

type Props = Pick<SlotProps<SettingsTexts>, 't'> & { api: Pick<DesktopSettingsApi, 'openTerminal'> }

/** Stands in the header of the settings. The terminal itself is a window of its own. */
export function DesktopTerminalSettingsAction({ t, api }: Props) {
  const [state, setState] = useState<'idle' | 'opening' | 'failed'>('idle')
  const open = async () => {
    setState('opening')
    try {
      await api.openTerminal()
      setState('idle')
    } catch {
      setState('failed')
    }
  }
  return (
    <div className="kvrDesktopSettingsTerminal">
      {state === 'failed' && <span role="alert">{t('openTerminalError')}</span>}
      <Button look="quiet" busy={state === 'opening'} onClick={open}>
        {t(state === 'opening' ? 'openingTerminal' : 'openTerminal')}
      </Button>
    </div>
  )
}
