import type { Download, Page, PageDialog, Rectangle, Release, showMessageBox, View, Window } from 'desktop-webview'
import { createChildView } from 'desktop-webview'
import { withinTime } from '../common/within-time.ts'
import type { AgentBrowserState, AgentBrowserViewport } from './agent-browser-contract.ts'
import { AgentBrowserPage } from './agent-browser-page.ts'
import { mayClose } from './may-close.ts'
import { OperationQueue } from './operation-queue.ts'
import type { AskUser } from './user-dialogs.ts'
import { userDialogs } from './user-dialogs.ts'

/** Some pages load for ever. After this time what is there counts. */
const LOAD_PATIENCE_MS = 30_000

const ABORTED = -3

/** Of what a page has asked. Some ask without end. */
const MOST_QUESTIONS = 20
const LONGEST_QUESTION = 1000
/** No server takes longer ones, but a page may have been at fifty, and the window hears of all of them at each change. */
const LONGEST_PAST_ADDRESS = 8000

/** What a page has asked while an agent had control of it, or wanted to save. */
export interface PageQuestion {
  question: string
  answer: 'accepted' | 'refused'
}

export interface AgentBrowserSessionOptions {
  state: Pick<AgentBrowserState, 'sessionId' | 'partition' | 'ownerSessionId' | 'tabId' | 'url'>
  windowFor(): Window | undefined
  changed(state: AgentBrowserState): void
  closed(): void
  ask: typeof showMessageBox
  /** The user fetches something from the page. */
  keep(download: Download): void
  /** The page asks for a window of its own. */
  openWindow(url: string): Promise<unknown>
}

interface Place {
  window: Window
  view: View
  content: AgentBrowserPage
  releases: Release[]
}

/** One page that agents drive, from its opening to its end, and what is asked of it, one after the other. */
export class AgentBrowserSession {
  readonly queue = new OperationQueue()
  readonly #options: AgentBrowserSessionOptions
  #current: AgentBrowserState
  #place: Place | undefined
  #closed = false
  /** Somebody has asked for another document, and the page has not shown one since. */
  #navigating = false
  #openingWindow = false
  /** The user has taken over by touching the page, not by saying so. */
  #isBorrowed = false
  #questions: PageQuestion[] = []
  /** What came in place of the document that was asked for last. */
  #refusedFile: string | undefined

  constructor(options: AgentBrowserSessionOptions) {
    this.#options = options
    const begun = {
      generation: 0,
      owner: 'agent',
      status: 'pending',
      title: '',
      loading: false,
      crashed: false,
    } as const
    this.#current = Object.freeze({ ...options.state, ...begun })
  }

  get state(): AgentBrowserState {
    return this.#current
  }

  get hasPage(): boolean {
    return this.#place !== undefined
  }

  get content(): AgentBrowserPage {
    return this.#existingPlace().content
  }

  // ---- where the page is

