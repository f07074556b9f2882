import type { Rectangle } from '../contract.ts'
import type { XConnection, XEvent } from './connection.ts'
import { words } from './connection.ts'
import { Event, Mask, property, Request, select, setProperty, tell } from './requests.ts'

/** Names that every display knows by the same number. */
const ATOM = 4
const CARDINAL = 6
const STRING = 31
const WINDOW = 33
const HINTS = 35
const NORMAL_HINTS = 40
const SIZE_HINTS = 41
const CLASS = 67
const TRANSIENT_FOR = 68
const ICONIC = 3
/** In place of a window: the keyboard is with whatever the pointer is over. */
const UNDER_POINTER = 1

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
  show(activate: boolean): Promise<void>
  hide(): Promise<void>
  minimize(): Promise<void>
  /** Moves a window that is out of sight, which the browser refuses to do. Answers false for any other one. */
  place(bounds: Rectangle, scale: number): boolean
  /** Tells a window that is out of sight whether its page may rest. Absent where it can't be told. */
  rest?(on: boolean): void
  /** Tells a window that is out of sight that the keyboard has left it. A press alone makes it believe to have it. */
  blur(): void
  activate(): Promise<void>
  /** The user has clicked there. */
  pressed(): Promise<void>
  flash(on: boolean): void
  /** Sizes that the window manager must keep to. */
  setSizeLimits(limits: SizeLimits, scale: number): void
  setFrameless(): void
  /** Keeps the window above the one that it belongs to, when there is one. */
  setDialog(owner: NativeWindow | undefined): void
  /** From the next time that it is shown. */
  setStates(states: { above?: boolean; skipTaskbar?: boolean }): void
  setIcon(icons: readonly { width: number; height: number; bitmap: Buffer }[]): void
}

