import { legibleProse } from '@kestrove-ai/kvr-api-remotes'
import type { Page, PageDialog, Window } from 'desktop-webview'
import { app, showMessageBox } from 'desktop-webview'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'

/** Whoever asks for more than this doesn't want to be read. */
const LONGEST_MESSAGE = 1000
const MOST_LINES = 20

const TEXTS = {
  en: {
    says: (site: string) => `${site} says`,
    asksAgent: (site: string) => `${site} asks, while the agent works there`,
    leaves: (site: string) => `Leave ${site}?`,
    agentLeaves: (site: string) => `The agent wants to leave ${site}`,
    unsaved: 'What was entered there may not be saved.',
    ok: 'OK',
    leave: 'Leave',
    cancel: 'Cancel',
    silence: 'No More Messages',
  },
  zh: {
    says: (site: string) => `${site} 显示`,
    asksAgent: (site: string) => `智能体正在操作 ${site}，该网页询问`,
    leaves: (site: string) => `离开 ${site}？`,
    agentLeaves: (site: string) => `智能体想要离开 ${site}`,
    unsaved: '在该网页中输入的内容可能尚未保存。',
    ok: '确定',
    leave: '离开',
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
  let asked = 0
  let silenced = false

  const askToLeave = async (isAgents: boolean) => {
    const texts = textsNow()
    const site = siteOf(page)
    const { response } = await ask(
      {
        message: isAgents ? texts.agentLeaves(site) : texts.leaves(site),
        detail: texts.unsaved,
        buttons: [texts.leave, texts.cancel],
        defaultId: isAgents ? 1 : 0,
        cancelId: 1,
      },
      window,
    )
    return response === 0
  }

  const askFor = async ({ type, message, suggestion }: PageDialog, isAgents: boolean) => {
    asked += 1
    const texts = textsNow()
    const detail = legibleProse(beginningOf(message))
    // Nobody allows an agent what can't be read to its end.
    const canAgree = !isAgents || beginningOf(message) === message
    const answers = type === 'alert' ? [texts.ok] : canAgree ? [texts.ok, texts.cancel] : [texts.cancel]
    const buttons = asked > 1 ? [...answers, texts.silence] : answers
    const cancelId = answers.length - 1
    const { response, text } = await ask(
      {
        message: (isAgents ? texts.asksAgent : texts.says)(siteOf(page)),
        detail,
        buttons,
        // Who doesn't expect the box may be typing just then.
        defaultId: isAgents ? cancelId : 0,
        cancelId,
        afterReading: isAgents && canAgree && type !== 'alert' ? [0] : [],
        field: type === 'prompt' && canAgree ? suggestion : undefined,
      },
      window,
    )
    silenced = buttons[response] === texts.silence
    return { agrees: buttons[response] === texts.ok, text }
  }

  return async (dialog, isAgents = false) => {
    if (dialog.type === 'beforeunload') {
      const leaves = await askToLeave(isAgents)
      dialog.answer(leaves)
      return leaves
    }
    const { agrees, text = dialog.suggestion } = silenced ? { agrees: false } : await askFor(dialog, isAgents)
    dialog.answer(agrees, text)
    return agrees
  }
}

/** The user may have chosen another language since the page was opened. */
function textsNow() {
  return TEXTS[desktopLocaleFromLanguageTag(app.language)]
}

function siteOf({ url }: Page): string {
  return URL.parse(url)?.host ?? ''
}

function beginningOf(message: string): string {
  return message.split('\n').slice(0, MOST_LINES).join('\n').slice(0, LONGEST_MESSAGE)
}
