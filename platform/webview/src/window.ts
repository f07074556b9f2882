/*
 * Implements the application's windows on top of a browser that may still be starting. The
 * constructor returns at once with a promise of the opened window, and later work is queued behind
 * it, so calls take effect in the order in which they were made. Flags such as visible change
 * immediately, while events like "show" and "hide" follow when the work is done. Where a native
 * window is at hand it does the work, and otherwise the browser's own protocol does. A window ends
 * by way of its page, whose "destroyed" event leads to the final cleaning up.
 */
import { readFile } from 'node:fs/promises'
import { app } from './app.ts'
import { setWindowState } from './browser/bounds.ts'
import type { OpenedWindow } from './browser/browser.ts'
import { keepOrigin, moveTo } from './browser/own-origin.ts'
import type { Rectangle, Release, View, Window, WindowEvents, WindowOptions } from './contract.ts'
import { watchDownloads } from './downloads.ts'
import { cancelled, Emitter } from './emitter.ts'
import { DesktopPage } from './page/page.ts'
import { appEvents, identity, profileOf, startedBrowser, windows } from './runtime.ts'
import { session } from './session.ts'
import { ChildView } from './view.ts'
import { boundsOf, bringIntoReach, centreWindow, limitSize, moveWindow } from './window-place.ts'

/**
 * Serves both as the pause between two checks and as the patience with each, so a page that hangs
 * is reported 5 to 10 seconds after it stopped answering.
 */
const ANSWER_INTERVAL_MS = 5000
const ICON_DELAY_MS = 300
/**
 * Largest first, and it has to stay so: each size is made from the one before it.
 */
const ICON_SIZES = [128, 48, 32, 16]

/**
 * Shared by windows and dialogs, so the ids of the windows alone may have gaps.
 */
let lastId = 0

export function createWindow(options: WindowOptions = {}): Window {
  return new DesktopWindow(options)
}

