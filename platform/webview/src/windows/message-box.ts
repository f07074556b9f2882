import { once } from 'node:events'
import { systemCalls } from './system-calls.ts'
import type { ThreadTools } from './system-thread.ts'
import { startSystemThread } from './system-thread.ts'

interface Question {
  title: string
  text: string
  /** Three at most. */
  buttons: readonly string[]
  defaultId: number
}

/** The system's own box, with buttons that say what these do. Answers which one was chosen. */
export async function showSystemBox(question: Question): Promise<number | undefined> {
  const { post } = await systemCalls()
  const thread = startSystemThread(showBox, 'dialog', question)
  const [window] = await once(thread, 'message')
  // The process could not end while the box is open.
  const close = () => void post(window, BUTTON_PRESSED, CLOSED, 0)
  process.once('exit', close)
  const [answer] = await once(thread, 'message')
  process.off('exit', close)
  return answer
}

const BUTTON_PRESSED = 0x111
/** What a box answers that was closed without a button. */
const CLOSED = 2

/** Runs on the thread, from its text alone. */
function showBox({ koffi, openLibrary, parentPort, workerData }: ThreadTools): void {
  const { title, text, buttons, defaultId }: Question = workerData
  const call = openLibrary(koffi, 'user32.dll')
  /** What the buttons of boxes with one, two and three of them answer. */
  const answers = [[1], [6, 7], [6, 7, 2]][buttons.length - 1]!
  const kind = [0, 4, 3][buttons.length - 1]!
  const ACTIVATED = 5
  const [BEFORE_DIALOGS, FOREGROUND] = [5, 0x10000]

  const hook = koffi.proto('__stdcall', null, 'intptr_t', ['int', 'uintptr_t', 'intptr_t'])
  const addHook = call('SetWindowsHookExW', 'intptr_t', 'int', koffi.pointer(hook), 'intptr_t', 'uint32_t')
  const next = call('CallNextHookEx', 'intptr_t', 'intptr_t', 'int', 'uintptr_t', 'intptr_t')
  const setText = call('SetDlgItemTextW', 'int', 'intptr_t', 'int', 'str16')
  const ownThread = openLibrary(koffi, 'kernel32.dll')('GetCurrentThreadId', 'uint32_t')
  let isLabelled = false
  const label = (code: number, window: number, details: number) => {
    if (code === ACTIVATED && !isLabelled) {
      isLabelled = true
      for (const [index, id] of answers.entries()) setText(window, id, buttons[index])
      parentPort!.postMessage(window)
    }
    return next(0, code, window, details)
  }
  addHook(BEFORE_DIALOGS, koffi.register(label, koffi.pointer(hook)), 0, ownThread())
  const show = call('MessageBoxW', 'int', 'intptr_t', 'str16', 'str16', 'uint32_t')
  const answer = show(0, text, title, kind | FOREGROUND | (defaultId << 8))
  const chosen = answers.indexOf(answer)
  parentPort!.postMessage(chosen < 0 ? undefined : chosen)
}
