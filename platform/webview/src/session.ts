import type { Browser } from './browser/browser.ts'
import type { ProtocolSession } from './browser/protocol.ts'
import type { Cookie, PageRequest, Release, RequestOutcome, Session } from './contract.ts'
import { CookieJar } from './cookies.ts'
import { forgetDownloads } from './downloads.ts'
import type { SchemeHandler } from './page/answer.ts'
import type { DesktopPage } from './page/page.ts'
import { privateScheme, SUBSTITUTE_PATTERN } from './page/private-address.ts'
import type { Decide } from './permissions.ts'
import { Permissions } from './permissions.ts'
import { appEvents, pages, restBrowser, startedBrowser } from './runtime.ts'

/** A browser of its own takes more than a hundred megabytes, and a second to start. */
const REST_AFTER_MS = 60_000

type Allow = (request: PageRequest) => boolean
interface Observer {
  urls: readonly string[]
  failed: boolean
  listener: (outcome: RequestOutcome) => void
}

const sessions = new Map<string | undefined, StorageSession>()

export function session(partition?: string): StorageSession {
  const found = sessions.get(partition) ?? new StorageSession(partition)
  sessions.set(partition, found)
  return found
}

// What a partition in memory has stored lasts as long as its pages.
appEvents.on('pageCreated', (page) =>
  page.once('destroyed', () => {
    const storage = page.session as StorageSession
    storage.forgetUnused()
  }),
)

export class StorageSession implements Session {
  readonly partition: string | undefined
  readonly permissions: Permissions
  /** Kept in a browser of its own. */
  readonly #persists: boolean
  readonly #cookies: CookieJar
  readonly #schemes = new Map<string, SchemeHandler>()
  readonly #filters = new Set<Allow>()
  readonly #observers = new Set<Observer>()
  /** With each, whether documents are on their way there. */
  readonly #watched = new Map<ProtocolSession, boolean>()
  #context: { browser: Promise<Browser>; id: Promise<string> } | undefined
  #forgotten: Promise<unknown> | undefined
  #holds = 0
  #rest: NodeJS.Timeout | undefined

