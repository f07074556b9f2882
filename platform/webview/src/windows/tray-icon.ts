/*
 * Shows an icon in the notification area and reports clicks on it and on its menu. The class stays
 * on the calling thread and talks by messages with a worker that owns the icon, a window to
 * receive its events and the loop that serves it. Orders with a tool tip, a menu or the removal go
 * to the worker; news of the showing, a click or a chosen item comes back. Functions can't cross
 * between threads, so the class keeps the click handlers in a map and the worker sees only their
 * numbers.
 */
import type { Worker } from 'node:worker_threads'
import type { Image, MenuItem } from '../contract.ts'
import { iconResource } from './icon.ts'
import type { ThreadTools } from './system-thread.ts'
import { startSystemThread } from './system-thread.ts'

/**
 * In ascending order, as the thread takes the first that is large enough.
 */
const SIDES = [16, 20, 24, 32, 48]

/** What the thread is told. */
interface Order {
  /**
   * What is left out of an order stays as it was.
   */
  toolTip?: string
  menu?: Row[]
  remove?: boolean
}

/** An item of the menu with the number that a click on it answers. */
interface Row {
  id: number
  type: NonNullable<MenuItem['type']>
  label: string
  enabled: boolean
  checked: boolean
  submenu?: Row[]
}

type News = { shown: boolean } | { clicked: true } | { chosen: number }

/** One icon in the notification area. */
export class TrayIcon {
  readonly #thread: Worker
  readonly shown: Promise<boolean>
  #clicks = new Map<number, () => void>()
  #lastId = 0

  constructor(image: Image, onClick: () => void) {
    const icons = SIDES.map((side) => {
      const icon = image.resize({ width: side, height: side })
      return { side, bytes: iconResource({ ...icon.size, bitmap: icon.bitmap() }) }
    })
    this.#thread = startSystemThread(showTrayIcon, 'tray', icons)
    // The icon alone doesn't keep the process running.
    this.#thread.unref()
    const shown = Promise.withResolvers<boolean>()
    this.shown = shown.promise
    // A thread that fails before it has told anything counts as an icon that isn't shown. Later on
    // this changes nothing, as the promise is settled by then.
    this.#thread.once('error', () => shown.resolve(false))
    this.#thread.on('message', (news: News) => {
      if ('shown' in news) shown.resolve(news.shown)
      else if ('clicked' in news) onClick()
      else this.#clicks.get(news.chosen)?.()
    })
  }

  register(): Promise<boolean> {
    return this.shown
  }

  setToolTip(toolTip: string) {
    this.#order({ toolTip })
  }

  setMenu(items: readonly MenuItem[]) {
    // The former menu may be open still, and what is chosen there must not mean another item.
    this.#clicks = new Map([...this.#clicks].slice(-100))
    this.#order({ menu: items.map((item) => this.#row(item)) })
  }

  remove() {
    this.#order({ remove: true })
  }

  #order(order: Order) {
    this.#thread.postMessage(order)
  }

  #row({ type = 'normal', label = '', enabled = true, checked = false, submenu, click }: MenuItem): Row {
    // Windows gives back 16 bits.
    this.#lastId = (this.#lastId % 0xffff) + 1
    // Held here because the rows of the submenu move the counter on.
    const id = this.#lastId
    if (click) this.#clicks.set(id, click)
    return { id, type, label, enabled, checked, submenu: submenu?.map((item) => this.#row(item)) }
  }
}

