import type { Release } from '../contract.ts'
import type { XConnection, XEvent } from './connection.ts'
import { connectToDisplay, words } from './connection.ts'

const Request = {
  changeAttributes: 2,
  map: 8,
  unmap: 10,
  configure: 12,
  queryTree: 15,
  internAtom: 16,
  changeProperty: 18,
  getProperty: 20,
  sendEvent: 25,
  queryPointer: 38,
  setInputFocus: 42,
}
const Event = { focusIn: 9, focusOut: 10, create: 16, destroy: 17, unmap: 18, map: 19, property: 28 }
/** Names that every display knows by the same number. */
const [ATOM, CARDINAL, WINDOW, NORMAL_HINTS, SIZE_HINTS, TRANSIENT_FOR] = [4, 6, 33, 40, 41, 68] as const
const Mask = { structure: 1 << 17, substructure: 1 << 19, redirect: 1 << 20, focus: 1 << 21, property: 1 << 22 }

export interface NativeWindowEvents {
  /** The window manager, or the user through it, gave or took the keyboard. */
  focused(focused: boolean): void
  minimized(minimized: boolean): void
}

export interface SizeLimits {
  minWidth: number
  minHeight: number
  maxWidth?: number
  maxHeight?: number
}

/** A browser window as the display knows it: what the browser itself offers no way to do. */
export interface NativeWindow {
  readonly id: number
  events: NativeWindowEvents | undefined
  show(activate: boolean): void
  hide(): void
  /** Tells a window that is out of sight whether its page may rest. */
  rest(on: boolean): void
  activate(): void
  flash(on: boolean): void
  /** Sizes that the window manager must keep to. */
  setSizeLimits(limits: SizeLimits, scale: number): void
  setFrameless(): void
  /** Keeps the window above the one that it belongs to, when there is one. */
  setDialog(owner: NativeWindow | undefined): void
  /** From the next time that it is shown. */
  setStates(states: { above?: boolean; skipTaskbar?: boolean }): void
  setIcon(icons: readonly { width: number; height: number; bitmap: Buffer }[]): void
  release: Release
}

export interface NativeWindows {
  /** Waits for the window whose title holds `mark`. It is hidden as soon as it appears. */
  adopt(mark: string): Promise<NativeWindow>
  /** Where the pointer is, in pixels of the whole display. */
  pointer(): Promise<{ x: number; y: number }>
  close(): void
}

export async function nativeWindows(display: string): Promise<NativeWindows> {
  const listeners = new Map<number, (event: XEvent) => void>()
  /** New windows whose title is not known to belong to anyone yet. */
  const strangers = new Set<number>()
  const wanted = new Map<string, (window: number) => void>()
  /** Windows from before the first one was wanted. */
  let earlier: number[] | undefined = []
  const atoms = new Map<string, number>()

  const x = await connectToDisplay(
    display,
    (event) => {
      // Reports about a window's place in the tree name its parent first.
      const concerned = event.code >= Event.create && event.code <= Event.map ? 8 : 4
      const window = event.bytes.readUInt32LE(concerned)
      if (event.code === Event.create) greet(window, event.bytes[22] !== 0)
      else if (event.code === Event.destroy) strangers.delete(window)
      else if (event.code === Event.property && strangers.has(window)) void identify(window)
      listeners.get(window)?.(event)
    },
    () => listeners.clear(),
  )
  const names = [
    '_NET_WM_NAME',
    'UTF8_STRING',
    '_NET_WM_STATE',
    '_NET_WM_STATE_ABOVE',
    '_NET_WM_STATE_HIDDEN',
    '_NET_WM_STATE_SKIP_TASKBAR',
    '_NET_WM_STATE_DEMANDS_ATTENTION',
    '_NET_WM_ICON',
    '_NET_ACTIVE_WINDOW',
    '_NET_SUPPORTING_WM_CHECK',
    '_MOTIF_WM_HINTS',
    '_NET_WM_USER_TIME',
    '_NET_WM_WINDOW_TYPE',
    '_NET_WM_WINDOW_TYPE_DIALOG',
    'WM_STATE',
  ]
  await Promise.all(
    names.map(async (name) => {
      const head = Buffer.alloc(4)
      head.writeUInt16LE(name.length)
      const reply = await x.ask(Request.internAtom, 0, Buffer.concat([head, Buffer.from(name)]))
      atoms.set(name, reply.readUInt32LE(8))
    }),
  )
  const atom = (name: string) => atoms.get(name)!
  select(x, x.root, Mask.substructure)
  // On a busy machine the browser was faster, and a window manager may have put its window into a frame.
  const outer = await children(x, x.root)
  earlier.push(...outer, ...(await Promise.all(outer.map((window) => children(x, window)))).flat())

  function greet(window: number, unmanaged: boolean) {
    if (unmanaged) return
    if (!wanted.size) return void earlier?.push(window)
    strangers.add(window)
    select(x, window, Mask.property)
    void identify(window)
  }

  async function identify(window: number) {
    const title = (await property(x, window, atom('_NET_WM_NAME')).catch(() => undefined))?.toString() ?? ''
    for (const [mark, found] of wanted)
      if (title.includes(mark) && strangers.delete(window)) {
        wanted.delete(mark)
        found(window)
      }
    if (wanted.size) return
    for (const other of strangers) select(x, other, 0)
    strangers.clear()
  }

  return {
    adopt: async (mark) => {
      const window = await new Promise<number>((found) => {
        wanted.set(mark, found)
        const before = earlier ?? []
        earlier = undefined
        for (const window of before) greet(window, false)
      })
      return nativeWindow(x, atom, window, listeners)
    },
    pointer: async () => {
      const reply = await x.ask(Request.queryPointer, 0, words(x.root))
      return { x: reply.readInt16LE(16), y: reply.readInt16LE(18) }
    },
    close: x.close,
  }
}