/** Every open window of the application, oldest first. Dialogs are not among them. */
export function allWindows(): readonly Window[] {
  // A copy, so that callers may close windows while they go through it.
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
  /**
   * What has been asked for, not what the display shows yet: show() and hide() set it before their
   * work begins.
   */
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
  /**
   * A check is under way. Another would only wait behind it.
   */
  #asked = false
  #hasIcon = false
  /**
   * Exists from the first showing on, and so also tells whether the window has ever been shown.
   */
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
    // A failure here doesn't escape from the constructor: each user of the promise deals with it.
    this.#opening = startedBrowser('', bridge?.origin).then(async (browser) => {
      const context = await storage.windowContext()
      watchDownloads(browser, context)
      const opened = await browser.openWindow(context)
      // Done within the opening, so nobody gets the window before its origin is settled. Storage
      // of a named partition is left out.
      if (bridge && !partition) {
        if (opened.isFirstEver) keepOrigin(bridge.origin, profileOf())
        else await moveTo(bridge.origin, opened.session, profileOf())
      }
      return opened
    })
    // Read while the browser starts, so that neither waits for the other.
    const script = bridge && readFile(bridge.script, 'utf8').then((source) => ({ source, origin: bridge.origin }))
    this.page = new DesktopPage(this.#opening, storage, script, {
      visible: () => this.visible,
      // The page asks here before it closes, and one listener that cancels is enough to refuse.
      mayClose: () => !cancelled({}, (event) => this.emit('close', event)),
      painted: () => {
        // "readyToShow" comes once in the life of a window, however often the page paints.
        if (this.#painted) return
        this.#painted = true
        this.emit('readyToShow', undefined)
      },
      viewInput: ([id, ...input]) => {
        // Input for a view that has been removed meanwhile finds no match and is dropped.
        for (const view of this.views) if (id === 'all' || view.id === id) void view.takeInput(input)
      },
      // The display knows better, where it can be asked.
      focused: (focused) => void this.#opening.then(({ native }) => native ?? this.#focusChanged(focused)),
    })
    // Dialogs stay out, so an open dialog doesn't keep the application running once its windows
    // are gone.
    if (!dialog) windows.add(this)
    this.page.once('destroyed', () => this.#closed())
    this.page.on('mouseDown', () => void this.#opening.then(({ native }) => native?.pressed()))
    // The queue begins with the furnishing, so even a show() right after the constructor waits for
    // size, place and title. A failure there doesn't block what follows.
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
    // A second call would otherwise emit "hide" again.
    if (!this.visible) return
    this.visible = false
    this.#do(async ({ native, session, targetId }) => {
      if (native) await native.hide()
      else await setWindowState(session.session(), targetId, 'minimized')
      // Comes before "hide", so listeners hear of the lost focus first.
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
    // Told at once. When the display reports the same later, the report changes nothing and no
    // second event follows.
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
    // Merged, with later values winning: { width: 300 } and then { x: 10 } leave both to be
    // applied when the window is shown.
    if (!this.visible) this.#place = { ...this.#place, ...bounds }
    this.#do(async (window) => {
      if (this.#onlySize) {
        // What isn't given keeps its value: at 300 by 150, { height: 100 } makes 300 by 100. The
        // limits move first, since they are equal to the old size and would rule out the new one.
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
    // Ignores views of another kind and those already here, so none is listed or drawn twice.
    if (!(view instanceof ChildView) || this.views.includes(view)) return
    this.views.push(view)
    view.drawIn(this)
  }

  removeView(view: View) {
    const at = this.views.indexOf(view as ChildView)
    // The view is merely detached and stays usable. Views still in the list when the window closes
    // are closed with it.
    if (at >= 0) this.views.splice(at, 1)[0]!.drawIn(undefined)
  }

  close() {
    // Listeners may refuse here, whereas destroy() emits no "close" of its own.
    if (!this.destroyed && !cancelled({}, (event) => this.emit('close', event))) this.destroy()
  }

  destroy() {
    this.page.close()
  }

  #show(activate: boolean) {
    const appears = !this.visible
    // Read before the timer is started below. A first showing needs no check against the displays,
    // having just been placed.
    const wasSeen = this.#answers !== undefined
    this.visible = true
    // Has to follow the line that sets visible, as changes of a hidden window are ignored.
    this.#minimizedChanged(false)
    // Taken now and not when the work runs, so bounds set after this call aren't mistaken for
    // older ones.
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
        // After the window is back to normal, because that would undo a place given earlier.
        if (place) await moveWindow({ native, session, targetId }, place)
      }
      if (appears) this.emit('show', undefined)
      if (wasSeen) {
        // Its display may have gone, or shrunk, since the user last looked for the window.
        await this.#limitSize({ native, session, targetId })
        await bringIntoReach({ native, session, targetId })
      }
      // Making its sizes takes time that the page needs while it starts.
      if (appears) setTimeout(() => this.#showIcon(native), ICON_DELAY_MS).unref()
    })
    // One timer for the life of the window, however often it is shown. It doesn't keep the process
    // alive.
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
      // With two dialogs open, the end of the first leaves the other in the list, and input stays
      // ignored until that one ends too.
      if (this.enabled) this.#do(async ({ session }) => session.tell('Input.setIgnoreInputEvents', { ignore: false }))
    }
  }

  fitContent(size: { width: number; height: number }) {
    this.#do(async (window) => {
      // Stored as well as applied, since later changes of the limits start from it.
      this.#onlySize = size
      await this.#limitSize(window)
      await this.#centre(window, size)
    })
  }

  /** Before anyone sees it: size and place, title, icon, and what the window manager should know. */
  async #furnish() {
    const window = await this.#opening
    const { native, session } = window
    const { width = 800, height = 600, resizable = true, background } = this.#options
    // Lets the page draw while hidden. Showing the window ends it, as the page would otherwise
    // believe that it always has the focus.
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: true })
    if (background) session.tell('Emulation.setDefaultBackgroundColorOverride', { color: colourOf(background) })
    // Before the limits are set, which depend on it.
    if (!resizable) this.#onlySize = { width, height }
    await this.#limitSize(window)
    if (this.#options.frameless) native?.setFrameless()
    native?.setStates({ above: this.#options.alwaysOnTop, skipTaskbar: this.#options.skipTaskbar })
    if (native)
      native.events = { focused: (on) => this.#focusChanged(on), minimized: (on) => this.#minimizedChanged(on) }
    this.#showTitle()
    const owner = this.#dialog?.owner
    // Waits for the owner to be open, since its native window isn't known sooner. A dialog of the
    // application has no owner and passes undefined.
    if (this.#dialog) native?.setDialog((await owner?.page.opened.then(() => owner.#opening))?.native)
    await this.#centre(window, { width, height })
  }

  async #limitSize(window: OpenedWindow) {
    const { minWidth = 0, minHeight = 0 } = this.#options
    // For a fixed size the lower and upper limits are the same. Otherwise there are lower ones
    // alone.
    await limitSize(window, this.#onlySize ? only(this.#onlySize) : { minWidth, minHeight })
  }

  async #centre(window: OpenedWindow, size: { width: number; height: number }) {
    await centreWindow(window, size, await areaOf(this.#dialog?.owner))
  }

  #showIcon(native: OpenedWindow['native']) {
    let icon = this.#options.icon ?? identity.icon
    if (!native || !icon || icon.isEmpty || this.#hasIcon || this.destroyed) return
    // Set before the work, so showing the window again doesn't make the sizes anew.
    this.#hasIcon = true
    const icons = ICON_SIZES.map((side) => {
      // Replaces the icon for the next turn: 128 is made from the original, 48 from 128, and so
      // on.
      icon = icon!.resize({ width: side, height: side })
      return { ...icon.size, bitmap: icon.bitmap() }
    })
    native.setIcon(icons)
  }

  #showTitle() {
    // An empty title gives way to the accessible one.
    this.page.keepTitle(this.#title || this.#accessibleTitle)
  }

  /**
   * Work starts when all earlier work has settled, failed or not, and is skipped if the window has
   * been destroyed by then. Work must not wait for something queued after it: both would wait
   * forever.
   */
  #do(work: (window: OpenedWindow) => Promise<unknown>) {
    this.#done = this.#done
      .then(() => this.#opening)
      .then((window) => (this.destroyed ? undefined : work(window)))
      .catch(() => undefined)
  }

  #focusChanged(focused: boolean) {
    // A hidden window can lose the focus but not gain it, so a late report after hide() doesn't
    // bring it back.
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
    // While the page is asking something, silence is no sign that it hangs, so no check begins.
    if (this.#asked || !this.visible || this.page.asking) return
    this.#asked = true
    let late = false
    const patience = setTimeout(() => {
      if (this.page.asking) return
      late = true
      this.emit('unresponsive', undefined)
    }, ANSWER_INTERVAL_MS).unref()
    // The value doesn't matter, and an error counts as an answer too. An answer after 7 seconds
    // gives "unresponsive" at 5 and "responsive" at 7, one after 2 seconds gives neither.
    await this.page.runScript('0').catch(() => undefined)
    clearTimeout(patience)
    this.#asked = false
    if (late && !this.destroyed) this.emit('responsive', undefined)
  }

  #closed() {
    if (this.destroyed) return
    clearInterval(this.#answers)
    // Before destroyed is set, after which the change would be ignored and "blur" never sent.
    this.#focusChanged(false)
    this.visible = false
    this.destroyed = true
    windows.delete(this)
    // The list is emptied before the first view closes, so nothing that happens meanwhile finds a
    // view in it.
    for (const view of this.views.splice(0)) view.page.close()
    this.emit('closed', undefined)
    // After the last window the application quits, unless the emit reports true. The end of a
    // dialog never leads here.
    if (!this.#dialog && !windows.size && !appEvents.emit('windowsClosed', undefined)) app.quit()
  }
}

/** What a window covers that can be seen. */
async function areaOf(window: DesktopWindow | undefined): Promise<Rectangle | undefined> {
  // Without a visible owner there is no area, and the dialog is centred on the primary display.
  if (!window?.visible || window.destroyed) return undefined
  return await boundsOf(await window.page.opened)
}

function only({ width, height }: { width: number; height: number }) {
  return { minWidth: width, minHeight: height, maxWidth: width, maxHeight: height }
}

/** From "#rrggbb", with opacity in two more digits where wanted. */
function colourOf(text: string) {
  // "#336699" gives 51, 102, 153 and full opacity, and "#33669980" adds 128, about half. Text
  // without any pair of hex digits gives white.
  const [r, g, b, a = 255] = (text.match(/[0-9a-f]{2}/gi) ?? ['ff', 'ff', 'ff']).map((part) =>
    Number.parseInt(part, 16),
  )
  // The browser takes opacity from 0 to 1, unlike the colours.
  return { r, g, b, a: a / 255 }
}
