import { app } from '../app.ts'
import { hasDisplay } from '../browser/process.ts'
import type { MessageBoxOptions, Window } from '../contract.ts'
import { startedBrowser } from '../runtime.ts'
import html from './message-box.html?raw'
import { askBySystem } from './system-dialog.ts'
import { askInWindow } from './window.ts'

/** Answers the index of the chosen button. */
export async function showMessageBox(options: MessageBoxOptions, parent?: Window): Promise<{ response: number }> {
  const { type = 'info', title = app.name, message, detail = '', buttons, defaultId = 0, cancelId = 0 } = options
  const state = { title, type, message, detail, buttons, defaultId, cancelId }
  const browser = await startedBrowser().catch(() => undefined)
  if (browser?.headless !== false) {
    const asked = !browser && hasDisplay() && (await askBySystem(state))
    if (asked) return { response: asked.answer ?? cancelId }
    process.stderr.write(`${[title, message, detail].filter(Boolean).join('\n')}\n`)
    return { response: cancelId }
  }
  const answer = await askInWindow({ title, html, state, width: 460 }, parent)
  return { response: answer === undefined ? cancelId : Number(answer) }
}

export async function showErrorBox(title: string, text: string): Promise<void> {
  const close = app.locale.startsWith('zh') ? '好' : 'OK'
  await showMessageBox({ type: 'error', title, message: title, detail: text, buttons: [close] })
}
