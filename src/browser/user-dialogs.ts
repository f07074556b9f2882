import type { Page, PageDialog, Window } from 'desktop-webview'
import { app, showMessageBox } from 'desktop-webview'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'

/** What a message box has room for. */
const LONGEST_MESSAGE = 1000
const MOST_LINES = 20

const TEXTS = {
  en: {
    says: (site: string) => `${site} says`,
    asksAgent: (site: string) => `${site} asks, while the agent works there`,
    ok: 'OK',
    cancel: 'Cancel',
    silence: 'No More Messages',
  },
  zh: {
    says: (site: string) => `${site} 显示`,
    asksAgent: (site: string) => `Agent 正在操作 ${site}，该网页询问`,
    ok: '确定',
    cancel: '取消',
    silence: '不再显示',
  },
}

/** Has the user answer what a page asks, and settles with whether they agree. */
export type AskUser = (dialog: PageDialog, isAgents?: boolean) => Promise<boolean>

/**
 * Has the user answer what a page inside the window asks. While they do, they can't use the window: from the second
 * time on they may hear no more of the page.
 */
export function userDialogs(page: Page, window: Window, ask = showMessageBox): AskUser {
  const { says, asksAgent, ok, cancel, silence } = TEXTS[desktopLocaleFromLanguageTag(app.locale)]
  let asked = 0
  let silenced = false
  return async ({ type, message, suggestion, answer }, isAgents = false) => {
    let agrees = false
    if (!silenced) {
      asked += 1
      const detail = beginningOf(message)
      // Nobody allows an agent what can't be read to its end.
      const canAgree = !isAgents || detail === message
      const answers = type === 'alert' ? [ok] : canAgree ? [ok, cancel] : [cancel]
      const buttons = asked > 1 ? [...answers, silence] : answers
      const site = URL.parse(page.url)?.host ?? ''
      const text = { message: (isAgents ? asksAgent : says)(site), detail }
      const cancelId = answers.length - 1
      // Who doesn't expect the box may be typing just then.
      const defaultId = isAgents ? cancelId : 0
      const { response } = await ask({ ...text, buttons, defaultId, cancelId }, window)
      silenced = buttons[response] === silence
      agrees = buttons[response] === ok
    }
    answer(agrees, suggestion)
    return agrees
  }
}

function beginningOf(message: string): string {
  return message.split('\n').slice(0, MOST_LINES).join('\n').slice(0, LONGEST_MESSAGE)
}
