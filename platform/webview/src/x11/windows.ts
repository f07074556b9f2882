import type { XEvent } from './connection.ts'
import { connectToDisplay, words } from './connection.ts'
import type { NativeWindow } from './native-window.ts'
import { keyboardHolder, nativeWindow, takeKeyboard } from './native-window.ts'
import { atomOf, children, Event, Mask, property, Request, select } from './requests.ts'

const NAMES = [
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_SKIP_TASKBAR',
  '_NET_WM_STATE_DEMANDS_ATTENTION',
  '_NET_WM_ICON',
  '_NET_ACTIVE_WINDOW',
  '_NET_SUPPORTING_WM_CHECK',
  '_MOTIF_WM_HINTS',
  '_NET_WM_USER_TIME',
  '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DIALOG',
  'WM_CHANGE_STATE',
  'WM_STATE',
]

export interface NativeWindows {
  /**
   * Waits for the window whose title holds `mark`. It is hidden as soon as it appears. Nothing when there is none
   * soon after `titled`.
   */
  adopt(mark: string, titled: Promise<unknown>): Promise<NativeWindow | undefined>
  /** Where the pointer is, in pixels of the whole display. */
  pointer(): Promise<{ x: number; y: number }>
  close(): void
}

export async function nativeWindows(display: string): Promise<NativeWindows> {
  const listeners = new Map<number, (event: XEvent) => void>()
  /** New windows whose title is not known to belong to anyone yet, and who had the keyboard when they came. */
  const strangers = new Map<number, Promise<number>>()
  const wanted = new Map<string, (window: number, keyboard: number) => void>()
  /** Windows from before the first one was wanted. */
  let earlier: number[] | undefined = []
  let browser: number | undefined
  const atoms = new Map<string, number>()

  const x = await connectToDisplay(
    display,
    (event) => {
      // Reports about a window's place in the tree name its parent first.
      const concerned = event.code >= Event.create && event.code <= Event.map ? 8 : 4
      const window = event.bytes.readUInt32LE(concerned)
      if (event.code === Event.create) greet(window, event.bytes[22] !== 0)
      else if (event.code === Event.property && strangers.has(window)) void identify(window)
      if (event.code === Event.destroy) for (const known of [strangers, listeners]) known.delete(window)
      listeners.get(window)?.(event)
    },
    () => listeners.clear(),
  )
  await Promise.all(NAMES.map(async (name) => atoms.set(name, await atomOf(x, name))))
  const atom = (name: string) => atoms.get(name)!
  select(x, x.root, Mask.substructure)
  // On a busy machine the browser was faster, and a window manager may have put its window into a frame.
  const outer = await children(x, x.root)
  earlier.push(...outer, ...(await Promise.all(outer.map((window) => children(x, window)))).flat())

  function greet(window: number, unmanaged: boolean) {
    if (unmanaged) return
    if (!wanted.size) return void earlier?.push(window)
    strangers.set(window, keyboardHolder(x))
    // A window manager would take the keyboard from whoever types, for a window that nobody is to see yet.
    if (x.programOf(window) === browser) takeKeyboard(x, window, false)
    select(x, window, Mask.property)
    void identify(window)
  }

  async function identify(window: number) {
    const title = (await property(x, window, atom('_NET_WM_NAME')))?.toString() ?? ''
    for (const [mark, found] of wanted) {
      const keyboard = title.includes(mark) ? strangers.get(window) : undefined
      if (!keyboard) continue
      strangers.delete(window)
      wanted.delete(mark)
      browser = x.programOf(window)
      found(window, await keyboard)
    }
    if (wanted.size) return
    for (const other of strangers.keys()) select(x, other, 0)
    strangers.clear()
  }

  return {
    adopt: (mark) =>
      new Promise((resolve) => {
        wanted.set(mark, (window, keyboard) => resolve(nativeWindow(x, atom, window, listeners, keyboard)))
        const before = earlier ?? []
        earlier = undefined
        for (const window of before) greet(window, false)
      }),
    pointer: async () => {
      const reply = await x.ask(Request.queryPointer, 0, words(x.root))
      return { x: reply.readInt16LE(16), y: reply.readInt16LE(18) }
    },
    close: x.close,
  }
}