function nativeWindow(
  x: XConnection,
  atom: (name: string) => number,
  window: number,
  listeners: Map<number, (event: XEvent) => void>,
): NativeWindow {
  let hidden = true
  let focused = false
  /** Hidden after it was shown: the browser has been told, and its page rests. */
  let asleep = false
  let states: number[] = []
  let icon: Buffer | undefined
  const hide = () => {
    x.request(Request.unmap, 0, words(window))
    // A window manager lets go of a window only after this notice.
    tell(x, x.root, Mask.substructure | Mask.redirect, notice(Event.unmap, 0, x.root, window, 0))
  }
  const message = (type: string, ...data: number[]) =>
    tell(x, x.root, Mask.substructure | Mask.redirect, notice(33, 32, window, atom(type), ...data))
  const change = (on: boolean, state: string) => message('_NET_WM_STATE', on ? 1 : 0, atom(state), 0, 1)
  const setStates = (...states: number[]) => setProperty(x, window, atom('_NET_WM_STATE'), ATOM, 32, words(...states))
  const activate = async () => {
    const manager = await property(x, x.root, atom('_NET_SUPPORTING_WM_CHECK')).catch(() => undefined)
    if (manager?.length) return message('_NET_ACTIVE_WINDOW', 1, 0, 0)
    const raise = Buffer.concat([words(window), Buffer.from([64, 0, 0, 0]), words(0)])
    x.request(Request.configure, 0, raise)
    x.request(Request.setInputFocus, 2, words(window, 0))
  }

  listeners.set(window, async (event) => {
    if (event.code === Event.map && hidden) hide()
    else if (event.code === Event.focusIn || event.code === Event.focusOut) {
      // Grabs of the keyboard and moves inside the window change nothing for the user.
      const [, detail] = event.bytes
      const mode = event.bytes[8]
      if (mode !== 0 || detail === 2 || detail === 5) return
      focused = event.code === Event.focusIn
      native.events?.focused(focused)
    } else if (event.code === Event.property) await changed(event.bytes.readUInt32LE(8))
  })
  const changed = async (name: number) => {
    const read = () => property(x, window, name).catch(() => undefined)
    if (name === atom('WM_STATE')) {
      const state = await read()
      if (state && state.length >= 4) native.events?.minimized(state.readUInt32LE(0) === 3)
    } else if (name === atom('_NET_WM_STATE') && asleep) {
      // The window manager wipes it off a window that it lets go.
      if (!(await read())?.length && asleep) setStates(atom('_NET_WM_STATE_HIDDEN'))
    } else if (name === atom('_NET_WM_ICON') && icon) {
      // The browser puts the page's own icon there, or an empty sheet.
      const shown = await read()
      if (shown && !icon.subarray(0, shown.length).equals(shown)) setProperty(x, window, name, CARDINAL, 32, icon)
    }
  }
  select(x, window, Mask.property | Mask.structure | Mask.focus)
  hide()

  const native: NativeWindow = {
    id: window,
    events: undefined,
    show: (withFocus) => {
      if (hidden) setStates(...states)
      hidden = false
      asleep = false
      // Without a time at which the user asked for it, a window doesn't take the keyboard.
      if (!withFocus) setProperty(x, window, atom('_NET_WM_USER_TIME'), CARDINAL, 32, words(0))
      x.request(Request.map, 0, words(window))
      if (withFocus) void activate()
    },
    hide: () => {
      hidden = true
      asleep = true
      // A window that vanishes with the keyboard would believe that it still has it.
      if (focused) x.request(Request.setInputFocus, 0, words(0, 0))
      hide()
      setStates(atom('_NET_WM_STATE_HIDDEN'))
    },
    rest: (on) => {
      if (on === asleep || !hidden) return
      asleep = on
      setStates(...(on ? [atom('_NET_WM_STATE_HIDDEN')] : []))
    },
    activate: () => void activate(),
    flash: (on) => change(on, '_NET_WM_STATE_DEMANDS_ATTENTION'),
    setSizeLimits: ({ minWidth, minHeight, maxWidth = 32767, maxHeight = 32767 }, scale) => {
      const limits = [minWidth, minHeight, maxWidth, maxHeight].map((limit) => Math.round(limit * scale))
      const hints = words(1 | 16 | 32, 0, 0, 0, 0, ...limits, ...Array(9).fill(0))
      setProperty(x, window, NORMAL_HINTS, SIZE_HINTS, 32, hints)
    },
    setFrameless: () => {
      const hints = atom('_MOTIF_WM_HINTS')
      setProperty(x, window, hints, hints, 32, words(2, 0, 0, 0, 0))
    },
    setDialog: (owner) => {
      setProperty(x, window, atom('_NET_WM_WINDOW_TYPE'), ATOM, 32, words(atom('_NET_WM_WINDOW_TYPE_DIALOG')))
      if (owner) setProperty(x, window, TRANSIENT_FOR, WINDOW, 32, words(owner.id))
    },
    setStates: ({ above, skipTaskbar }) => {
      states = [
        ...(above ? [atom('_NET_WM_STATE_ABOVE')] : []),
        ...(skipTaskbar ? [atom('_NET_WM_STATE_SKIP_TASKBAR')] : []),
      ]
    },
    setIcon: (icons) => {
      icon = Buffer.concat(icons.flatMap(({ width, height, bitmap }) => [words(width, height), bitmap]))
      setProperty(x, window, atom('_NET_WM_ICON'), CARDINAL, 32, icon)
    },
    release: () => void listeners.delete(window),
  }
  return native
}

