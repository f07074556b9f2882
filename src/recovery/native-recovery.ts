/*
 * Asks in native message boxes what to do after a failed start. askForRecovery builds the list of
 * actions, shows their labels as buttons and runs the one whose index comes back. 'restart' or
 * 'quit' ends the loop; an action that gives no result or throws leads to the same question again,
 * with the error added to the text. profileActions offers changes to the profile only if one was
 * passed in, and depends on whether an install is pending for it.
 */
import type { MessageBoxOptions } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopInstallRecoveryStore, DesktopInstallRecoveryTransaction } from './install-recovery.ts'

/**
 * Both languages need the same shape. The confirmation buttons must keep their order, because the
 * code that disables plugins takes index 1 as the yes.
 */
const TEXTS = {
  en: {
    title: 'Velquarin could not start',
    message: 'Choose a recovery action',
    exit: 'Exit',
    restart: 'Restart',
    rollback: 'Restore pre-install configuration',
    retry: 'Retry once',
    restoreLastSuccessful: 'Restore last successful Profile',
    disable: 'Back up and disable third-party plugins',
    confirmation: {
      title: 'Confirm plugin recovery',
      message: 'Back up and persistently disable third-party plugins in this profile?',
      detail:
        'The custom Profile patch will be backed up and removed from composition. Installed files, sessions, accounts and workspaces will not be deleted.',
      buttons: ['Cancel', 'Confirm recovery'],
    },
  },
  zh: {
    title: 'Velquarin 启动失败',
    message: '请选择恢复操作',
    exit: '退出',
    restart: '重启',
    rollback: '恢复安装前配置',
    retry: '仅重试一次',
    restoreLastSuccessful: '恢复上次成功启动的配置',
    disable: '备份并停用第三方插件',
    confirmation: {
      title: '确认恢复插件配置',
      message: '备份并持续停用当前配置的第三方插件？',
      detail: '自定义 Profile patch 将备份后撤出。安装文件、会话、账号和工作区数据不会删除。',
      buttons: ['取消', '确认恢复'],
    },
  },
}

const MAX_DETAIL = 4000
const MAX_FAILURE = 2000

/** What a recovery may change while no host runs. */
export interface RecoverableProfile {
  name: string
  installRecovery: Pick<DesktopInstallRecoveryStore, 'read' | 'requestRetry' | 'restore'>
  /** There when a profile can be brought back as it last started well. */
  restoreLastKnownGood?: () => unknown
  /** Makes everything ready; what it answers switches the plugins off. */
  prepareDisable?: () => Promise<() => Promise<void>>
}

export interface NativeRecoveryOptions {
  locale: DesktopLocale
  show(options: MessageBoxOptions): Promise<number>
  profile?: RecoverableProfile
}

interface Action {
  label: string
  /** Without an answer the question is asked again. */
  run(): Promise<'restart' | 'quit' | undefined>
}

/** Tells why a start failed and lets the user decide what the next one does. */
export async function askForRecovery(detail: string, options: NativeRecoveryOptions): Promise<'restart' | 'quit'> {
  const { locale, show, profile } = options
  const texts = TEXTS[locale]
  // Masked before it is cut, so that the cut cannot split a secret and hide it from the mask. The
  // end is kept: of 5000 characters the first 1000 go.
  const cause = maskSecrets(detail).slice(-MAX_DETAIL)
  let failure = profile ? '' : 'Host shutdown or recovery state is unavailable; configuration changes are disabled.'
  // The actions are gathered again in each round, because a failed one may have changed the state
  // of the install.
  for (;;) {
    const actions: Action[] = [
      { label: texts.exit, run: async () => 'quit' },
      { label: texts.restart, run: async () => 'restart' },
      ...(profile ? await profileActions(texts, profile, show) : []),
    ]
    // The answer is an index into actions. Exit and Restart must stay the first two, as cancelId 0
    // and defaultId 1 point at them.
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
      // An index without an action gives undefined, and the question is asked again.
      const result = await actions[answer]?.run()
      if (result) return result
    } catch (error) {
      // Replaces the failure of an earlier action, while the cause of the failed start stays in
      // the box.
      failure = maskSecrets(messageOf(error)).slice(-MAX_FAILURE)
    }
  }
}

async function profileActions(
  texts: (typeof TEXTS)['en'],
  profile: RecoverableProfile,
  show: NativeRecoveryOptions['show'],
): Promise<Action[]> {
  const { installRecovery, restoreLastKnownGood, prepareDisable } = profile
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
    // In the earlier phases the install can be rolled back but not retried.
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
        await restoreLastKnownGood()
        return 'restart'
      },
    })
  }
  // It is refused while an install waits for its verdict.
  if (prepareDisable && !install) {
    actions.push({
      label: texts.disable,
      run: async () => {
        // Preparation comes before the confirmation, so if it fails, the user sees the error
        // without having agreed to anything. Nothing is switched off until disable runs.
        const disable = await prepareDisable()
        // Anything but the second button returns without a result, which leads back to the main
        // question.
        if ((await show({ type: 'warning', ...texts.confirmation, defaultId: 0, cancelId: 0 })) !== 1) return
        await disable()
        return 'restart'
      },
    })
  }
  return actions
}

/** The install that may have caused the failure, while its files can still be taken back. */
async function pendingInstall(profile: RecoverableProfile): Promise<DesktopInstallRecoveryTransaction | undefined> {
  // A log that cannot be read counts as no install, so the other actions stay on offer.
  const record = await profile.installRecovery.read().catch(() => undefined)
  const open = ['prepared', 'awaiting-restart', 'verifying', 'recovery-pending']
  // An install of another profile is ignored, and so is one in a phase outside this list.
  return record?.profileName === profile.name && open.includes(record.phase) ? record : undefined
}
