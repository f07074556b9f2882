import type { KeyPress, Page, Rectangle, View, Window } from 'desktop-webview'
import { createChildView, openExternal, session, showMessageBox } from 'desktop-webview'
import { validateAgentBrowserUrl } from './agent-browser-url.ts'
import type { DesktopBrowserState } from './browser-bridge-contract.ts'
import { BrowserDownloads } from './downloads.ts'
import { mayClose } from './may-close.ts'
import { userDialogs } from './user-dialogs.ts'

const PARTITION = 'persist:kvr-browser'
const EMPTY: DesktopBrowserState = Object.freeze({
  visible: false,
  url: '',
  title: '',
  loading: false,
  canGoBack: false,
  canGoForward: false,
  crashed: false,
})

/**
 * The operator's own browser: one page laid over an area of the main window. Its cookies and storage outlive every
 * window. Whatever needs the page makes it.
 */
export class DesktopBrowserManager {
  readonly #mainWindow: () => Window | undefined
  readonly #open: typeof openExternal
  readonly #ask: typeof showMessageBox
  readonly #listeners = new Set<(state: DesktopBrowserState) => void>()
  #view: View | undefined
  #owner: Window | undefined
  #state = EMPTY
  /** That the user has not answered yet. */
  #questions = 0
  readonly downloads = new BrowserDownloads((all) => this.#publish({ downloads: all.length ? all : undefined }))

  constructor(mainWindow: () => Window | undefined, open = openExternal, ask = showMessageBox) {
    this.#mainWindow = mainWindow
    this.#open = open
    this.#ask = ask
  }

  getState(): DesktopBrowserState {
    return this.#state
  }

  /** Hears every new state. */
  subscribe(listener: (state: DesktopBrowserState) => void): () => void {
    const call = (state: DesktopBrowserState) => listener(state)
    this.#listeners.add(call)
    return () => void this.#listeners.delete(call)
  }

  show(): void {
    this.#ensure().setVisible(true)
    this.#publish({ visible: true })
  }

  hide(): void {
    this.#view?.setVisible(false)
    this.#publish({ visible: false })
  }

  setBounds(bounds: Rectangle): void {
    if (bounds.width > 0 && bounds.height > 0) this.#ensure().setBounds(bounds)
  }

  /** Settles when the page has loaded. */
  async navigate(address: string): Promise<DesktopBrowserState> {
    const url = validateAgentBrowserUrl(address)
    this.show()
    const view = this.#ensure()
    const { page } = view
    // Whoever types an address wants to go on there.
    view.focus()
    await page.load(url.href)
    this.#synchronise(page)
    return this.#state
  }

  back(): void {
    if (this.#page?.canGoBack) this.#page.back()
  }

  forward(): void {
    if (this.#page?.canGoForward) this.#page.forward()
  }

  reload(): void {
    this.#page?.reload()
  }

  async openExternal(): Promise<void> {
    if (this.#state.url) await this.#open(this.#state.url)
  }

  /** Takes the page away for its user, unless they want to keep what is unsaved there. */
  async close(): Promise<void> {
    const page = this.#page
    const isEmpty = !page?.url || this.#state.crashed
    if (isEmpty || (await mayClose(page, () => this.#questions > 0))) this.destroy()
  }

  /** Takes the page away; what its sites have stored stays. */
  destroy(): void {
    const view = this.#view
    const owner = this.#owner
    this.#view = undefined
    this.#owner = undefined
    if (view && owner && !owner.destroyed) owner.removeView(view)
    if (view && !view.page.destroyed) view.page.close()
    this.#publish(EMPTY)
  }

  get #page(): Page | undefined {
    return this.#view?.page
  }

  #ensure(): View {
    if (this.#view) return this.#view
    const window = this.#mainWindow()
    if (!window || window.destroyed) throw new Error('BROWSER_NOT_READY')
    session(PARTITION).decidePermissions(() => false)
    const view = createChildView({ partition: PARTITION })
    this.#follow(view.page)
    const askUser = userDialogs(view.page, window, this.#ask)
    view.page.on('dialog', async (dialog) => {
      this.#questions += 1
      await askUser(dialog).finally(() => {
        this.#questions -= 1
      })
    })
    // It goes with its window, too, and the page of the next one must not hear that it is there.
    view.page.once('destroyed', () => {
      if (this.#view === view) this.destroy()
    })
    view.setBounds({ x: 0, y: 0, width: 1, height: 1 })
    window.addView(view)
    this.#view = view
    this.#owner = window
    return view
  }

  #follow(page: Page): void {
    const synchronise = () => this.#synchronise(page)
    const publish = (change: Partial<DesktopBrowserState>) => {
      if (page === this.#page) this.#publish(change)
    }
    page.on('newWindow', ({ url }) => void this.navigate(url).catch(() => undefined))
    page.on('download', (download) => void this.downloads.keep(download))
    page.on('loadStarted', () => publish({ loading: true, crashed: false }))
    page.on('loadStopped', synchronise)
    page.on('navigated', synchronise)
    page.on('navigatedInPage', synchronise)
    page.on('titleChanged', ({ title }) => publish({ title }))
    page.on('rendererGone', () => publish({ loading: false, crashed: true }))
    page.interceptKeys(process.platform === 'darwin' ? macMove : move, (choice) => this[choice](), { afterPage: true })
  }

  #synchronise(page: Page): void {
    if (page !== this.#page) return
    const { url, title, loading, canGoBack, canGoForward } = page
    this.#publish({ url, title, loading, canGoBack, canGoForward })
  }

  #publish(change: Partial<DesktopBrowserState>): void {
    this.#state = Object.freeze({ ...this.#state, ...change })
    for (const listener of [...this.#listeners]) listener(this.#state)
  }
}

type Move = 'back' | 'forward' | 'reload'

// What these keys do in every browser. They run inside the page and may use nothing but their argument.
function move({ key, control, shift, alt, meta }: KeyPress): Move | undefined {
  if (shift || meta) return undefined
  if (alt && !control && key === 'ArrowLeft') return 'back'
  if (alt && !control && key === 'ArrowRight') return 'forward'
  return !alt && (key === 'F5' || (control && key.toLowerCase() === 'r')) ? 'reload' : undefined
}

function macMove({ key, control, shift, alt, meta }: KeyPress): Move | undefined {
  if (!meta || control || shift || alt) return undefined
  if (key === '[') return 'back'
  if (key === ']') return 'forward'
  return key === 'r' ? 'reload' : undefined
}