/** Runs on the thread, from its text alone. */
function showTrayIcon({ koffi, openLibrary, parentPort, workerData, receiveMessageOnPort }: ThreadTools): void {
  const CALLBACK = 0x8001
  const ALL_INPUT = 0x04ff
  const [ADD, MODIFY, DELETE] = [0, 1, 2]
  const [LEFT_BUTTON_UP, RIGHT_BUTTON_UP] = [0x202, 0x205]
  const WINDOW_PROCEDURE = -4
  const SMALL_ICON_WIDTH = 49
  const PATIENCE_MS = 500

  const call = openLibrary(koffi, 'user32.dll')
  const createWindow = call(
    'CreateWindowExW',
    'intptr_t',
    ...['uint32_t', 'str16', 'str16', 'uint32_t', 'int', 'int', 'int', 'int'],
    ...['intptr_t', 'intptr_t', 'intptr_t', 'intptr_t'],
  )
  const procedure = koffi.proto('__stdcall', null, 'intptr_t', [...['intptr_t', 'uint32_t', 'uintptr_t', 'intptr_t']])
  const setProcedure = call('SetWindowLongPtrW', 'intptr_t', 'intptr_t', 'int', koffi.pointer(procedure))
  const usual = call('DefWindowProcW', 'intptr_t', 'intptr_t', 'uint32_t', 'uintptr_t', 'intptr_t')
  const wait = call('MsgWaitForMultipleObjects', 'uint32_t', 'uint32_t', 'intptr_t', 'int', 'uint32_t', 'uint32_t')
  const peek = call('PeekMessageW', 'int', 'void *', 'intptr_t', 'uint32_t', 'uint32_t', 'uint32_t')
  const translate = call('TranslateMessage', 'int', 'void *')
  const dispatch = call('DispatchMessageW', 'intptr_t', 'void *')
  const newMenu = call('CreatePopupMenu', 'intptr_t')
  const append = call('AppendMenuW', 'int', 'intptr_t', 'uint32_t', 'uintptr_t', 'str16')
  const openMenu = call('TrackPopupMenuEx', 'int', ...['intptr_t', 'uint32_t', 'int', 'int', 'intptr_t', 'intptr_t'])
  const destroyMenu = call('DestroyMenu', 'int', 'intptr_t')
  const toFront = call('SetForegroundWindow', 'int', 'intptr_t')
  const post = call('PostMessageW', 'int', 'intptr_t', 'uint32_t', 'uintptr_t', 'intptr_t')
  const pointer = call('GetCursorPos', 'int', 'void *')
  const notify = openLibrary(koffi, 'shell32.dll')('Shell_NotifyIconW', 'int', 'uint32_t', 'void *')

  // Else the place of the pointer and the size of icons are those of a display without scaling.
  try {
    call('SetThreadDpiAwarenessContext', 'intptr_t', 'intptr_t')(-4)
  } catch {
    // Before Windows 10.
  }
  const wanted = call('GetSystemMetrics', 'int', 'int')(SMALL_ICON_WIDTH)
  const icons: { side: number; bytes: Uint8Array }[] = workerData
  // The smallest that needn't be enlarged, else the largest: a wanted width of 18 takes 20, and
  // one of 64 takes 48.
  const { side, bytes } = icons.find((icon) => icon.side >= wanted) ?? icons.at(-1)!
  const createIcon = call(
    'CreateIconFromResourceEx',
    'intptr_t',
    ...['void *', 'uint32_t', 'int', 'uint32_t', 'int', 'int', 'uint32_t'],
  )
  const icon = createIcon(Buffer.from(bytes), bytes.length, 1, 0x30000, side, side, 0)

  let toolTip = ''
  let menu: Row[] = []
  let isGone = false
  // Never shown. It is there because the icon's events have to go to a window of this thread.
  const window = createWindow(0, 'STATIC', 'desktop-webview tray', 0, 0, 0, 0, 0, 0, 0, 0, 0)
  // Sends the whole record whatever is asked for, and answers whether Windows accepted it. The
  // window and the number 1 tell Windows which icon is meant, so they must stay the same from
  // adding to deletion.
  const tell = (what: number): boolean => {
    const data = Buffer.alloc(976)
    data.writeUInt32LE(data.length, 0)
    data.writeBigInt64LE(BigInt(window), 8)
    data.writeUInt32LE(1, 16)
    // It has a message, an icon and a tool tip.
    data.writeUInt32LE(7, 20)
    data.writeUInt32LE(CALLBACK, 24)
    data.writeBigInt64LE(BigInt(icon), 32)
    // The field holds 128 units. Cutting at 127 leaves a zero of the empty buffer as the end of
    // the text.
    data.write(toolTip.slice(0, 127), 40, 'utf16le')
    return notify(what, data) !== 0
  }
  const build = (rows: Row[]): number => {
    const built = newMenu()
    for (const { id, type, label, enabled, checked, submenu } of rows) {
      const isOff = !enabled || type === 'header'
      // A separator takes no other flags. A checked radio item that is disabled gets 1 + 8 + 0x200
      // = 0x209.
      const flags = type === 'separator' ? 0x800 : (isOff ? 1 : 0) | (checked ? 8 : 0) | (type === 'radio' ? 0x200 : 0)
      // A single one would underline the next letter.
      const text = label.replaceAll('&', '&&')
      // With a submenu, its handle takes the place of the number, so such a row is never answered
      // as chosen.
      if (submenu) append(built, flags | 0x10, build(submenu), text)
      else append(built, flags, id, text)
    }
    return built
  }
  const showMenu = () => {
    // An order may still be waiting, and the menu should open with the latest rows.
    takeOrders()
    const place = Buffer.alloc(8)
    pointer(place)
    const built = build(menu)
    // Without this and the message below, the menu would stay open when the user clicks elsewhere.
    toFront(window)
    // Blocks until the menu closes, so orders that arrive meanwhile wait. It answers the number of
    // the chosen row, or 0.
    const chosen = openMenu(built, 0x0182, place.readInt32LE(0), place.readInt32LE(4), window, 0)
    post(window, 0, 0, 0)
    // Takes the submenus with it.
    destroyMenu(built)
    if (chosen) parentPort!.postMessage({ chosen })
  }
  const taskbarCreated = call('RegisterWindowMessageW', 'uint32_t', 'str16')('TaskbarCreated')
  const receive = (target: number, message: number, first: number, second: number): number => {
    // A taskbar that has started anew knows nothing of the icon, so it is added again with the
    // current tool tip.
    if (message === taskbarCreated) tell(ADD)
    if (message !== CALLBACK) return usual(target, message, first, second)
    if (second === LEFT_BUTTON_UP) parentPort!.postMessage({ clicked: true })
    if (second === RIGHT_BUTTON_UP) showMenu()
    return 0
  }
  // Comes before the icon is added, so that its first event already finds this procedure.
  setProcedure(window, WINDOW_PROCEDURE, koffi.register(receive, koffi.pointer(procedure)))
  let isShown = tell(ADD)
  // Just after a user has signed in, the taskbar may not be there yet.
  for (let left = 15; left && !isShown; left -= 1) {
    // Nobody wakes this wait, so it is a plain pause of the thread. Fifteen of them make about 3
    // seconds before the icon is reported as not shown.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200)
    isShown = tell(ADD)
  }
  parentPort!.postMessage({ shown: isShown })

  // Fetches the messages by hand, because the loop below never returns to Node's event loop, which
  // would deliver them.
  const takeOrders = () => {
    for (let next = receiveMessageOnPort(parentPort!); next; next = receiveMessageOnPort(parentPort!)) {
      const order: Order = next.message
      menu = order.menu ?? menu
      isGone ||= order.remove === true
      // A new menu needs no call here, as it is built when it opens. Only a tool tip has to be
      // passed on at once.
      if (order.toolTip === undefined) continue
      toolTip = order.toolTip
      tell(MODIFY)
    }
  }
  const message = Buffer.alloc(48)
  while (!isGone) {
    // Not for ever: the process can't end while its thread is in a native call.
    wait(0, 0, 0, PATIENCE_MS, ALL_INPUT)
    // Empties the queue, since the wait above doesn't wake up again for messages it has already
    // reported.
    while (peek(message, 0, 0, 0, 1)) {
      translate(message)
      dispatch(message)
    }
    takeOrders()
  }
  tell(DELETE)
}
