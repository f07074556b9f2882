import type { Window } from 'desktop-webview'
import { pagesWithUnsaved } from '../browser/may-close.ts'
import type { DesktopBrowserManager } from '../browser/operator-browser.ts'
import type { FindUnfinished } from './unfinished-work.ts'

/** What ends with the browser in the window: downloads, and what was entered in a page and not saved. */
export function findUnfinishedBrowsing(
  { downloads }: DesktopBrowserManager,
  window: () => Window | undefined,
): FindUnfinished {
  return async (by, locale) => {
    if (by === 'sign-out') return []
    const unsaved = await pagesWithUnsaved((window()?.views ?? []).map(({ page }) => page))
    const names = unsaved.map(({ title, url }) => title || url)
    return locale === 'zh'
      ? [
          ...downloads.running.map(({ name }) => `正在下载“${name}”`),
          ...names.map((name) => `网页“${name}”中有未保存的内容`),
        ]
      : [
          ...downloads.running.map(({ name }) => `“${name}” is being downloaded`),
          ...names.map((name) => `The page “${name}” has something unsaved`),
        ]
  }
}
