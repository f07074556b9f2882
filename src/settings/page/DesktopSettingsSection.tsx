import type { ConfigForm } from '@kestrove-ai/kvr-api-remotes/client'
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { useEffect, useEffectEvent, useState } from 'react'
import type { DesktopSettingsView } from '../desktop-settings-contract.ts'
import type { DesktopSettingsApi } from './desktop-settings-api.ts'
import { GlobalMemorySettings } from './GlobalMemorySettings.tsx'
import { NotificationSettings } from './NotificationSettings.tsx'
import { ProfileSettings } from './ProfileSettings.tsx'
import { SystemPermissionsSection } from './SystemPermissionsSection.tsx'
import type { SettingsTexts } from './texts/en.ts'

type Operation = 'load' | 'create-profile' | 'select-profile' | 'delete-profile' | 'notification' | 'memory'

/** What each group of the page gets: one thing is done at a time, whichever group it belongs to. */
export interface GroupProps extends Pick<SlotProps<SettingsTexts>, 't'> {
  api: DesktopSettingsApi
  busy: Operation | undefined
  /** The application restarts, or should: what was chosen before would be lost with this page. */
  restarting: boolean
  /** Answers whether the action succeeded. */
  run(operation: Operation, action: () => Promise<void>): Promise<boolean>
}

/** The main process restarts the application by itself; after this time the user is asked to. */
const RESTART_MS = 8000

export function DesktopSettingsSection({
  t,
  api,
  notificationSettings,
}: Pick<GroupProps, 't' | 'api'> & { notificationSettings: ConfigForm }) {
  const [view, setView] = useState<DesktopSettingsView>()
  const [busy, setBusy] = useState<Operation | undefined>('load')
  const [operationFailed, setOperationFailed] = useState(false)
  const [restart, setRestart] = useState<'none' | 'restarting' | 'required'>('none')

  const run: GroupProps['run'] = async (operation, action) => {
    setBusy(operation)
    setOperationFailed(false)
    try {
      await action()
      return true
    } catch (cause) {
      console.warn(`kvr-plugin-desktop: settings page: ${operation}:`, cause)
      // A page that could not be loaded says so where its content is missing.
      setOperationFailed(operation !== 'load')
      return false
    } finally {
      setBusy((now) => (now === operation ? undefined : now))
    }
  }
  const load = () => run('load', async () => setView(await api.read()))
  const begin = useEffectEvent(load)
  useEffect(() => void begin(), [])
  useEffect(() => {
    if (restart !== 'restarting') return
    const timer = setTimeout(() => setRestart('required'), RESTART_MS)
    return () => clearTimeout(timer)
  }, [restart])

  const group = { t, api, busy, restarting: restart !== 'none', run }
  return (
    <div className="kvrDesktopSettings">
      <header>
        <h2>{t('title')}</h2>
        <p>{t('intro')}</p>
      </header>
      {operationFailed && (
        <p role="alert" className="kvrDesktopSettings__news">
          {t('operationFailed')}
        </p>
      )}
      {restart !== 'none' && (
        <p role="status" className="kvrDesktopSettings__news">
          {t(restart === 'restarting' ? 'restarting' : 'restartRequired')}
        </p>
      )}
      <GlobalMemorySettings {...group} />
      <ProfileSettings
        {...group}
        view={view}
        onView={setView}
        onRetry={load}
        onRestart={() => setRestart('restarting')}
      />
      <SystemPermissionsSection t={t} />
      <NotificationSettings {...group} form={notificationSettings} />
    </div>
  )
}
