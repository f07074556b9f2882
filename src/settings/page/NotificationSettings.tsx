import type { ConfigForm } from '@kestrove-ai/kvr-api-remotes/client'
import { useStore } from '@kestrove-ai/kvr-client-store'
import type { GroupProps } from './DesktopSettingsSection.tsx'
import { Group, ToggleRow } from './settings-controls.tsx'

const DETAILS = {
  notifyOnTurnCompletion: 'turnCompletion',
  notifyOnTurnFailure: 'turnFailure',
  notifyOnJobCompletion: 'jobCompletion',
  notifyOnJobFailure: 'jobFailure',
  quickReplyOnTurnCompletion: 'quickReply',
  notifyOnApprovalRequest: 'approvalRequest',
  notifyOnQuestion: 'questionRequest',
}

/** Which notifications of the system appear. The switches show what the host has stored. */
export function NotificationSettings({ t, busy, run, form }: GroupProps & { form: ConfigForm }) {
  const { status, writable, value } = useStore(form)
  const isOn = (field: string) => value?.[field] !== false
  const disabled = status !== 'ready' || !writable || busy !== undefined
  const toggle = (field: string, label: string, off = disabled) => (
    <ToggleRow
      key={field}
      label={t(label)}
      checked={isOn(field)}
      disabled={off}
      onChange={(next) => void run('notification', () => form.set(field, next))}
    />
  )
  return (
    <Group title={t('notificationsTitle')} intro={t('notificationsIntro')}>
      {status === 'unavailable' && <p className="kvrDesktopSettings__notice">{t('readOnly')}</p>}
      {toggle('enabled', 'notificationsEnabled')}
      <div className="kvrDesktopSettings__details">
        {Object.entries(DETAILS).map(([field, label]) => toggle(field, label, disabled || !isOn('enabled')))}
      </div>
    </Group>
  )
}
