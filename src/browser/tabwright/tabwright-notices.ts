/*
 * Turns the outcome of a browser bootstrap into a desktop notice. The status picks the texts, the
 * locale is asked anew for each event, and the chosen notice goes to `show`. The returned listener
 * remembers the last status shown, so that an immediate repeat stays silent.
 */
import type { Notice } from 'desktop-webview'
import type { DesktopLocale } from '../../common/native-texts.ts'
import type { BrowserBootstrapStatus, BrowserBootstrapStatusEvent } from './browser-bootstrap.ts'

type Texts = Record<DesktopLocale, Notice>

const FAILED: Texts = {
  en: {
    title: 'Tabwright recovery failed',
    body: 'The extension did not connect in time; using the built-in browser for this session.',
  },
  zh: { title: 'Tabwright 恢复失败', body: '扩展未能及时连接，本次使用内置浏览器。' },
}

/**
 * A status without an entry here shows nothing.
 */
const NOTICES: Partial<Record<BrowserBootstrapStatus, Texts>> = {
  EXTENSION_NOT_INSTALLED: {
    en: {
      title: 'Tabwright extension unavailable',
      body: 'The extension is unavailable; using the built-in browser for this session.',
    },
    zh: { title: 'Tabwright 扩展未连接', body: '未检测到浏览器扩展，本次使用内置浏览器。' },
  },
  NO_SUPPORTED_BROWSER: {
    en: {
      title: 'No supported browser found',
      body: 'Chrome or Edge could not be started; using the built-in browser for this session.',
    },
    zh: { title: '没有可用的浏览器', body: '没有找到可启动的 Chrome 或 Edge，本次使用内置浏览器。' },
  },
  LAUNCH_FAILED: FAILED,
  TIMEOUT: FAILED,
}

/** Tells the user why agents don't get the browser that was asked for. */
export function tabwrightNotices(locale: () => DesktopLocale, show: (notice: Notice) => void) {
  let last: BrowserBootstrapStatus | undefined
  return ({ status }: BrowserBootstrapStatusEvent): void => {
    const notice = NOTICES[status]?.[locale()]
    // An attempt that ends with what it has seen first says so twice at once.
    if (!notice || status === last) return
    last = status
    // The memory lasts only until the event loop comes round: the same status twice in a row is
    // shown once, but a later attempt that ends alike is told again.
    setImmediate(() => {
      last = undefined
    })
    show(notice)
  }
}
