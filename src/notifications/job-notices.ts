import type {} from '@kestrove-ai/kvr-jobs'
import type { Context } from '@kestrove-ai/ravlin'
import type { Notice } from 'desktop-webview'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import type { AttentionParts } from './attention-requests.ts'
import type { DesktopNotificationSettings } from './notification-settings.ts'
import { settingsOf } from './notification-settings.ts'
import { NOTIFICATION_COPY } from './texts.ts'

/** Tells of the end of what agents have left running, unless somebody waited for it. */
export function followJobs({ jobs }: Context, { runtime, settings }: Omit<AttentionParts, 'tasks'>): () => void {
  return jobs.events.subscribe({}, ({ type, awaited, job: { status } }) => {
    if (type !== 'settled' || awaited || (status !== 'completed' && status !== 'failed')) return
    const notice = noticeOf(status, settings(), runtime.locale)
    if (notice) runtime.notifyAttention(notice)
  })
}

/** Tells of a scheduled run, also while the user looks at the window. */
export function notifyAutomation(
  runtime: Pick<DesktopRuntime, 'locale' | 'showNotification'>,
  preference: 'all' | 'important' | 'fail' | 'none',
  status: 'completed' | 'failed',
): void {
  if (preference === 'none' || (preference === 'fail' && status === 'completed')) return
  const notice = noticeOf(status, settingsOf(runtime), runtime.locale)
  if (notice) runtime.showNotification(notice)
}

function noticeOf(
  status: 'completed' | 'failed',
  { enabled, notifyOnJobCompletion, notifyOnJobFailure }: DesktopNotificationSettings,
  locale: DesktopLocale,
): Notice | undefined {
  const isWanted = enabled && (status === 'completed' ? notifyOnJobCompletion : notifyOnJobFailure)
  return isWanted ? NOTIFICATION_COPY[locale][`job-${status}`] : undefined
}
