import type { Window } from 'desktop-webview'
import { pagesWithUnsaved } from '../browser/may-close.ts'
import type { DesktopBrowserManager } from '../browser/operator-browser.ts'
import type { FindUnfinished } from './unfinished-work.ts'

const TEXTS = {
  en: {
    download: (name: string) => `“${name}” is being downloaded`,
    page: (name: string) => `The page “${name}” has something unsaved`,
  },
  zh: {
    download: (name: string) => `正在下载“${name}”`,
    page: (name: string) => `网页“${name}”中有未保存的内容`,
  },
}

/** What ends with the browser in the window: downloads, and what was entered in a page and not saved. */
export function findUnfinishedBrowsing(
  { downloads }: DesktopBrowserManager,
  window: () => Window | undefined,
): FindUnfinished {
  return async (by, locale) => {
    if (by === 'sign-out') return []
    const texts = TEXTS[locale]
    const unsaved = await pagesWithUnsaved((window()?.views ?? []).map(({ page }) => page))
    return [
      ...downloads.running.map(({ name }) => texts.download(name)),
      ...unsaved.map(({ title, url }) => texts.page(title || url)),
    ]
  }
}
