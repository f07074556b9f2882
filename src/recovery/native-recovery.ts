import type { MessageBoxOptions } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopInstallRecoveryStore, DesktopInstallRecoveryTransaction } from './install-recovery.ts'

const TEXTS = {
  en: {
    title: 'Velquarin could not start',
    message: 'Choose a recovery action',
    exit: 'Exit',
    restart: 'Restart',
    rollback: 'Restore pre-install configuration',
    retry: 'Retry once',
    restoreLastSuccessful: 'Restore last successful Profile',
  },
  zh: {
    title: 'Velquarin 启动失败',
    message: '请选择恢复操作',
    exit: '退出',
    restart: '重启',
    rollback: '恢复安装前配置',
    retry: '仅重试一次',
    restoreLastSuccessful: '恢复上次成功启动的配置',
  },
}

const MAX_DETAIL = 4000
const MAX_FAILURE = 2000

/** What a recovery may change while no host runs. */
export interface RecoverableProfile {
  name: string
  installRecovery: Pick<DesktopInstallRecoveryStore, 'read' | 'requestRetry' | 'restore'>
  /** There when another profile was the last one that started well. */
  restoreLastKnownGood?: () => void
}

export interface NativeRecoveryOptions {
  locale: DesktopLocale
  show(options: MessageBoxOptions): Promise<number>
  profile?: RecoverableProfile
}

interface Action {
  label: string
  run(): Promise<'restart' | 'quit'>
}

/** Tells why a start failed and lets the user decide what the next one does. */
export async function askForRecovery(detail: string, options: NativeRecoveryOptions): Promise<'restart' | 'quit'> {
  const { locale, show, profile } = options
  const texts = TEXTS[locale]
  const cause = maskSecrets(detail).slice(-MAX_DETAIL)
  let failure = profile ? '' : 'Host shutdown or recovery state is unavailable; configuration changes are disabled.'
  for (;;) {
    const actions: Action[] = [
      { label: texts.exit, run: async () => 'quit' },
      { label: texts.restart, run: async () => 'restart' },
      ...(profile ? await profileActions(texts, profile) : []),
    ]
    const answer = await show({
      type: 'error',
      title: texts.title,
      message: texts.message,
      detail: [cause, failure].filter(Boolean).join('\n\n'),
      buttons: actions.map(({ label }) => label),
      defaultId: 1,
      cancelId: 0,
    })
    try {
      const result = await actions[answer]?.run()
      if (result) return result
    } catch (error) {
      failure = maskSecrets(messageOf(error)).slice(-MAX_FAILURE)
    }
  }
}

async function profileActions(texts: (typeof TEXTS)['en'], profile: RecoverableProfile): Promise<Action[]> {
  const { installRecovery, restoreLastKnownGood } = profile
  const install = await pendingInstall(profile)
  const actions: Action[] = []
  if (install) {
    const { transactionId, packageName, phase, failureReason = 'startup-failed' } = install
    actions.push({
      label: `${texts.rollback} (${packageName})`,
      run: async () => {
        await installRecovery.restore(transactionId, failureReason)
        return 'restart'
      },
    })
    if (phase === 'recovery-pending') {
      actions.push({
        label: `${texts.retry} (${packageName})`,
        run: async () => {
          await installRecovery.requestRetry(transactionId)
          return 'restart'
        },
      })
    }
  }
  if (restoreLastKnownGood) {
    actions.push({
      label: texts.restoreLastSuccessful,
      run: async () => {
        restoreLastKnownGood()
        return 'restart'
      },
    })
  }
  return actions
}

/** The install that may have caused the failure, while its files can still be taken back. */
async function pendingInstall(profile: RecoverableProfile): Promise<DesktopInstallRecoveryTransaction | undefined> {
  const record = await profile.installRecovery.read().catch(() => undefined)
  const open = ['prepared', 'awaiting-restart', 'verifying', 'recovery-pending']
  return record?.profileName === profile.name && open.includes(record.phase) ? record : undefined
}
