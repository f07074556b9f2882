import type { Page, PageDialog, Window } from 'desktop-webview'
import { app, showMessageBox } from 'desktop-webview'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'

const LONGEST_MESSAGE = 1000

const TEXTS = {
  en: { says: (site: string) => `${site} says`, ok: 'OK', cancel: 'Cancel', silence: 'No More Messages' },
  zh: { says: (site: string) => `${site} 显示`, ok: '确定', cancel: '取消', silence: '不再显示' },
}

/**
 * Has the user answer what a page inside the window asks. While they do, they can't use the window: from the second
 * time on they may hear no more of the page.
 */
export function userDialogs(page: Page, window: Window, ask = showMessageBox): (dialog: PageDialog) => Promise<void> {
  const { says, ok, cancel, silence } = TEXTS[desktopLocaleFromLanguageTag(app.locale)]
  let asked = 0
  let silenced = false
  return async ({ type, message, suggestion, answer }) => {
    if (silenced) return answer(false)
    asked += 1
    const answers = type === 'alert' ? [ok] : [ok, cancel]
    const buttons = asked > 1 ? [...answers, silence] : answers
    const text = { message: says(URL.parse(page.url)?.host ?? ''), detail: message.slice(0, LONGEST_MESSAGE) }
    const { response } = await ask({ ...text, buttons, cancelId: answers.length - 1 }, window)
    silenced = buttons[response] === silence
    answer(response === 0, suggestion)
  }
}
