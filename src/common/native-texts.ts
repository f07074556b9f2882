export type DesktopLocale = 'en' | 'zh'

/** Native texts exist in English and Chinese. */
export function desktopLocaleFromLanguageTag(tag: string): DesktopLocale {
  return /^zh(?:$|[-_])/i.test(tag) ? 'zh' : 'en'
}

const en = {
  addProfile: () => 'Add Profile…',
  checkForUpdates: () => 'Check for Updates…',
  checkingForUpdates: () => 'Checking for Updates…',
  downloadingUpdate: (version: string) => `Downloading Velquarin ${version}…`,
  exportDiagnostics: () => 'Export Diagnostics…',
  openDesktop: (product: string) => `Open ${product}`,
  openTerminal: () => 'Open KVR Terminal',
  recent: () => 'Recent',
  more: () => 'More',
  newChat: () => 'New Chat',
  noRecentConversations: () => 'No recent conversations',
  profile: (name: string) => `Profile: ${name}`,
  quit: () => 'Quit',
  switchToAdvanced: () => 'Switch to Advanced Mode',
  switchToCompatibility: () => 'Switch to Compatibility Mode',
  unavailableForDesktop: (name: string) => `${name} (Unavailable for Desktop)`,
  updateAvailableManual: (version: string) => `Download Velquarin ${version}…`,
  updateReadyOnExit: (version: string) => `Velquarin ${version} Will Install on Quit`,
}

const LABELS: Record<DesktopLocale, typeof en> = {
  en,
  zh: {
    addProfile: () => '添加配置…',
    checkForUpdates: () => '检查更新…',
    checkingForUpdates: () => '正在检查更新…',
    downloadingUpdate: (version: string) => `正在下载 Velquarin ${version}…`,
    exportDiagnostics: () => '导出诊断信息…',
    openDesktop: (product: string) => `打开 ${product}`,
    openTerminal: () => '打开 KVR 终端',
    recent: () => '最近会话',
    more: () => '更多',
    newChat: () => '新建会话',
    noRecentConversations: () => '暂无最近会话',
    profile: (name: string) => `配置文件：${name}`,
    quit: () => '退出',
    switchToAdvanced: () => '切换到高级模式',
    switchToCompatibility: () => '切换到兼容模式',
    unavailableForDesktop: (name: string) => `${name}（不可用于桌面端）`,
    updateAvailableManual: (version: string) => `下载 Velquarin ${version}…`,
    updateReadyOnExit: (version: string) => `Velquarin ${version} 将在退出时安装`,
  },
}

export type DesktopTrayLabelKey = keyof typeof en

export function desktopTrayLabel(locale: DesktopLocale, key: DesktopTrayLabelKey, value = ''): string {
  return LABELS[locale][key](value)
}

interface DiagnosticsPrivacyCopy {
  title: string
  message: string
  detail: string
  confirm: string
  cancel: string
}

const PRIVACY: Record<DesktopLocale, DiagnosticsPrivacyCopy> = {
  en: {
    title: 'Export Diagnostics',
    message: 'Review the diagnostic archive before sharing it.',
    detail:
      'The archive contains recent application logs, local crash dumps, and system information. Logs may contain local paths, workspace IDs, and session IDs. Crash dumps may contain fragments of process memory. Authentication credentials are masked in logs when recognized, but you should still review the archive before uploading it publicly.',
    confirm: 'Export',
    cancel: 'Cancel',
  },
  zh: {
    title: '导出诊断信息',
    message: '分享诊断包前请先检查其中的内容。',
    detail:
      '诊断包包含最近的应用日志、本地崩溃转储和系统信息。日志可能包含本地路径、工作区 ID 和会话 ID，崩溃转储可能包含进程内存片段。系统会对日志中可识别的认证凭据进行脱敏，但公开上传前仍应检查诊断包。',
    confirm: '导出',
    cancel: '取消',
  },
}

export function desktopDiagnosticsPrivacyCopy(locale: DesktopLocale): DiagnosticsPrivacyCopy {
  return PRIVACY[locale]
}
