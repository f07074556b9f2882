/*
 * Gathers the texts of the updates page in eight languages under one set of keys. Chinese and
 * English are written here, the other six come from files of their own. The Chinese object defines
 * the keys, and its type holds the English one to them.
 */
import { de } from './texts/de.ts'
import { es } from './texts/es.ts'
import { fr } from './texts/fr.ts'
import { ja } from './texts/ja.ts'
import { pt } from './texts/pt.ts'
import { ru } from './texts/ru.ts'

/**
 * Registration and lookup both use this name; with different ones no text would be found.
 */
export const DESKTOP_UPDATES_LOCALE_NAMESPACE = 'desktop.updates'

/**
 * Deliberately not `as const`: the values are typed as plain strings, so a translation can differ.
 * Some keys are put together or mapped elsewhere, such as checkFailed and pluginChecked, so a
 * search for a key may not show its use.
 */
const zh = {
  nav: '更新',
  eyebrow: '软件更新',
  title: '更新',
  description: '检查客户端新版本，同时自动更新一个可升级的市场插件。',
  pluginChecking: '正在检查并更新市场插件…',
  pluginUpdated: '插件已更新，重启客户端后生效。',
  pluginWaiting: '插件安装忙碌或等待重启，后续检查将继续更新。',
  pluginChecked: '市场插件检查完成。',
  pluginFailed: '插件更新失败，将在下次检查时重试。',
  currentVersion: '当前版本',
  versionUnknown: '—',
  checkForUpdates: '检查更新',
  checking: '正在检查更新…',
  upToDate: '已是最新版本',
  availableTitle: '发现新版本',
  availableBody: 'Velquarin桌面端有新版本可用，是否立即更新？',
  downloadNow: '立即更新',
  openDownload: '前往下载',
  later: '稍后',
  downloading: '正在下载更新…',
  cancelDownload: '取消下载',
  readyTitle: '更新已就绪',
  readyBody: '更新已下载完成，点击下方按钮安装并重新启动一次。',
  installNow: '更新并重启',
  installing: '正在准备安装…',
  installFailed: '无法开始安装，请重试。',
  unavailable: '当前环境不支持自动更新。',
  checkFailed: '检查更新失败，请稍后重试。',
  downloadFailed: '下载更新失败，请重试。',
  retry: '重试',
}

export type UpdatesTexts = typeof zh

/**
 * A key missing or added here doesn't compile. The page tests look for these very words, so a
 * change of wording has to reach them too.
 */
const en: UpdatesTexts = {
  nav: 'Updates',
  eyebrow: 'Software updates',
  title: 'Updates',
  description: 'Check for app updates and automatically upgrade one eligible market plugin.',
  pluginChecking: 'Checking and updating market plugins…',
  pluginUpdated: 'Plugin updated. Restart the app to use it.',
  pluginWaiting: 'A plugin operation is busy or awaiting restart. Updates will continue on a later check.',
  pluginChecked: 'Market plugin check complete.',
  pluginFailed: 'Plugin update failed. The next check will retry.',
  currentVersion: 'Current version',
  versionUnknown: '—',
  checkForUpdates: 'Check for updates',
  checking: 'Checking for updates…',
  upToDate: 'You’re up to date',
  availableTitle: 'New version available',
  availableBody: 'A new version of the Velquarin desktop app is available. Update now?',
  downloadNow: 'Update now',
  openDownload: 'Download',
  later: 'Later',
  downloading: 'Downloading update…',
  cancelDownload: 'Cancel download',
  readyTitle: 'Update ready',
  readyBody: 'The update is downloaded. Install it and restart the app once.',
  installNow: 'Update & restart',
  installing: 'Preparing to install…',
  installFailed: 'Could not start installation. Please try again.',
  unavailable: 'Automatic updates aren’t available in this build.',
  checkFailed: 'Update check failed. Please try again.',
  downloadFailed: 'Download failed. Please try again.',
  retry: 'Retry',
}

/**
 * The property names are the language codes under which the texts are registered.
 */
export const desktopUpdatesDictionaries = { en, zh, ja, es, fr, de, ru, pt }
