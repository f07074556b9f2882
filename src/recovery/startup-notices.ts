/*
 * Tells the user in a message box that a plugin install was rolled back, and updates the stored
 * record only after the box was shown. The settling function asks the store which files were set
 * aside, hands them to the notice function and stops if that answers false, so the record stays
 * for a later attempt. A failing dialog or a failing write to the store is logged and not thrown.
 */
import type { MessageBoxOptions } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopInstallRecoveryStore, DesktopInstallRecoveryTransaction } from './install-recovery.ts'

interface NoticeOptions {
  locale: DesktopLocale
  show(options: MessageBoxOptions): Promise<unknown>
  logger: { error(text: string): void }
}

/**
 * Both locales need the same keys, since the notice destructures whichever entry the locale picks.
 * `setAside` is a heading and appears only when there are paths to list below it.
 */
const INSTALL_ROLLBACK = {
  en: {
    title: 'Plugin installation rolled back',
    message: (name: string) => `Velquarin restored the configuration from before ${name} was installed.`,
    detail:
      'The previous startup did not pass its health check. Velquarin saved diagnostics locally and restored package.json, pnpm-lock.yaml, and pnpm-workspace.yaml. Diagnostics are not uploaded automatically.',
    setAside: 'Files that had been changed since the installation were set aside:',
    button: 'OK',
  },
  zh: {
    title: '插件安装已回滚',
    message: (name: string) => `Velquarin 已恢复安装 ${name} 前的配置。`,
    detail:
      '上一次启动未能通过健康验证。Velquarin 已在本地保存诊断信息，并恢复 package.json、pnpm-lock.yaml 和 pnpm-workspace.yaml；诊断信息不会自动上传。',
    setAside: '安装后被更改过的文件已另行保存：',
    button: '知道了',
  },
}

/** Answers whether the user has seen it. */
export async function showInstallRollbackNotice(
  packageName: string,
  options: NoticeOptions,
  filesSetAside: readonly string[] = [],
): Promise<boolean> {
  const { title, message, detail, setAside, button } = INSTALL_ROLLBACK[options.locale]
  try {
    // Whatever the box answers counts as seen: there is a single button, and index 0 serves as
    // both default and cancel.
    await options.show({
      type: 'info',
      title,
      message: message(packageName),
      detail: filesSetAside.length ? [detail, '', setAside, ...filesSetAside].join('\n') : detail,
      buttons: [button],
      defaultId: 0,
      cancelId: 0,
    })
    return true
  } catch (error) {
    options.logger.error(`kvr-plugin-desktop: failed to show install rollback notice: ${messageOf(error)}`)
    return false
  }
}

/** Tells of a plugin install that was taken back, until it has been seen; only then may another one begin. */
export async function settleInstallRollback(
  { transactionId, packageName, receiptId }: DesktopInstallRecoveryTransaction,
  installRecovery: Pick<DesktopInstallRecoveryStore, 'clear' | 'filesSetAside' | 'markRollbackNotified'>,
  options: NoticeOptions,
): Promise<void> {
  if (!(await showInstallRollbackNotice(packageName, options, installRecovery.filesSetAside(transactionId)))) return
  try {
    // Another market still wants to know that its receipt is void, and clears the record then.
    if (/^(?:kvr-market|manual):/.test(receiptId)) await installRecovery.clear(transactionId)
    else await installRecovery.markRollbackNotified(transactionId)
  } catch (error) {
    // The user has seen the notice by now, but the record may be unchanged, so a later call can
    // show it again.
    options.logger.error(`kvr-plugin-desktop: failed to persist install rollback notice: ${messageOf(error)}`)
  }
}
