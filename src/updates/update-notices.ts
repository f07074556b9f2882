/*
 * Holds the texts of the update notices, one full set for each language. A caller picks the set by
 * locale, then calls a function where a version or package name belongs in the body, or takes a
 * finished notice by the outcome of a check. Nothing here shows a notice or reads any state.
 */
import type { Notice } from 'desktop-webview'
import type { DesktopLocale } from '../common/native-texts.ts'

/**
 * The Record makes the compiler ask for a complete set of texts as soon as DesktopLocale gains a
 * language.
 */
export const UPDATE_NOTICES: Record<
  DesktopLocale,
  {
    available(version: string): Notice
    pluginUpdated(packageName: string, version: string): Notice
    /** What a check came to that the user has asked for. */
    checked: Record<'unavailable' | 'up-to-date' | 'error', Notice>
  }
> = {
  en: {
    available: (version) => ({
      title: 'New Version Available',
      body: `Velquarin ${version} is available. Install the update to use the latest version.`,
    }),
    pluginUpdated: (packageName, version) => ({
      title: 'Plugin Updated',
      body: `${packageName} updated to ${version}. Restart the app to complete the update.`,
    }),
    checked: {
      unavailable: { title: 'Updates', body: 'Automatic updates aren’t available in this build.' },
      'up-to-date': { title: 'Updates', body: 'You’re up to date' },
      error: { title: 'Updates', body: 'Update check failed. Please try again.' },
    },
  },
  zh: {
    available: (version) => ({
      title: '发现新版本',
      body: `Velquarin ${version} 已发布，请安装并更新至最新版本。`,
    }),
    pluginUpdated: (packageName, version) => ({
      title: '插件更新完成',
      body: `${packageName} 已更新至 ${version}，请重启客户端以完成更新。`,
    }),
    checked: {
      unavailable: { title: '更新', body: '当前环境不支持自动更新。' },
      'up-to-date': { title: '更新', body: '已是最新版本' },
      error: { title: '更新', body: '检查更新失败，请稍后重试。' },
    },
  },
}
