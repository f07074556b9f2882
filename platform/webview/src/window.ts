import { readFile } from 'node:fs/promises'
import { app } from './app.ts'
import { placeWindow, setWindowState } from './browser/bounds.ts'
import type { OpenedWindow } from './browser/browser.ts'
import { keepOrigin, moveTo } from './browser/own-origin.ts'
import type { Display, Rectangle, Release, View, Window, WindowEvents, WindowOptions } from './contract.ts'
import { watchDownloads } from './downloads.ts'
import { cancelled, Emitter } from './emitter.ts'
import { DesktopPage } from './page/page.ts'
import { appEvents, identity, profileOf, startedBrowser, windows } from './runtime.ts'
import { displaysOf, withinDisplays } from './screen.ts'
import { session } from './session.ts'
import { ChildView } from './view.ts'
import type { SizeLimits } from './x11/native-window.ts'

const ANSWER_INTERVAL_MS = 5000
const ICON_DELAY_MS = 300
const ICON_SIZES = [128, 48, 32, 16]
/** What the window manager adds to a window: more than most do. */
const FRAME = { width: 16, height: 40 }

let lastId = 0

export function createWindow(options: WindowOptions = {}): Window {
  return new DesktopWindow(options)
}

/** Every open window of the application, oldest first. Dialogs are not among them. */
export function allWindows(): readonly Window[] {
  return [...windows]
}

/** A window that belongs to another one, or to the application, and isn't one of its own windows. */
export interface DialogPlace {
  owner: DesktopWindow | undefined
}

export class DesktopWindow extends Emitter<WindowEvents> implements Window {
  readonly id: number
  readonly page: DesktopPage
  readonly views: ChildView[] = []
  /** The open dialogs of this window. */
  readonly children: { visible: boolean; modal: boolean }[] = []
  destroyed = false
  visible = false
  minimized = false
  focused = false

  readonly #options: WindowOptions
  readonly #dialog: DialogPlace | undefined
  readonly #opening: Promise<OpenedWindow>
  /** Ends when everything asked for so far has been done. */
  #done: Promise<unknown>
  /** Of a window that the user can't resize: its limits follow when the application does. */
  #onlySize: { width: number; height: number } | undefined
  /** Asked for while hidden. Where that means minimized, the browser puts the window back to where it was. */
  #place: Partial<Rectangle> | undefined
  #title: string
  #accessibleTitle = ''
  #painted = false
  #asked = false
  #hasIcon = false
  #answers: ReturnType<typeof setInterval> | undefined