  /** Settles when the page has loaded, or has had its time. Makes the page when there is none. */
  async load(url: string): Promise<AgentBrowserState> {
    if (this.#closed) throw new Error('BROWSER_SESSION_NOT_FOUND')
    const { page } = this.#ensurePlace().view
    return await this.#navigate(url, () => page.load(url))
  }

  async move(step: 'back' | 'forward' | 'reload'): Promise<AgentBrowserState> {
    const { page } = this.#existingPlace().view
    if ((step === 'back' && !page.canGoBack) || (step === 'forward' && !page.canGoForward)) return this.state
    return await this.#navigate(this.state.url, () => this.#arrival(page, () => page[step]()))
  }

  markCrashed(): void {
    if (this.#closed) return
    this.#navigating = false
    this.#change({ ...this.#nextGeneration(), crashed: true, loading: false })
  }

  // ---- who may act on it, and how it is shown

  setOwner(owner: AgentBrowserState['owner']): AgentBrowserState {
    this.#isBorrowed = false
    this.#change(owner === 'human' ? { owner, status: 'paused' } : { owner })
    return this.state
  }

  /** The user has gone on in the conversation, and the agent in the page that they had only touched. */
  giveBack(): void {
    if (this.#isBorrowed) this.setOwner('agent')
  }

  setVisible(visible: boolean): void {
    this.#place?.view.setVisible(visible)
  }

  focus(): void {
    this.#place?.view.focus()
  }

  /** In pixels of the main window's page, which may be zoomed. The view covers each that it touches. */
  setBounds({ x, y, width, height }: Rectangle): void {
    if (!this.#place || width <= 0 || height <= 0) return
    const { zoomFactor } = this.#place.window.page
    const [left, top] = [Math.floor(x * zoomFactor), Math.floor(y * zoomFactor)]
    const [right, bottom] = [Math.ceil((x + width) * zoomFactor), Math.ceil((y + height) * zoomFactor)]
    this.#place.view.setBounds({ x: left, y: top, width: right - left, height: bottom - top })
  }

  async setViewport(viewport: AgentBrowserViewport | null): Promise<void> {
    const { content } = this
    await content.emulate(viewport)
    content.forgetRefs()
    this.#change({ viewport })
  }

  /** Closes for an agent: what was entered there unsaved is the user's to give up. Answers whether they have. */
  async leave(signal?: AbortSignal): Promise<boolean> {
    const place = this.#place
    const leaves = !place || this.state.crashed || (await mayClose(place.view.page, () => place.content.isAsking))
    // Whoever gives it up meanwhile may have done so to keep the page.
    if (leaves && !signal?.aborted) this.close()
    return leaves
  }

  close(): void {
    if (this.#closed) return
    this.#closed = true
    const place = this.#place
    this.#place = undefined
    if (place) {
      for (const release of place.releases) release()
      if (!place.window.destroyed) place.window.removeView(place.view)
      if (!place.view.page.destroyed) place.view.page.close()
    }
    this.#options.closed()
  }

  /** What the page has asked since the last call. */
  takeQuestions(): PageQuestion[] {
    return this.#questions.splice(0)
  }

  // ---- the page

  #existingPlace(): Place {
    if (!this.#place) throw new Error('BROWSER_NOT_READY')
    return this.#place
  }

  #ensurePlace(): Place {
    if (this.#place) return this.#place
    const window = this.#options.windowFor()
    if (!window || window.destroyed) throw new Error('BROWSER_NOT_READY')
    const view = createChildView({ partition: this.state.partition, silentUnseen: true })
    view.page.session.decidePermissions(() => false)
    view.setBounds({ x: 0, y: 0, width: 1280, height: 720 })
    window.addView(view)
    this.#place = { window, view, content: new AgentBrowserPage(view.page), releases: this.#follow(view.page, window) }
    return this.#place
  }

  #follow(page: Page, window: Window): Release[] {
    const askUser = userDialogs(page, window, this.#options.ask)
    const arrive = () => {
      const isNew = !this.#navigating
      this.#navigating = false
      this.#synchronise(isNew ? this.#nextGeneration() : {})
    }
    return [
      page.on('loadStarted', () => this.#synchronise({ crashed: false })),
      page.on('loadStopped', () => this.#synchronise()),
      page.on('navigated', arrive),
      page.on('navigatedInPage', ({ mainFrame }) => mainFrame && arrive()),
      page.on('titleChanged', ({ title }) => this.#change({ title })),
      page.on('rendererGone', () => this.markCrashed()),
      page.on('loadFailed', ({ code, mainFrame }) => {
        if (!mainFrame) return
        if (code === ABORTED) this.#navigating = false
        else this.markCrashed()
      }),
      page.on('willNavigate', (event) => {
        if (event.mainFrame && !/^https?:/.test(event.url)) event.cancel()
      }),
      page.on('dialog', (dialog) => void this.#answer(dialog, askUser)),
      page.on('newWindow', ({ url }) => void this.#openWindow(url)),
      page.on('touched', () => this.#takeOver()),
      page.on('download', (download) =>
        this.state.owner === 'agent' ? this.#refuse(download) : this.#options.keep(download),
      ),
      page.once('destroyed', () => {
        // It has closed itself, and nobody would look for another one in its place.
        if (!window.destroyed) return this.close()
        // The next window, or the next operation, gives the session another page.
        this.#place = undefined
        this.markCrashed()
      }),
    ]
  }

  /** What the user types must not land in whatever the agent fills in. */
  #takeOver(): void {
    if (this.state.owner === 'human') return
    this.setOwner('human')
    this.#isBorrowed = true
  }

  /** An agent that works there hears of it with its next answer, and then only what leaves a choice is for the user. */
  async #answer(dialog: PageDialog, askUser: AskUser): Promise<void> {
    const isAgents = this.state.owner === 'agent'
    const isLeaving = dialog.type === 'beforeunload'
    const answer: PageDialog['answer'] = (agrees, text) => {
      if (isLeaving && !agrees) this.#navigating = false
      dialog.answer(agrees, text)
    }
    const isOnlyTold = isAgents && dialog.type === 'alert'
    if (isOnlyTold) answer(true)
    const agrees = isOnlyTold || (await this.content.whileAsking(askUser({ ...dialog, answer }, isAgents)))
    if (isAgents)
      this.#note(isLeaving ? 'Leave the page, with what was entered there unsaved?' : dialog.message, agrees)
  }

  #refuse({ name, cancel }: Download): void {
    cancel()
    this.#refusedFile = name
    this.#note(`Download ${name}`, false)
  }

  #note(question: string, agrees: boolean): void {
    this.#questions.push({ question: question.slice(0, LONGEST_QUESTION), answer: agrees ? 'accepted' : 'refused' })
    if (this.#questions.length > MOST_QUESTIONS) this.#questions.shift()
  }

  /** A page may ask for a thousand. */
  async #openWindow(url: string): Promise<void> {
    if (this.#openingWindow) return
    this.#openingWindow = true
    await this.#options.openWindow(url).catch(() => undefined)
    this.#openingWindow = false
  }

  async #navigate(url: string, go: () => Promise<void>): Promise<AgentBrowserState> {
    await this.content.endFrozen()
    this.#failIfClosed()
    this.#navigating = true
    this.#refusedFile = undefined
    this.#change({ ...this.#nextGeneration(), url, loading: true, crashed: false })
    try {
      const arrived = go()
      // Its user may take their time to let the document before it go.
      do await withinTime(arrived, LOAD_PATIENCE_MS)
      while (this.#navigating && this.content.isAsking)
      // No document came, and nothing says that none will.
      if (this.#navigating && this.#place?.view.page.loading) {
        this.content.stopLoading()
        throw new Error('BROWSER_NAVIGATION_FAILED:-7:ERR_TIMED_OUT')
      }
    } catch (error) {
      this.#failIfClosed()
      this.markCrashed()
      throw error
    }
    this.#failIfClosed()
    this.#synchronise()
    if (this.#refusedFile !== undefined)
      throw new Error(
        `BROWSER_DOWNLOAD_REFUSED: this browser shows pages, and the address is the file ${this.#refusedFile}`,
      )
    // Nobody could look at a page that has never had a document.
    if (!this.#place?.view.page.url) throw new Error('BROWSER_NO_PAGE: the address has answered without a page')
    return this.state
  }

  /** A move through the history says nothing of its end by itself. */
  async #arrival(page: Page, go: () => void): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const look = () => {
      if (!this.#navigating && !page.loading) resolve()
    }
    const events = ['navigated', 'navigatedInPage', 'loadStopped', 'rendererGone'] as const
    const releases = [
      ...events.map((event) => page.on(event, look)),
      page.on('loadFailed', ({ code, description, mainFrame }) => {
        if (mainFrame && code !== ABORTED) reject(new Error(`BROWSER_NAVIGATION_FAILED:${code}:${description}`))
        else look()
      }),
      page.once('destroyed', () => reject(new Error('BROWSER_SESSION_CLOSED'))),
    ]
    try {
      go()
      await promise
    } finally {
      for (const release of releases) release()
    }
  }

  #failIfClosed(): void {
    if (this.#closed) throw new Error('BROWSER_SESSION_CLOSED')
  }

  // ---- what is known of it

  /** Takes over what the page says of itself. */
  #synchronise(change: Partial<AgentBrowserState> = {}): void {
    const page = this.#place?.view.page
    if (!page) return
    const { loading, title, history } = page
    // Until the new document is there, the page still tells of the old one.
    const url = (!(loading && this.#navigating) && page.url) || this.state.url
    const entries = history.entries.map(({ url, title }) => ({ url: url.slice(0, LONGEST_PAST_ADDRESS), title }))
    this.#change({ url, title, loading, history: entries, historyIndex: history.index, ...change })
  }

  /** Nothing that was read of the page so far counts for what it shows from now on. */
  #nextGeneration(): { generation: number } {
    this.#place?.content.forgetRefs()
    return { generation: this.state.generation + 1 }
  }

  #change(change: Partial<AgentBrowserState>): void {
    if (this.#closed) return
    const state = { ...this.#current, ...change }
    this.#current = Object.freeze({ ...state, status: change.status ?? this.#statusOf(state) })
    this.#options.changed(this.#current)
  }

  #statusOf({ crashed, owner, loading }: AgentBrowserState): AgentBrowserState['status'] {
    if (crashed) return 'crashed'
    if (owner === 'human') return 'paused'
    if (loading) return 'loading'
    return this.#place ? 'ready' : 'pending'
  }
}