/** `keyboard` is the window that had the keyboard before this one came. */
export function nativeWindow(
  x: XConnection,
  atom: (name: string) => number,
  window: number,
  listeners: Map<number, (event: XEvent) => void>,
  keyboard: number,
): NativeWindow {
  let hidden = true
  let focused = false
  /** Minimised, or back so lately that the browser has not noticed that it has the keyboard again. */
  let away = false
  /** Hidden after it was shown: the browser has been told, and its page rests. */
  let asleep = false
  let states: number[] = []
  let wasMaximized = false
  let icon: Buffer | undefined

  const toManager = (type: string, ...data: number[]) =>
    tell(x, x.root, Mask.substructure | Mask.redirect, Event.message, 32, window, atom(type), ...data)
  const change = (on: boolean, ...states: number[]) => toManager('_NET_WM_STATE', on ? 1 : 0, ...states, 0, 1)
  const maximized = [atom('_NET_WM_STATE_MAXIMIZED_VERT'), atom('_NET_WM_STATE_MAXIMIZED_HORZ')]
  const setStates = (...states: number[]) => setProperty(x, window, atom('_NET_WM_STATE'), ATOM, 32, words(...states))
  /** The browser hears of a change only, so each is told after its opposite. */
  const hearFocus = (...changes: boolean[]) => {
    for (const gained of changes) tell(x, window, 0, gained ? Event.focusIn : Event.focusOut, 3, window)
  }
  const isManaged = async () => !!(await property(x, x.root, atom('_NET_SUPPORTING_WM_CHECK')))?.length
  const withdraw = () => {
    x.request(Request.unmap, 0, words(window))
    // A window manager lets go of a window only after this notice.
    tell(x, x.root, Mask.substructure | Mask.redirect, Event.unmap, 0, x.root, window, 0)
  }
  /** Without a window manager, nobody else returns the keyboard that a vanishing window had. */
  const returnKeyboard = async () => {
    if (await isManaged()) return
    const holder = await keyboardHolder(x)
    if (holder !== window && holder !== x.root && holder > UNDER_POINTER) return
    for (const next of [UNDER_POINTER, keyboard]) x.request(Request.setInputFocus, 0, words(next, 0))
  }
  const activate = async () => {
    if (await isManaged()) return toManager('_NET_ACTIVE_WINDOW', 1, 0, 0)
    const raise = Buffer.concat([words(window), Buffer.from([64, 0, 0, 0]), words(0)])
    x.request(Request.configure, 0, raise)
    x.request(Request.setInputFocus, 2, words(window, 0))
  }
  const disappear = async () => {
    withdraw()
    await returnKeyboard()
  }

  listeners.set(window, async (event) => {
    if (event.code === Event.map && hidden) await disappear()
    else if (event.code === Event.focusIn || event.code === Event.focusOut) {
      // Grabs of the keyboard and moves inside the window change nothing for the user.
      const [, detail] = event.bytes
      const mode = event.bytes[8]
      if (mode !== 0 || detail === 2 || detail === 5) return
      focused = event.code === Event.focusIn
      native.events?.focused(focused)
      await comeBack()
    } else if (event.code === Event.property) await changed(event.bytes.readUInt32LE(8))
  })
  /** Nothing for a window that no window manager looks after. */
  const managedState = async () => {
    const state = await property(x, window, atom('WM_STATE'))
    return state && state.length >= 4 ? state.readUInt32LE(0) : undefined
  }
  /** While its window comes back, the browser takes no notice of the keyboard. */
  const comeBack = async () => {
    if (!away || !focused || (await managedState()) === ICONIC) return
    away = false
    hearFocus(false, true)
  }
  const changed = async (name: number) => {
    if (name === atom('WM_STATE')) {
      const state = await managedState()
      if (state === undefined) return
      const minimized = state === ICONIC
      away ||= minimized
      native.events?.minimized(minimized)
      await comeBack()
    } else if (name === atom('_NET_WM_STATE') && asleep) {
      // The window manager wipes it off a window that it lets go.
      if (!(await property(x, window, name))?.length && asleep) setStates(atom('_NET_WM_STATE_HIDDEN'))
    } else if (name === atom('_NET_WM_ICON') && icon) {
      // The browser puts the page's own icon there, or an empty sheet.
      const shown = await property(x, window, name)
      if (shown && !icon.subarray(0, shown.length).equals(shown)) setProperty(x, window, name, CARDINAL, 32, icon)
    }
  }
  select(x, window, Mask.property | Mask.structure | Mask.focus)
  // Else the display fills it with the light colour of the browser's frame until the page is drawn there.
  x.request(Request.changeAttributes, 0, words(window, 1, 0))
  void disappear()
  // Desktops know the windows of an application by two names. The browser makes the first one up for each address.
  void property(x, window, CLASS).then((names) => {
    const name = names?.subarray(names.indexOf(0) + 1)
    if (name?.length) setProperty(x, window, CLASS, STRING, 8, Buffer.concat([name, name]))
  })

  const native: NativeWindow = {
    id: window,
    events: undefined,
    show: async (withFocus) => {
      if (hidden) {
        keyboard = await keyboardHolder(x)
        setStates(...states)
        takeKeyboard(x, window, true)
      }
      hidden = false
      asleep = false
      // Without a time at which the user asked for it, a window doesn't take the keyboard.
      if (!withFocus) setProperty(x, window, atom('_NET_WM_USER_TIME'), CARDINAL, 32, words(0))
      x.request(Request.map, 0, words(window))
      // Of one that comes maximised, some window managers forget the frame: its place from before would wander.
      if (wasMaximized) change(true, ...maximized)
      wasMaximized = false
      if (withFocus) await activate()
      // It may believe so since it was made, and would show where one types.
      else if (!focused) hearFocus(true, false)
    },
    hide: async () => {
      hidden = true
      asleep = true
      const shown = (await property(x, window, atom('_NET_WM_STATE'))) ?? Buffer.alloc(0)
      wasMaximized = shown.includes(words(maximized[0]!))
      // The window manager forgets the size from before with the window, so it gives it back first.
      if (wasMaximized) change(false, ...maximized)
      // A window that vanishes with the keyboard would believe that it still has it.
      if (focused) hearFocus(false)
      await disappear()
      setStates(atom('_NET_WM_STATE_HIDDEN'))
    },
    minimize: async () => {
      if (await isManaged()) return toManager('WM_CHANGE_STATE', ICONIC)
      await native.hide()
    },
    place: (bounds, scale) => {
      if (!asleep) return false
      const values = [bounds.x, bounds.y, bounds.width, bounds.height].map((value) => Math.round(value * scale))
      x.request(Request.configure, 0, words(window, 1 | 2 | 4 | 8, ...values))
      return true
    },
    rest: (on) => {
      if (on === asleep || !hidden) return
      asleep = on
      setStates(...(on ? [atom('_NET_WM_STATE_HIDDEN')] : []))
    },
    blur: () => hearFocus(true, false),
    activate,
    pressed: async () => {
      // Elsewhere the window manager has seen to it.
      if (!focused && !(await isManaged())) await activate()
    },
    flash: (on) => change(on, atom('_NET_WM_STATE_DEMANDS_ATTENTION')),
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
  }
  return native
}

/** Whether a window manager may give a window the keyboard. */
export function takeKeyboard(x: XConnection, window: number, may: boolean) {
  setProperty(x, window, HINTS, HINTS, 32, words(1, Number(may), 0, 0, 0, 0, 0, 0, 0))
}

/** Nobody when the display has gone. */
export async function keyboardHolder(x: XConnection): Promise<number> {
  const reply = await x.ask(Request.getInputFocus, 0, Buffer.alloc(0)).catch(() => undefined)
  return reply?.readUInt32LE(8) ?? 0
}