  constructor(options: WindowOptions, dialog?: DialogPlace) {
    super()
    lastId += 1
    this.id = lastId
    this.#options = options
    this.#dialog = dialog
    this.#title = options.title ?? ''
    const { bridge, partition } = options.page ?? {}
    const storage = session(partition)
    this.#opening = startedBrowser('', bridge?.origin).then(async (browser) => {
      const context = await storage.windowContext()
      watchDownloads(browser, context)
      const opened = await browser.openWindow(context)
      if (bridge && !partition) {
        if (opened.isFirstEver) keepOrigin(bridge.origin, profileOf())
        else await moveTo(bridge.origin, opened.session, profileOf())
      }
      return opened
    })
    const script = bridge && readFile(bridge.script, 'utf8').then((source) => ({ source, origin: bridge.origin }))
    this.page = new DesktopPage(this.#opening, storage, script, {
      visible: () => this.visible,
      mayClose: () => !cancelled({}, (event) => this.emit('close', event)),
      painted: () => {
        if (this.#painted) return
        this.#painted = true
        this.emit('readyToShow', undefined)
      },
      viewInput: ([id, ...input]) => {
        for (const view of this.views) if (id === 'all' || view.id === id) void view.takeInput(input)
      },
      // The display knows better, where it can be asked.
      focused: (focused) => void this.#opening.then(({ native }) => native ?? this.#focusChanged(focused)),
    })
    if (!dialog) windows.add(this)
    this.page.once('destroyed', () => this.#closed())
    this.page.on('mouseDown', () => void this.#opening.then(({ native }) => native?.pressed()))
    this.#done = this.page.opened.then(() => this.#furnish()).catch(() => undefined)
  }

  get title(): string {
    return this.#title
  }
  set title(title: string) {
    this.#title = title
    this.#showTitle()
  }

  get accessibleTitle(): string {
    return this.#accessibleTitle
  }
  set accessibleTitle(title: string) {
    this.#accessibleTitle = title
    this.#showTitle()
  }

  get enabled(): boolean {
    return !this.children.some(({ modal }) => modal)
  }

  show() {
    this.#show(true)
  }

  showInactive() {
    this.#show(false)
  }

  hide() {
    if (!this.visible) return
    this.visible = false
    this.#do(async ({ native, session, targetId }) => {
      if (native) await native.hide()
      else await setWindowState(session.session(), targetId, 'minimized')
      this.#focusChanged(false)
      this.emit('hide', undefined)
    })
  }

  focus() {
    this.#do(async ({ native, session, targetId }) => {
      if (native) await native.activate()
      else await session.session().send('Target.activateTarget', { targetId })
    })
  }

  minimize() {
    this.#do(async ({ native, session, targetId }) => {
      if (native) await native.minimize()
      else await setWindowState(session.session(), targetId, 'minimized')
    })
    this.#minimizedChanged(true)
  }

  restore() {
    if (!this.minimized) return
    this.#do(async ({ native, session, targetId }) => {
      if (native) await native.show(true)
      else await setWindowState(session.session(), targetId, 'normal')
    })
    this.#minimizedChanged(false)
  }

  setBounds(bounds: Partial<Rectangle>) {
    if (!this.visible) this.#place = { ...this.#place, ...bounds }
    this.#do(async (window) => {
      if (this.#onlySize) {
        const { width = this.#onlySize.width, height = this.#onlySize.height } = bounds
        this.#onlySize = { width, height }
        await this.#limitSize(window)
      }
      await moveWindow(window, bounds)
    })
  }

  flash(on: boolean) {
    this.#do(async ({ native }) => native?.flash(on))
  }

  addView(view: View) {
    if (!(view instanceof ChildView) || this.views.includes(view)) return
    this.views.push(view)
    view.drawIn(this)
  }

  removeView(view: View) {
    const at = this.views.indexOf(view as ChildView)
    if (at >= 0) this.views.splice(at, 1)[0]!.drawIn(undefined)
  }

  close() {
    if (!this.destroyed && !cancelled({}, (event) => this.emit('close', event))) this.destroy()
  }

  destroy() {
    this.page.close()
  }

  #show(activate: boolean) {
    const appears = !this.visible
    const wasSeen = this.#answers !== undefined
    this.visible = true
    this.#minimizedChanged(false)
    const place = this.#place
    this.#place = undefined
    this.#do(async ({ native, session, targetId }) => {
      // While hidden, the page draws only because it is told that someone looks.
      session.tell('Emulation.setFocusEmulationEnabled', { enabled: false })
      if (native) await native.show(activate)
      else {
        await setWindowState(session.session(), targetId, 'normal')
        if (activate) await session.session().send('Target.activateTarget', { targetId })
        if (activate) this.#focusChanged(true)
        if (place) await moveWindow({ native, session, targetId }, place)
      }
      if (appears) this.emit('show', undefined)
      if (wasSeen) await this.#keepInReach({ native, session, targetId })
      // Making its sizes takes time that the page needs while it starts.
      if (appears) setTimeout(() => this.#showIcon(native), ICON_DELAY_MS).unref()
    })
    this.#answers ??= setInterval(() => void this.#watchAnswers(), ANSWER_INTERVAL_MS).unref()
  }

  /** For a dialog: whoever opened it can't be used meanwhile. Answers how to end that. */
  beginDialog(): Release {
    const child = { visible: true, modal: true }
    const isSheet = process.platform === 'darwin'
    this.children.push(child)
    if (isSheet) this.emit('sheetBegin', undefined)
    this.#do(async ({ session }) => session.tell('Input.setIgnoreInputEvents', { ignore: true }))
    return () => {
      this.children.splice(this.children.indexOf(child), 1)
      if (isSheet) this.emit('sheetEnd', undefined)
      if (this.enabled) this.#do(async ({ session }) => session.tell('Input.setIgnoreInputEvents', { ignore: false }))
    }
  }

  fitContent(size: { width: number; height: number }) {
    this.#do(async (window) => {
      this.#onlySize = size
      await this.#limitSize(window)
      await this.#centre(window.session, window.targetId, size)
    })
  }

  /** Before anyone sees it: size and place, title, icon, and what the window manager should know. */
  async #furnish() {
    const window = await this.#opening
    const { native, session, targetId } = window
    const { width = 800, height = 600, resizable = true, background } = this.#options
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: true })
    if (background) session.tell('Emulation.setDefaultBackgroundColorOverride', { color: colourOf(background) })
    if (!resizable) this.#onlySize = { width, height }
    await this.#limitSize(window)
    if (this.#options.frameless) native?.setFrameless()
    native?.setStates({ above: this.#options.alwaysOnTop, skipTaskbar: this.#options.skipTaskbar })
    if (native)
      native.events = { focused: (on) => this.#focusChanged(on), minimized: (on) => this.#minimizedChanged(on) }
    this.#showTitle()
    const owner = this.#dialog?.owner
    if (this.#dialog) native?.setDialog((await owner?.page.opened.then(() => owner.#opening))?.native)
    await this.#centre(session, targetId, { width, height })
  }

  async #limitSize({ native, session }: OpenedWindow) {
    const { workArea, scaleFactor } = (await roomFor(session))[0]!
    const { minWidth = 0, minHeight = 0 } = this.#options
    const limits: SizeLimits = this.#onlySize ? only(this.#onlySize) : { minWidth, minHeight }
    // The display counts its own pixels.
    native?.setSizeLimits(
      {
        ...limits,
        minWidth: Math.min(limits.minWidth, workArea.width),
        minHeight: Math.min(limits.minHeight, workArea.height),
      },
      scaleFactor,
    )
  }

  /** Its display may have gone, or shrunk, since the user last looked for the window. */
  async #keepInReach(window: OpenedWindow) {
    await this.#limitSize(window)
    const displays = await roomFor(window.session)
    const bounds = await boundsOf(window.session, window.targetId)
    const middle = { x: bounds.x + bounds.width / 2, y: bounds.y + bounds.height / 2, width: 0, height: 0 }
    const nearest = withinDisplays(displays, middle)
    const isAway = nearest.x !== middle.x || nearest.y !== middle.y
    const isTooLarge = displays.every(
      ({ workArea: { width, height } }) => bounds.width > width + FRAME.width || bounds.height > height + FRAME.height,
    )
    if (isAway || isTooLarge) await moveWindow(window, withinDisplays(displays, bounds))
  }

  async #centre(session: PageSession, targetId: string, { width, height }: { width: number; height: number }) {
    const displays = await roomFor(session)
    const area = (await areaOf(this.#dialog?.owner)) ?? displays[0]!.workArea
    const [x, y] = [area.x + (area.width - width) / 2, area.y + (area.height - height) / 2]
    await placeWindow(session.session(), targetId, withinDisplays(displays, { x, y, width, height }))
  }

  #showIcon(native: OpenedWindow['native']) {
    let icon = this.#options.icon ?? identity.icon
    if (!native || !icon || icon.isEmpty || this.#hasIcon || this.destroyed) return
    this.#hasIcon = true
    const icons = ICON_SIZES.map((side) => {
      icon = icon!.resize({ width: side, height: side })
      return { ...icon.size, bitmap: icon.bitmap() }
    })
    native.setIcon(icons)
  }

  #showTitle() {
    this.page.keepTitle(this.#title || this.#accessibleTitle)
  }

  #do(work: (window: OpenedWindow) => Promise<unknown>) {
    this.#done = this.#done
      .then(() => this.#opening)
      .then((window) => (this.destroyed ? undefined : work(window)))
      .catch(() => undefined)
  }

  #focusChanged(focused: boolean) {
    if (focused === this.focused || this.destroyed || (focused && !this.visible)) return
    this.focused = focused
    this.emit(focused ? 'focus' : 'blur', undefined)
  }

  #minimizedChanged(minimized: boolean) {
    if (minimized === this.minimized || this.destroyed || !this.visible) return
    this.minimized = minimized
    this.emit(minimized ? 'minimize' : 'restore', undefined)
  }

  async #watchAnswers() {
    if (this.#asked || !this.visible || this.page.asking) return
    this.#asked = true
    let late = false
    const patience = setTimeout(() => {
      if (this.page.asking) return
      late = true
      this.emit('unresponsive', undefined)
    }, ANSWER_INTERVAL_MS).unref()
    await this.page.runScript('0').catch(() => undefined)
    clearTimeout(patience)
    this.#asked = false
    if (late && !this.destroyed) this.emit('responsive', undefined)
  }

  #closed() {
    if (this.destroyed) return
    clearInterval(this.#answers)
    this.#focusChanged(false)
    this.visible = false
    this.destroyed = true
    windows.delete(this)
    for (const view of this.views.splice(0)) view.page.close()
    this.emit('closed', undefined)
    if (!this.#dialog && !windows.size && !appEvents.emit('windowsClosed', undefined)) app.quit()
  }
}

type PageSession = OpenedWindow['session']

/** What a window covers that can be seen. */
async function areaOf(window: DesktopWindow | undefined): Promise<Rectangle | undefined> {
  if (!window?.visible || window.destroyed) return undefined
  const { session, targetId } = await window.page.opened
  return await boundsOf(session, targetId)
}

async function boundsOf(session: PageSession, targetId: string): Promise<Rectangle> {
  const { bounds } = await session.session().send('Browser.getWindowForTarget', { targetId })
  return { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height }
}

/** Keeps the window within one display: nobody could reach it elsewhere. */
async function moveWindow({ native, session, targetId }: OpenedWindow, bounds: Partial<Rectangle>) {
  const displays = await displaysOf(session)
  const wanted = withinDisplays(displays, { ...(await boundsOf(session, targetId)), ...bounds })
  if (!native?.place(wanted, displays[0]!.scaleFactor)) return await placeWindow(session.session(), targetId, wanted)
  // The browser hears of it by the display, and its page after that.
  for (let attempt = 0; attempt < 50; attempt += 1) {
    const { width, height } = await boundsOf(session, targetId)
    if (Math.hypot(width - wanted.width, height - wanted.height) < 2) return
    await new Promise((resolve) => setTimeout(resolve, 10))
  }
}

/** The displays, less the frame around every window: no part of one may be out of reach on a small display. */
async function roomFor(session: PageSession): Promise<Display[]> {
  return (await displaysOf(session)).map(({ workArea: area, ...display }) => ({
    ...display,
    workArea: { ...area, width: area.width - FRAME.width, height: area.height - FRAME.height },
  }))
}

function only({ width, height }: { width: number; height: number }) {
  return { minWidth: width, minHeight: height, maxWidth: width, maxHeight: height }
}

/** From "#rrggbb", with opacity in two more digits where wanted. */
function colourOf(text: string) {
  const [r, g, b, a = 255] = (text.match(/[0-9a-f]{2}/gi) ?? ['ff', 'ff', 'ff']).map((part) =>
    Number.parseInt(part, 16),
  )
  return { r, g, b, a: a / 255 }
}
