import type { ProtocolSession } from './browser/protocol.ts'
import type { Rectangle, Release, View } from './contract.ts'
import { DesktopPage } from './page/page.ts'
import { viewLayer } from './page/view-layer.ts'
import { session } from './session.ts'

const LAYER = 'views'

/** What a key does in a text field besides being pressed. */
const EDITING: Record<string, string> = { a: 'selectAll', c: 'copy', v: 'paste', x: 'cut', y: 'redo', z: 'undo' }

let lastId = 0

/** A page of its own for a window to show over its content, in memory only unless the partition begins with "persist:". */
export function createChildView(options: { partition?: string } = {}): View {
  return new ChildView(options.partition)
}

/**
 * The browser can't put one page inside another. The view's page lies in a window that is never shown; its
 * picture is drawn in the window that owns the view, and what the user does there is passed on.
 */
export class ChildView implements View {
  readonly id: number
  readonly page: DesktopPage
  visible = false
  #owner: DesktopPage | undefined
  #bounds: Rectangle = { x: 0, y: 0, width: 1280, height: 720 }
  #release: Release | undefined

  constructor(partition: string | undefined) {
    lastId += 1
    this.id = lastId
    const storage = session(partition)
    const opening = storage.browser().then(async (browser) => browser.openWindow(await storage.context()))
    this.page = new DesktopPage(opening, storage)
    this.#tell('Emulation.setFocusEmulationEnabled', { enabled: true })
    this.#resize()
    this.page.opened
      .then(({ session }) =>
        session.on('Page.screencastFrame', async ({ data, sessionId }) => {
          if (this.visible) await this.#owner?.callWorld(LAYER, 'draw', this.id, data)
          session.tell('Page.screencastFrameAck', { sessionId })
        }),
      )
      .catch(() => undefined)
    // A page in a window that nobody has seen may not be drawn before it is asked for its picture.
    this.page.on('loadFinished', async () => {
      await this.page.capture().catch(() => undefined)
      this.#update()
    })
    this.page.once('destroyed', () => this.drawIn(undefined))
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

  // ---- for the window that owns the view

  drawIn(owner: DesktopPage | undefined) {
    this.#release?.()
    void this.#owner?.callWorld(LAYER, 'remove', this.id)
    this.#owner = owner
    this.#release = owner?.on('navigated', () => this.#update())
    owner?.extendWorld(LAYER, viewLayer)
    this.#update()
  }

  takeInput([kind, input]: any[]) {
    if (kind === 'text') this.#tell('Input.insertText', { text: input })
    else if (kind === 'mouse') {
      const [x, y] = [input.x * this.#bounds.width, input.y * this.#bounds.height]
      this.#tell('Input.dispatchMouseEvent', { ...input, x, y })
    } else {
      const editing = input.modifiers & 6 && input.type === 'keyDown' && EDITING[input.key.toLowerCase()]
      this.#tell('Input.dispatchKeyEvent', { ...input, commands: editing ? [editing] : undefined })
    }
  }

  #update() {
    const shown = this.visible && this.#owner && !this.page.destroyed
    if (shown) this.#place()
    else void this.#owner?.callWorld(LAYER, 'remove', this.id)
    this.#tell('Page.stopScreencast')
    if (shown) this.#tell('Page.startScreencast', { format: 'jpeg', quality: 90 })
  }

  /** Bounds are the window's; the page that draws may be zoomed. */
  #place() {
    if (!this.visible || !this.#owner) return
    const { zoomFactor } = this.#owner
    const { x, y, width, height } = this.#bounds
    const area = { x: x / zoomFactor, y: y / zoomFactor, width: width / zoomFactor, height: height / zoomFactor }
    void this.#owner.callWorld(LAYER, 'place', this.id, area)
  }

  #resize() {
    const size = {
      width: Math.max(1, Math.round(this.#bounds.width)),
      height: Math.max(1, Math.round(this.#bounds.height)),
    }
    this.#tell('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 0, mobile: false })
  }

  #tell(...[method, params]: Parameters<ProtocolSession['tell']>) {
    this.page.opened.then(({ session }) => session.tell(method, params)).catch(() => undefined)
  }
}
