/*
 * Builds the macOS menu bar as plain data in English or Simplified Chinese. A list of languages is
 * first reduced to one of the two menu locales; that locale picks a label table, and small helpers
 * turn action names into labelled items and submenus. Nothing is installed here: the caller gets
 * the template.
 */
import type { MenuItem, StandardAction } from 'desktop-webview'

type MenuLocale = 'en' | 'zh-CN'
type Menu = 'file' | 'edit' | 'view' | 'window'

/**
 * The record type demands a label for every standard action and menu title in both languages, so a
 * missing one is a type error.
 */
const LABELS: Record<MenuLocale, Record<StandardAction | Menu, string>> = {
  en: {
    about: 'About',
    closeWindow: 'Close Window',
    copy: 'Copy',
    cut: 'Cut',
    delete: 'Delete',
    edit: 'Edit',
    file: 'File',
    forceReload: 'Force Reload',
    hide: 'Hide',
    hideOthers: 'Hide Others',
    minimize: 'Minimize',
    paste: 'Paste',
    pasteAndMatchStyle: 'Paste and Match Style',
    quit: 'Quit',
    redo: 'Redo',
    reload: 'Reload',
    resetZoom: 'Actual Size',
    selectAll: 'Select All',
    services: 'Services',
    showAll: 'Show All',
    toggleDevTools: 'Developer Tools',
    toggleFullScreen: 'Enter Full Screen',
    undo: 'Undo',
    view: 'View',
    window: 'Window',
    windowFront: 'Bring All to Front',
    windowZoom: 'Zoom',
    zoomIn: 'Zoom In',
    zoomOut: 'Zoom Out',
  },
  'zh-CN': {
    about: '关于',
    closeWindow: '关闭窗口',
    copy: '拷贝',
    cut: '剪切',
    delete: '删除',
    edit: '编辑',
    file: '文件',
    forceReload: '强制重新载入',
    hide: '隐藏',
    hideOthers: '隐藏其他',
    minimize: '最小化',
    paste: '粘贴',
    pasteAndMatchStyle: '粘贴并匹配样式',
    quit: '退出',
    redo: '重做',
    reload: '重新载入',
    resetZoom: '实际大小',
    selectAll: '全选',
    services: '服务',
    showAll: '全部显示',
    toggleDevTools: '开发者工具',
    toggleFullScreen: '进入全屏幕',
    undo: '撤销',
    view: '显示',
    window: '窗口',
    windowFront: '前置全部窗口',
    windowZoom: '缩放',
    zoomIn: '放大',
    zoomOut: '缩小',
  },
}

const SEPARATOR: MenuItem = { type: 'separator' }

/** The first of the user's languages that the menu speaks. */
export function nativeMenuLocale(preferredLanguages: readonly string[]): MenuLocale {
  for (const language of preferredLanguages) {
    // Case and separator are unified before matching: zh_Hans_CN becomes zh-hans-cn and gives
    // zh-CN.
    const tag = language.toLowerCase().replaceAll('_', '-')
    // Traditional Chinese tags such as zh-TW or zh-Hant match neither pattern and are passed over,
    // so zh-TW followed by en-US gives en.
    if (/^zh(-cn|-sg|-hans(-.*)?)?$/.test(tag)) return 'zh-CN'
    if (/^en(-|$)/.test(tag)) return 'en'
  }
  // An empty list, or one without a language the menu has, falls back to English.
  return 'en'
}

/** The whole menu bar, so that the system adds no English of its own. Plugins' rows stand in the application's menu. */
export function macApplicationMenuTemplate(
  applicationName: string,
  locale: MenuLocale,
  additions: readonly MenuItem[] = [],
): MenuItem[] {
  const labels = LABELS[locale]
  const item = (action: StandardAction | '-'): MenuItem =>
    action === '-' ? SEPARATOR : { label: labels[action], action }
  // Puts the application's name after the action's label, with a space between them in both
  // languages.
  const named = (action: StandardAction): MenuItem => ({ label: `${labels[action]} ${applicationName}`, action })
  const menu = (title: Menu, ...actions: (StandardAction | '-')[]): MenuItem => ({
    label: labels[title],
    submenu: actions.map(item),
  })
  // The extra separator comes only with additions, so an empty list does not leave two separators
  // in a row.
  const application = [
    named('about'),
    SEPARATOR,
    ...(additions.length ? [...additions, SEPARATOR] : []),
    item('services'),
    SEPARATOR,
    named('hide'),
    item('hideOthers'),
    item('showAll'),
    SEPARATOR,
    named('quit'),
  ]
  return [
    { label: applicationName, submenu: application },
    menu('file', 'closeWindow'),
    menu('edit', 'undo', 'redo', '-', 'cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'),
    menu(
      'view',
      'reload',
      'forceReload',
      'toggleDevTools',
      '-',
      'resetZoom',
      'zoomIn',
      'zoomOut',
      '-',
      'toggleFullScreen',
    ),
    menu('window', 'minimize', 'windowZoom', '-', 'windowFront'),
  ]
}
