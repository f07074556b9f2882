/*
 * Holds the fixed wording of the recovery window in English and Chinese, looked up by locale. The
 * English object is also the type of the table, so a key added there must get a translation before
 * the code compiles. No entry is a function or has a placeholder: paths are appended by whoever
 * shows the text.
 */
import type { DesktopLocale } from '../common/native-texts.ts'

/**
 * Declared without `as const`, so the strings have the type `string`; with literal types the
 * Chinese wording would not compile. For the same reason `buttons` is a plain `string[]`, and the
 * compiler checks neither the number nor the order of its labels: a translation has to keep cancel
 * first and confirm second.
 */
const en = {
  title: 'Velquarin Recovery',
  plugins: 'Temporarily disable a plugin',
  diagnostics: 'Diagnostics',
  disabledSuccess: 'The plugin is now marked disabled. Restart Desktop to apply the change.',
  /** While an install waits for its verdict. */
  disabledPending:
    'The plugin is now marked disabled. Choose whether to retry the protected installation or restore its pre-install configuration.',
  rollbackSuccess: 'The pre-install configuration was restored. Restart Desktop to continue.',
  retrySuccess: 'One startup retry was authorized. Restart Desktop to continue.',
  diagnosticsRequired: 'Diagnostics were not saved, so configuration recovery was not started.',
  profileChosen: 'Profile selection saved. Restart Velquarin to apply it.',
  restored: {
    title: 'Profile restored',
    body: 'The last successful Profile and configuration were restored. Restart Velquarin to continue.',
  },
  /** These go before paths. */
  filesSetAside: 'Files that had been changed meanwhile were set aside:',
  fileSetAside: 'The next start does without this file. It is kept as:',
  backup: 'The former configuration is kept in:',
  confirmDisableAll: {
    title: 'Confirm plugin recovery',
    message: 'Back up and persistently disable third-party plugins?',
    detail:
      'The custom Profile patch will be backed up and removed. Installed files, sessions, accounts and workspaces will not be deleted.',
    buttons: ['Cancel', 'Confirm recovery'],
  },
}

/** What the recovery window says by itself; its page has the rest. */
export const RECOVERY_TEXTS: Record<DesktopLocale, typeof en> = {
  en,
  zh: {
    title: 'Velquarin 恢复',
    plugins: '暂时禁用插件',
    diagnostics: '诊断信息',
    disabledSuccess: '插件已标记为禁用。请重新启动 Desktop 使改动生效。',
    disabledPending: '插件已标记为禁用。请选择重试这次受保护安装，或恢复安装前配置。',
    rollbackSuccess: '安装前配置已恢复。请重新启动 Desktop。',
    retrySuccess: '已授权一次启动重试。请重新启动 Desktop。',
    diagnosticsRequired: '诊断信息尚未保存，因此没有开始恢复配置。',
    profileChosen: '配置选择已保存。请重新启动 Velquarin。',
    restored: {
      title: '配置已恢复',
      body: '已恢复上次成功启动的配置及其快照。请重新启动 Velquarin。',
    },
    filesSetAside: '期间被更改过的文件已另行保存：',
    fileSetAside: '下次启动将不再使用这个文件。文件已保留为：',
    backup: '原来的配置保存在：',
    confirmDisableAll: {
      title: '确认恢复插件配置',
      message: '备份并持续停用当前配置的第三方插件？',
      detail: '自定义 Profile patch 将备份后撤出。安装文件、会话、账号和工作区数据不会删除。',
      buttons: ['取消', '确认恢复'],
    },
  },
}
