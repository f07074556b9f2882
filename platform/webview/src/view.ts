import { devNull } from 'node:os'
import type { ProtocolSession } from './browser/protocol.ts'
import type { Rectangle, Release, View, ViewOptions } from './contract.ts'
import { watchDownloads } from './downloads.ts'
import { DesktopPage } from './page/page.ts'
import { signInForm } from './page/sign-in-form.ts'
import { keepSilent } from './page/silence.ts'
import { watchChoices } from './page/view-choices.ts'
import { ViewInput } from './page/view-input.ts'
import { viewLayer } from './page/view-layer.ts'
import { session } from './session.ts'
import type { DesktopWindow } from './window.ts'
import type { NativeWindow } from './x11/native-window.ts'

const LAYER = 'views'
const SIGN_IN = 'signIn'

/** A browser's window gets no narrower. */
const NARROWEST = 500

/** How long a page that nobody sees goes on after somebody has worked with it. */
const REST_DELAY_MS = 10_000

/** Letters keep their edges in a PNG; photographs would take far too long, so that they come as a JPEG. */
const LARGE_PICTURE = 1_500_000

/** As long as a browser itself believes that the user has asked for something. */
const TOUCHED_MS = 5000

let lastId = 0

/** A page of its own for a window to show over its content. */
export function createChildView(options: ViewOptions = {}): View {
  return new ChildView(options)
}

interface Size {
  width: number
  height: number
}

/**
 * The browser can't put one page inside another. The view's page lies in a window that is never shown; its
 * picture is drawn in the window that owns the view, and what the user does there is passed on.
 */
export class ChildView implements View {
  readonly id: number
  readonly page: DesktopPage
  visible = false
  #owner: DesktopWindow | undefined
  #releases: Release[] = []
  #bounds: Rectangle = { x: 0, y: 0, width: 1280, height: 720 }
  /** What was asked for lately. A picture of another size shows a page that was told of another screen. */
  #sizes: Size[] = []
  #resizing: Promise<void> | undefined
  #narrowed = false
  #native: NativeWindow | undefined
  #awake = false
  #input: ViewInput | undefined
  #touchedAt = 0
  #answerChoice = (_value: string) => {}
  /** Whether the user's keyboard is with the view. */
  #focused = false
  #hadFocus = false
  #used: NodeJS.Timeout | undefined
  #format: 'png' | 'jpeg' = 'png'
  /** Tells a frame of the page whether it may be heard. */
  readonly #hearing = new Set<(silent: boolean) => void>()

