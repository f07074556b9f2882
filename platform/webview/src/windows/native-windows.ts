/*
 * Finds the browser's windows among those of the whole system and steers them from outside,
 * through calls of user32. A window is adopted by a mark in its title: the search repeats until a
 * title contains it or time runs out, then the window is hidden and wrapped in an object whose
 * methods act on its handle. Adopted windows stay in one set, which a timer goes through to drop
 * those that are gone and to report changes of focus and minimizing. Closing stops the timer and
 * leaves the windows as they are.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { NativeWindow } from '../x11/native-window.ts'
import type { NativeWindows } from '../x11/windows.ts'
import { iconResource } from './icon.ts'
import type { SystemCalls } from './system-calls.ts'
import { systemCalls } from './system-calls.ts'

const LOOK_INTERVAL_MS = 20
/** Between a page's title and that of its window. */
const APPEARANCE_MS = 3000
/** How soon an application hears that the user has gone to another window. */
const WATCH_INTERVAL_MS = 200

const Show = { hide: 0, withoutActivation: 4, show: 5, minimize: 6, asItIs: 8, restore: 9 }
const Value = { owner: -8, style: -16, extendedStyle: -20 }
const TITLE_AND_BORDERS = 0x00c00000 | 0x00040000 | 0x00080000
const [TOOL_WINDOW, TASKBAR_WINDOW] = [0x80, 0x40000]
const TOPMOST = -1
/** Neither size, place, order nor activation. */
const Keep = { size: 1, place: 2, order: 4, focus: 16 }
const FRAME_CHANGED = 0x20
const LATER = 0x4000
const SET_ICON = 0x80

/**
 * The two flags hold what the last look found. They start as false, so a window that already has
 * the focus at the first look gets an event for it.
 */
interface Known {
  window: number
  native: NativeWindow
  focused: boolean
  minimized: boolean
}

/** The browser's windows as Windows knows them. */
export async function nativeWindows(): Promise<NativeWindows> {
  const system = await systemCalls()
  const known = new Set<Known>()
  const watch = setInterval(() => {
    for (const one of known) if (!system.exists(one.window)) known.delete(one)
    if (known.size) tellChanges(system, known)
  }, WATCH_INTERVAL_MS).unref()
  let isBlind = false
  return {
    adopt: async (mark, titled) => {
      let isLate = false
      // The clock starts when the title is set, not when the search does, so a page that loads
      // slowly doesn't use up the time.
      void titled
        .then(() => delay(APPEARANCE_MS, undefined, { ref: false }))
        .finally(() => {
          isLate = true
        })
      const window = isBlind ? undefined : await findWindow(system, mark, () => isLate)
      // It would not show the next one either.
      isBlind ||= window === undefined
      if (window === undefined) return undefined
      system.show(window, Show.hide)
      const native = nativeWindow(system, window)
      known.add({ window, native, focused: false, minimized: false })
      return native
    },
    pointer: async () => {
      const place = Buffer.alloc(8)
      system.pointer(place)
      return { x: place.readInt32LE(0), y: place.readInt32LE(4) }
    },
    close: () => clearInterval(watch),
  }
}

async function findWindow(system: SystemCalls, mark: string, isLate: () => boolean): Promise<number | undefined> {
  // Room for 256 UTF-16 units with the closing zero, so the mark has to lie within the first 255
  // of a title. The buffer is used again for the next window, and the length keeps the rest of a
  // longer former title out.
  const text = Buffer.alloc(512)
  while (!isLate()) {
    let found: number | undefined
    system.visitWindows((window: number) => {
      const length = system.textOf(window, text, text.length / 2)
      if (text.toString('utf16le', 0, length * 2).includes(mark)) found = window
      // Windows goes on to the next window on 1 and ends the visit on 0.
      return found === undefined ? 1 : 0
    }, 0)
    if (found !== undefined) return found
    await delay(LOOK_INTERVAL_MS)
  }
  return undefined
}

function tellChanges(system: SystemCalls, known: Iterable<Known>) {
  const foreground = system.foreground()
  for (const one of known) {
    const focused = one.window === foreground
    const minimized = system.isMinimized(one.window) !== 0
    if (minimized !== one.minimized) one.native.events?.minimized(minimized)
    if (focused !== one.focused) one.native.events?.focused(focused)
    // Noted even when nobody listens, so a handler that is set later hears of later changes alone.
    Object.assign(one, { focused, minimized })
  }
}

function nativeWindow(system: SystemCalls, window: number): NativeWindow {
  // Removes first and adds then, so a bit in both ends up set. With 0x40100 as the value, adding
  // 0x80 and removing 0x40000 gives 0x180.
  const change = (name: number, add: number, remove: number) =>
    system.setValue(window, name, (Number(system.value(window, name)) & ~remove) | add)
  // The four zeros are a place and a size that the flags tell Windows to ignore. LATER keeps this
  // thread from waiting for the one that owns the window.
  const place = (order: number, flags: number) =>
    system.place(window, order, 0, 0, 0, 0, Keep.size | Keep.place | Keep.focus | LATER | flags)
  return {
    id: window,
    events: undefined,
    show: async (activate) => {
      // A minimized window needs another command, as plain showing would leave it minimized.
      const isMinimized = system.isMinimized(window) !== 0
      if (activate) {
        system.show(window, isMinimized ? Show.restore : Show.show)
        system.toForeground(window)
      } else system.show(window, isMinimized ? Show.withoutActivation : Show.asItIs)
    },
    hide: async () => void system.show(window, Show.hide),
    minimize: async () => void system.show(window, Show.minimize),
    // The browser does that itself here, also for a hidden one.
    place: () => false,
    blur: () => undefined,
    activate: async () => void system.toForeground(window),
    pressed: async () => undefined,
    flash: (on) => {
      const request = Buffer.alloc(32)
      request.writeUInt32LE(request.length, 0)
      request.writeBigInt64LE(BigInt(window), 8)
      // In the taskbar, until the user comes.
      request.writeUInt32LE(on ? 2 | 12 : 0, 16)
      system.flash(request)
    },
    // The browser keeps to those of its own.
    setSizeLimits: () => undefined,
    setFrameless: () => {
      // The new style comes first: Windows keeps the old frame until it is told that the frame has
      // changed.
      change(Value.style, 0, TITLE_AND_BORDERS)
      place(0, Keep.order | FRAME_CHANGED)
    },
    setDialog: (owner) => {
      if (owner) system.setValue(window, Value.owner, owner.id)
    },
    setStates: ({ above, skipTaskbar }) => {
      // A state that isn't asked for is left as it is, not taken away.
      if (above) place(TOPMOST, 0)
      if (skipTaskbar) change(Value.extendedStyle, TOOL_WINDOW, TASKBAR_WINDOW)
    },
    setIcon: (icons) => {
      for (const [kind, side] of [16, 32].entries()) {
        // Takes the last picture in the list that is wide enough. Widths of 64, 32 and 16 give 16
        // for the small icon and 32 for the large one; without a match, the window keeps the icon
        // it has for that kind.
        const icon = icons.findLast(({ width }) => width >= side)
        if (!icon) continue
        const bytes = iconResource(icon)
        system.post(window, SET_ICON, kind, system.createIcon(bytes, bytes.length, 1, 0x30000, side, side, 0))
      }
    },
  }
}
