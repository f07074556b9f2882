/*
 * Shows a question with buttons and answers which one was chosen. With a visible browser it opens
 * a window; without a browser it turns to the system's dialogs where there is a display. When
 * neither can ask, the text goes to stderr and the answer is `cancelId`.
 */
import { app } from '../app.ts'
import { hasDisplay } from '../browser/process.ts'
import type { MessageBoxAnswer, MessageBoxOptions, Window } from '../contract.ts'
import { startedBrowser } from '../runtime.ts'
import html from './message-box.html?raw'
import { askBySystem } from './system-dialog.ts'
import { askInWindow } from './window.ts'

const UNREAD = { en: 'Read to the end first.', zh: '请先阅读到末尾。' }

/** Answers the index of the chosen button, and what stands in the field. */
export async function showMessageBox(options: MessageBoxOptions, parent?: Window): Promise<MessageBoxAnswer> {
  const { type = 'info', title = app.title, message, detail = '', buttons, defaultId = 0, cancelId = 0 } = options
  const { afterReading = [], field } = options
  // Whoever asks may speak another language than the system.
  const lang = /\p{Script=Han}/u.test(buttons.join()) ? 'zh' : 'en'
  const question = { title, type, message, detail, buttons, defaultId, cancelId }
  const browser = await startedBrowser().catch(() => undefined)
  // Also true when no browser could be started, as `undefined` isn't `false`. A headless browser
  // skips the system's dialog as well.
  if (browser?.headless !== false) {
    const asked = !browser && hasDisplay() && (await askBySystem(question))
    if (asked) return { response: asked.answer ?? cancelId }
    process.stderr.write(`${[title, message, detail].filter(Boolean).join('\n')}\n`)
    return { response: cancelId }
  }
  const state = { ...question, lang, afterReading, unread: UNREAD[lang], field }
  const answer = await askInWindow({ title, html, state, width: 460 }, parent)
  // A window closed without an answer counts as cancelled; otherwise the page sends its answer as
  // JSON.
  return answer === undefined ? { response: cancelId } : JSON.parse(answer)
}

export async function showErrorBox(title: string, text: string): Promise<void> {
  const close = app.language.startsWith('zh') ? '好' : 'OK'
  await showMessageBox({ type: 'error', title, message: title, detail: text, buttons: [close] })
}