  constructor({ partition, silentUnseen = false }: ViewOptions) {
    lastId += 1
    this.id = lastId
    const storage = session(partition)
    const opening = storage.browser().then(async (browser) => {
      const context = await storage.context()
      watchDownloads(browser, context)
      return await browser.openWindow(context, true)
    })
    this.page = new DesktopPage(opening, storage)
    this.page.entered = (session) => {
      this.#enter(session)
      if (silentUnseen) this.#silence(session)
    }
    this.page.used = () => this.#use()
    Promise.all([opening, this.page.opened]).then(
      ([{ native }, { session }]) => this.#begin(session, native),
      () => undefined,
    )
    this.page.on('navigated', () => {
      this.#format = 'png'
      this.page.signIn.arrived()
      this.#askToSignIn()
      if (this.#shown) void this.#owner?.page.callWorld(LAYER, 'name', this.id, this.page.title)
      // The first site takes something of its window's height for itself.
      this.#resize()
    })
    this.page.on('titleChanged', ({ title }) => {
      if (this.#shown) void this.#owner?.page.callWorld(LAYER, 'name', this.id, title)
    })
    // A page in a window that nobody has seen may not be drawn before it is asked for its picture.
    this.page.on('loadFinished', async () => {
      if (!this.#shown) return
      await this.page.capture().catch(() => undefined)
      this.#cast()
    })
    this.page.once('destroyed', () => {
      clearTimeout(this.#used)
      this.drawIn(undefined)
    })
  }

  setBounds(bounds: Rectangle) {
    this.#bounds = { ...bounds }
    this.#resize()
    this.#place()
  }

  setVisible(visible: boolean) {
    if (visible === this.visible) return
    this.visible = visible
    this.#update()
  }

  focus() {
    void this.#owner?.page.callWorld(LAYER, 'focus', this.id)
  }

  // ---- for the window that owns the view

  drawIn(owner: DesktopWindow | undefined) {
    for (const release of this.#releases.splice(0)) release()
    this.#remove()
    this.#owner = owner
    this.#focused = false
    if (owner) {
      owner.page.extendWorld(LAYER, viewLayer)
      owner.page.extendWorld(SIGN_IN, signInForm)
      const update = () => this.#update()
      const events = ['show', 'hide', 'minimize', 'restore'] as const
      this.#releases = events.map((event) => owner.on(event, update))
    }
    this.#update()
  }

  async takeInput([kind, input]: any[]) {
    const page = this.#input
    if (!page) return
    if (kind === 'key' || input?.type === 'mousePressed') this.#touchedAt = Date.now()
    if (isTouch(kind, input)) this.page.emit('touched', undefined)
    if (kind === 'mouse') page.mouse(input)
    else if (kind === 'key') page.key(input)
    else if (kind === 'text') page.text(input)
    else if (kind === 'compose') page.compose(input)
    else if (kind === 'edit') page.edit(input)
    else if (kind === 'drag') page.drag(input, await this.#draggedFiles(input))
    else if (kind === 'chosen') this.#answerChoice(input)
    else if (kind === 'signIn') {
      this.page.signIn.give(input)
      if (input) this.page.reload()
    } else if (kind === 'focus') {
      this.#focused = input
      this.#rest()
    } else if (kind === 'begun') this.#update()
    else if (kind === 'resized') {
      await this.#owner?.page.zoom.read().catch(() => undefined)
      this.#place()
    }
  }

  // ---- the page behind the picture

  #enter(session: ProtocolSession) {
    watchChoices(session, {
      pointer: (shape) => void this.#owner?.page.callWorld(LAYER, 'pointer', this.id, shape),
      zoom: (steps) => {
        this.page.zoomLevel += steps
      },
      choose: (choice, answer) => {
        this.#answerChoice = answer
        const start = choice.inFrame && this.#input ? this.#input.pressed : { x: 0, y: 0 }
        const placed = { ...choice, x: start.x + choice.x, y: start.y + choice.y }
        void this.#owner?.page.callWorld(LAYER, 'choose', this.id, placed)
      },
      chooseFiles: async (multiple) => {
        // A page, or a program that works with it, may not bother the user by itself.
        if (!this.#owner || Date.now() - this.#touchedAt > TOUCHED_MS) return []
        const { showOpenDialog } = await import('./dialogs/open-dialog.ts')
        return (await showOpenDialog({ multiple }, this.#owner)).paths
      },
    })
  }

  #begin(session: ProtocolSession, native: NativeWindow | undefined) {
    this.#native = native
    this.#input = new ViewInput(session)
    session.on('Page.screencastFrame', async ({ data, metadata, sessionId }) => {
      const { deviceWidth: width, deviceHeight: height, pageScaleFactor: scale } = metadata
      if (this.#shown) await this.#draw(data, { width, height, scale })
      session.tell('Page.screencastFrameAck', { sessionId })
    })
    this.#resize()
    this.#update()
  }

  get #shown(): boolean {
    const { visible = false, minimized = true } = this.#owner ?? {}
    return this.visible && visible && !minimized && !this.page.destroyed
  }

  #silence(session: ProtocolSession) {
    const name = `desktop-${crypto.randomUUID()}`
    const frames = new Map<number, (silent: boolean) => void>()
    const forget = (contextId: number) => {
      this.#hearing.delete(frames.get(contextId)!)
      frames.delete(contextId)
    }
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (!context.auxData?.isDefault) return
      const tell = (silent: boolean) =>
        session.tell('Runtime.evaluate', { expression: `globalThis['${name}']?.(${silent})`, contextId: context.id })
      frames.set(context.id, tell)
      this.#hearing.add(tell)
      if (this.#shown) tell(false)
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => forget(executionContextId))
    session.on('Runtime.executionContextsCleared', () => [...frames.keys()].forEach(forget))
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: `(${keepSilent})('${name}')` })
  }

  #update() {
    for (const tell of this.#hearing) tell(!this.#shown)
    if (this.#shown) this.#place()
    else this.#remove()
    this.#rest()
    this.#cast()
  }

  /** Somebody works with the page, seen or not. */
  #use() {
    clearTimeout(this.#used)
    const began = !this.#used
    this.#used = setTimeout(() => {
      this.#used = undefined
      this.#rest()
    }, REST_DELAY_MS).unref()
    if (began) this.#rest()
  }

  /** A page that nobody sees or uses draws nothing, and its timers run seldom. */
  #rest() {
    const awake = this.#shown || this.#used !== undefined
    this.#native?.rest?.(!awake)
    const woke = awake && !this.#awake
    this.#awake = awake
    if (woke) this.#resize()
    // Where windows can't be told to rest, only this keeps a page awake. Elsewhere it is for who has the keyboard.
    const focused = this.#focused || this.#used !== undefined || !this.#native?.rest
    this.#tell('Emulation.setFocusEmulationEnabled', { enabled: awake && focused })
    // One that comes back into sight believes to have it again: a password would go where one really types.
    if ((this.#hadFocus || woke) && !focused) this.#native?.blur()
    this.#hadFocus = focused
  }

  #cast() {
    this.#tell('Page.stopScreencast')
    if (this.#shown) this.#tell('Page.startScreencast', { format: this.#format, quality: 90 })
  }

  async #draw(picture: string, size: Size & { scale: number }) {
    const isOwn = ({ width, height }: Size) => Math.abs(width - size.width) < 2 && Math.abs(height - size.height) < 2
    await this.#owner?.page.callWorld(LAYER, 'draw', this.id, picture, size, this.#sizes.some(isOwn))
    if (this.#format === 'jpeg' || picture.length < LARGE_PICTURE) return
    this.#format = 'jpeg'
    this.#cast()
  }

  #place() {
    if (!this.#shown) return
    void this.#owner?.page.callWorld(LAYER, 'place', this.id, this.#bounds, this.#owner.page.zoomFactor)
    void this.#owner?.page.callWorld(LAYER, 'name', this.id, this.page.title)
    this.#askToSignIn()
  }

  #askToSignIn() {
    const { origin } = this.page.signIn
    if (!this.#shown || !origin) return void this.#owner?.page.callWorld(SIGN_IN, 'remove', this.id)
    void this.#owner?.page.callWorld(SIGN_IN, 'show', this.id, origin, this.#bounds, this.#owner.page.zoomFactor)
  }

  #remove() {
    for (const layer of [LAYER, SIGN_IN]) void this.#owner?.page.callWorld(layer, 'remove', this.id)
  }

  /** By its window: what somebody emulates for a while stays, and its end leads back to this size. */
  #resize() {
    const size = {
      width: Math.max(1, Math.round(this.#bounds.width)),
      height: Math.max(1, Math.round(this.#bounds.height)),
    }
    this.#sizes = [...this.#sizes, size].slice(-20)
    // A window that is asleep would keep its new size from the next site.
    if (!this.#awake) return
    // While the user drags the edge of a view, many sizes are asked for that nobody will see.
    this.#resizing ??= this.page.opened
      .then(async ({ session, targetId }) => {
        const { windowId } = await session.session().send('Browser.getWindowForTarget', { targetId })
        for (let done: Size | undefined; done !== this.#sizes.at(-1); ) {
          done = this.#sizes.at(-1)!
          const sized = session.session().send('Browser.setContentsSize', { windowId, ...done })
          const exact = await sized.then(
            () => true,
            () => false,
          )
          const narrow = !exact || done.width < NARROWEST
          if (narrow)
            session.tell('Emulation.setDeviceMetricsOverride', { ...done, deviceScaleFactor: 0, mobile: false })
          else if (this.#narrowed) session.tell('Emulation.clearDeviceMetricsOverride')
          this.#narrowed = narrow
        }
      })
      .catch(() => undefined)
      .finally(() => {
        this.#resizing = undefined
      })
  }

  /** Until they are dropped, nobody may know more of them than how many there are. */
  async #draggedFiles({ type, fileCount }: { type: string; fileCount: number }): Promise<string[]> {
    if (type !== 'drop') return Array(fileCount).fill(devNull)
    const indexes = Array.from({ length: fileCount }, (_, index) => index)
    const paths = indexes.map((index) => this.#owner?.page.filePath(LAYER, 'dropped', this.id, index))
    return (await Promise.all(paths)).filter((path) => path !== undefined && path !== '') as string[]
  }

  #tell(...[method, params]: Parameters<ProtocolSession['tell']>) {
    this.page.opened.then(({ session }) => session.tell(method, params)).catch(() => undefined)
  }
}

/** Something that changes the page, or may. Alt, Control and their like only begin a command, perhaps one of the system. */
function isTouch(kind: string, input: any): boolean {
  if (kind === 'mouse') return input.type === 'mousePressed'
  if (kind === 'key') return input.type === 'keyDown' && !['Alt', 'Control', 'Meta', 'Shift'].includes(input.key)
  if (kind === 'drag') return input.type === 'drop'
  return ['text', 'compose', 'edit', 'chosen'].includes(kind)
}