  constructor(partition: string | undefined) {
    this.partition = partition
    this.#persists = partition?.startsWith('persist:') ?? false
    this.#cookies = new CookieJar((operation, parameters) => this.#storage(operation, parameters), !this.#persists)
    // An application's own page offers to paste, and has nobody to ask.
    const usual: Decide = ({ permission }) => permission === 'clipboard-read' && partition === undefined
    this.permissions = new Permissions(
      async () => ({ browser: await this.browser(), browserContextId: await this.#context?.id }),
      usual,
    )
  }

  handleScheme(scheme: string, answer: SchemeHandler): Release {
    if (this.#schemes.has(scheme)) throw new Error(`The scheme "${scheme}" is handled already`)
    this.#schemes.set(scheme, answer)
    this.#interceptAll()
    return () => {
      if (this.#schemes.get(scheme) === answer) this.removeSchemeHandler(scheme)
    }
  }

  removeSchemeHandler(scheme: string) {
    this.#schemes.delete(scheme)
    this.#interceptAll()
  }

  allowRequests(allow: Allow): Release {
    const call: Allow = (request) => allow(request)
    this.#filters.add(call)
    this.#interceptAll()
    return () => {
      if (this.#filters.delete(call)) this.#interceptAll()
    }
  }

  async cookies(url: string): Promise<Cookie[]> {
    return await this.#cookies.read(url)
  }

  async setCookie(cookie: Cookie): Promise<void> {
    await this.#cookies.store(cookie)
  }

  async removeCookie(url: string, name: string): Promise<void> {
    await this.#cookies.remove(url, name)
  }

  async clearStorage(): Promise<void> {
    if (this.partition === undefined || this.#persists) throw new Error('Only a partition in memory can be cleared')
    if (this.inUse) throw new Error(`Pages of the partition "${this.partition}" are still open`)
    await this.forget()
  }

  decidePermissions(decide: Decide): Release {
    return this.permissions.decideBy(decide)
  }

  onCompleted(urls: readonly string[], listener: (outcome: RequestOutcome) => void): Release {
    return this.#observe({ urls, failed: false, listener })
  }

  onFailed(urls: readonly string[], listener: (outcome: RequestOutcome) => void): Release {
    return this.#observe({ urls, failed: true, listener })
  }

  // ---- for the session's pages

  get inUse(): boolean {
    return this.#holds > 0 || [...pages].some((page) => page.session === this)
  }

  /** For what goes on without a page. */
  hold(): Release {
    let isHeld = true
    this.#holds += 1
    return () => {
      if (!isHeld) return
      isHeld = false
      this.#holds -= 1
      this.forgetUnused()
    }
  }

  forgetUnused() {
    if (this.inUse) return
    if (!this.#persists) return void this.forget()
    clearTimeout(this.#rest)
    const rest = () => (this.inUse ? undefined : restBrowser(this.partition!).catch(() => undefined))
    this.#rest = setTimeout(rest, REST_AFTER_MS).unref()
  }

  /** The browser that keeps this session's storage. */
  browser(): Promise<Browser> {
    return startedBrowser(this.#persists ? this.partition : undefined)
  }

  /** The browser's own storage context; what it keeps by default has none. */
  async context(): Promise<string | undefined> {
    if (this.partition === undefined || this.#persists) return undefined
    const browser = this.browser()
    // A browser that was started anew knows nothing of it.
    if (this.#context?.browser !== browser) {
      const created = browser.then((running) => running.send('Target.createBrowserContext'))
      this.#context = { browser, id: created.then(({ browserContextId }) => browserContextId) }
    }
    return await this.#context.id
  }

  /** Windows share the application's storage, unless they show pages of the open web. */
  async windowContext(): Promise<string | undefined> {
    return this.#schemes.has('https') ? await this.context() : undefined
  }

  /** Forgets what a partition in memory has stored. */
  async forget() {
    const context = this.#context
    this.#context = undefined
    if (context) {
      this.permissions.forget()
      this.#forgotten = Promise.all([context.browser, context.id])
        .then(async ([browser, browserContextId]) => {
          await browser.send('Target.disposeBrowserContext', { browserContextId })
          forgetDownloads(browser, browserContextId)
        })
        // A browser that has ended has forgotten it by itself.
        .catch(() => undefined)
    }
    await this.#forgotten
  }

  /** Whether addresses of the open web are answered here, so that the pages of a partition may show them. */
  answers(url: string): boolean {
    return this.handlerOf(url) !== undefined
  }

  handlerOf(url: string): SchemeHandler | undefined {
    return this.#schemes.get(privateScheme(url) ?? URL.parse(url)?.protocol.slice(0, -1) ?? '')
  }

  allows(request: PageRequest): boolean {
    return [...this.#filters].every((allow) => allow(request))
  }

  /** Has the browser ask before it fetches what concerns this session. */
  intercept(session: ProtocolSession) {
    const always = [
      { urlPattern: '*', resourceType: 'Document' },
      { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
      { urlPattern: SUBSTITUTE_PATTERN },
    ]
    // Of a request that it lets by, the browser would ask for a password in a window that nobody sees.
    const isOpenWeb = this.partition !== undefined
    const wanted = isOpenWeb || this.#filters.size ? ['*'] : this.#schemes.has('https') ? ['https://*'] : []
    const patterns = [...always, ...wanted.map((urlPattern) => ({ urlPattern }))]
    session.tell('Fetch.enable', { patterns, handleAuthRequests: true })
  }

  /** The browser tells of every piece of every connection, so it is asked only while someone wants to know. */
  hearRequests(session: ProtocolSession, loading: boolean) {
    if (!this.#watched.has(session)) return
    this.#watched.set(session, loading)
    if (loading || this.#observers.size) session.tell('Network.enable', UNREAD)
    else session.tell('Network.disable')
  }

  watch(page: DesktopPage, session: ProtocolSession) {
    this.#watched.set(session, true)
    // Asked later, it would not tell of the end of the first document, nor of what came with that.
    this.hearRequests(session, true)
    page.once('destroyed', () => void this.#watched.delete(session))
    const running = new Map<string, RequestOutcome>()
    session.on('Network.requestWillBeSent', ({ requestId, request, type, frameId }) => {
      if (![...this.#observers].some((observer) => concerns(observer, request.url))) return
      const frame = page.frames.find(frameId) ?? page.mainFrame
      running.set(requestId, {
        page,
        frame,
        type: (type ?? 'Other').toLowerCase(),
        method: request.method,
        url: request.url,
      })
    })
    session.on('Network.responseReceived', ({ requestId, response }) => {
      const outcome = running.get(requestId)
      if (outcome) outcome.status = response.status
    })
    const finish = (requestId: string, error?: string) => {
      const outcome = running.get(requestId)
      if (!outcome || !running.delete(requestId)) return
      if (error !== undefined) outcome.error = error
      for (const observer of [...this.#observers])
        if (observer.failed === (error !== undefined) && concerns(observer, outcome.url)) observer.listener(outcome)
    }
    session.on('Network.loadingFinished', ({ requestId }) => finish(requestId))
    session.on('Network.loadingFailed', ({ requestId, errorText }) => finish(requestId, errorText))
  }

  #interceptAll() {
    for (const session of this.#watched.keys()) this.intercept(session)
  }

  #observe(observer: Observer): Release {
    this.#observers.add(observer)
    const hear = () => {
      for (const [session, loading] of this.#watched) this.hearRequests(session, loading)
    }
    hear()
    return () => {
      if (this.#observers.delete(observer)) hear()
    }
  }

  async #storage(operation: string, parameters: Record<string, unknown> = {}): Promise<any> {
    const browser = await this.browser()
    return await browser.send(`Storage.${operation}`, { ...parameters, browserContextId: await this.context() })
  }
}

/** Nobody here reads what requests carry. */
const UNREAD = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 0 }

function concerns({ urls }: Observer, url: string): boolean {
  return urls.some((start) => url.startsWith(start))
}
