/*
 * Asks, in the user's language, whether an application without a tray icon should keep running or
 * quit. The texts are built around the product name, and the answer comes back as a boolean;
 * quitting itself is left to the caller.
 */
import { app, showMessageBox } from 'desktop-webview'
import { type DesktopLocale, desktopTrayLabel } from '../common/native-texts.ts'

const TEXTS: Record<DesktopLocale, { stays(product: string): string; detail(product: string): string; keep: string }> =
  {
    en: {
      stays: (product) => `${product} is still running`,
      detail: (product) =>
        `This desktop shows no tray icon. Start ${product} again to see its window, and press Ctrl+Q there to quit.`,
      keep: 'Keep Running',
    },
    zh: {
      stays: (product) => `${product} 仍在运行`,
      detail: (product) => `此桌面不显示托盘图标。再次启动 ${product} 即可打开窗口，在窗口中按 Ctrl+Q 可退出。`,
      keep: '继续运行',
    },
  }

/** Where the tray's menu is missing, nothing else on the screen would end an application whose window is closed. */
export async function asksToQuit(locale: DesktopLocale, product: string): Promise<boolean> {
  // Without a display nobody can be asked, so the answer is to keep running.
  if (!app.hasDisplay) return false
  const { stays, detail, keep } = TEXTS[locale]
  const buttons = [keep, desktopTrayLabel(locale, 'quit')]
  // Button 0 keeps running and is also the answer to a dismissed box.
  const { response } = await showMessageBox({
    title: product,
    message: stays(product),
    detail: detail(product),
    buttons,
    defaultId: 0,
    cancelId: 0,
  })
  return response === 1
}