function select(x: XConnection, window: number, events: number) {
  x.request(Request.changeAttributes, 0, words(window, 1 << 11, events))
}

async function children(x: XConnection, window: number): Promise<number[]> {
  const reply = await x.ask(Request.queryTree, 0, words(window)).catch(() => undefined)
  return Array.from({ length: reply?.readUInt16LE(16) ?? 0 }, (_, index) => reply!.readUInt32LE(32 + 4 * index))
}

async function property(x: XConnection, window: number, name: number): Promise<Buffer> {
  const reply = await x.ask(Request.getProperty, 0, words(window, name, 0, 0, 1024))
  return reply.subarray(32, 32 + (reply.readUInt32LE(16) * reply[1]!) / 8)
}

function setProperty(x: XConnection, window: number, name: number, type: number, format: number, data: Buffer) {
  const head = words(window, name, type, format, data.length / (format / 8))
  x.request(Request.changeProperty, 0, Buffer.concat([head, data]))
}

function tell(x: XConnection, window: number, mask: number, event: Buffer) {
  x.request(Request.sendEvent, 0, Buffer.concat([words(window, mask), event]))
}

/** An event of 32 bytes: its code, a small detail, then numbers. */
function notice(code: number, detail: number, ...values: number[]): Buffer {
  const event = Buffer.alloc(32)
  event[0] = code
  event[1] = detail
  words(...values).copy(event, 4)
  return event
}
