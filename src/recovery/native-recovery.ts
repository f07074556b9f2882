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
  },
  zh: {
    title: 'Velquarin 启动失败',
    message: '请选择恢复操作',
    exit: '退出',
    restart: '重启',
    rollback: '恢复安装前配置',
    retry: '仅重试一次',
  },
}

const MAX_DETAIL = 4000
const MAX_FAILURE = 2000

export interface NativeRecoveryOptions {
  locale: DesktopLocale
  show(options: MessageBoxOptions): Promise<number>
  /** Only when the host has stopped: then the profile's files may be changed. */
  installRecovery?: Pick<DesktopInstallRecoveryStore, 'read' | 'requestRetry' | 'restore'>
}

/** Tells why a start failed and lets the user decide what the next one does. */
export async function askForRecovery(detail: string, options: NativeRecoveryOptions): Promise<'restart' | 'quit'> {
  const texts = TEXTS[options.locale]
  const cause = maskSecrets(detail).slice(-MAX_DETAIL)
  let failure = ''
  for (;;) {
    const install = await pendingInstall(options.installRecovery)
    const actions = [
      { label: texts.exit, run: async () => 'quit' as const },
      { label: texts.restart, run: async () => 'restart' as const },
      ...installActions(texts, options.installRecovery, install),
    ]
    const answer = await options.show({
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

function installActions(
  texts: (typeof TEXTS)['en'],
  log: NativeRecoveryOptions['installRecovery'],
  install: DesktopInstallRecoveryTransaction | undefined,
) {
  if (!log || !install) return []
  const rollback = {
    label: `${texts.rollback} (${install.packageName})`,
    run: async () => {
      const { status } = await log.restore(install.transactionId)
      if (status === 'manual-recovery-required') {
        throw new Error('The profile was changed after the installation and was left as it is. Repair it by hand.')
      }
      return 'restart' as const
    },
  }
  if (install.phase !== 'recovery-pending') return [rollback]
  const retry = {
    label: `${texts.retry} (${install.packageName})`,
    run: async () => {
      await log.requestRetry(install.transactionId)
      return 'restart' as const
    },
  }
  return [rollback, retry]
}

/** The install that may have caused the failure, while its files can still be taken back. */
async function pendingInstall(log: NativeRecoveryOptions['installRecovery']) {
  const record = await log?.read().catch(() => undefined)
  const open = ['prepared', 'awaiting-restart', 'verifying', 'recovery-pending']
  return record && open.includes(record.phase) ? record : undefined
}
