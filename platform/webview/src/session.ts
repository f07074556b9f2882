import type { Browser } from './browser/browser.ts'
import type { ProtocolSession } from './browser/protocol.ts'
import type { Cookie, PermissionRequest, Release, RequestOutcome, Session } from './contract.ts'
import type { DesktopPage } from './page/page.ts'
import { fromBrowser, privateScheme, toBrowser } from './page/private-address.ts'
import { startedBrowser } from './runtime.ts'

type SchemeHandler = (request: Request) => Response | Promise<Response>
type Decide = (request: PermissionRequest) => boolean | Promise<boolean>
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

/** What the browser asks about, by its own name, and what it stands for here. */
const PERMISSIONS: [name: string, permission: string, mediaTypes: PermissionRequest['mediaTypes']][] = [
  ['microphone', 'media', ['audio']],
  ['camera', 'media', ['video']],
  ...[
    'clipboard-read',
    'display-capture',
    'geolocation',
    'idle-detection',
    'local-fonts',
    'midi',
    'notifications',
    'persistent-storage',
    'window-management',
  ].map((name): [string, string, []] => [name, name, []]),
]

export class StorageSession implements Session {
  readonly partition: string | undefined
  readonly #schemes = new Map<string, SchemeHandler>()
  readonly #observers = new Set<Observer>()
  readonly #watched = new Set<ProtocolSession>()
  readonly #origins = new Set<string>()
  #context: Promise<string> | undefined
  #decide: Decide | undefined

  constructor(partition: string | undefined) {
    this.partition = partition
  }

  handleScheme(scheme: string, answer: SchemeHandler): Release {
    if (this.#schemes.has(scheme)) throw new Error(`The scheme "${scheme}" is handled already`)
    this.#schemes.set(scheme, answer)
    return () => {
      if (this.#schemes.get(scheme) === answer) this.#schemes.delete(scheme)
    }
  }

  removeSchemeHandler(scheme: string) {
    this.#schemes.delete(scheme)
  }

  async setCookie({ expirationDate, sameSite, ...cookie }: Cookie): Promise<void> {
    const fields = { ...cookie, sameSite: sameSite && SAME_SITE[sameSite], expires: expirationDate }
    await this.#storage('setCookies', { cookies: [fields] })
    // The browser drops a cookie that it doesn't like without a word.
    const stored = (await this.#cookies(cookie.url, cookie.name)).some(({ value }) => value === cookie.value)
    if (!stored) throw new Error(`The browser did not store the cookie "${cookie.name}"`)
  }

  async removeCookie(url: string, name: string): Promise<void> {
    const cookies = (await this.#cookies(url, name)).map(({ domain, path }) => ({
      name,
      value: '',
      domain,
      path,
      expires: 1,
    }))
    if (cookies.length) await this.#storage('setCookies', { cookies })
  }

  decidePermissions(decide: Decide): Release {
    this.#decide = decide
    this.#settleAll()
    return () => {
      if (this.#decide !== decide) return
      this.#decide = undefined
      this.#settleAll()
    }
  }

  onCompleted(urls: readonly string[], listener: (outcome: RequestOutcome) => void): Release {
    return this.#observe({ urls, failed: false, listener })
  }

  onFailed(urls: readonly string[], listener: (outcome: RequestOutcome) => void): Release {
    return this.#observe({ urls, failed: true, listener })
  }

  // ---- for the session's pages

  /** The browser that keeps this session's storage. */
  browser(): Promise<Browser> {
    return startedBrowser(this.partition?.startsWith('persist:') ? this.partition : undefined)
  }

  /** The browser's own storage context; what it keeps by default has none. */
  async context(): Promise<string | undefined> {
    if (this.partition === undefined || this.partition.startsWith('persist:')) return undefined
    this.#context ??= this.browser()
      .then((browser) => browser.send('Target.createBrowserContext'))
      .then(({ browserContextId }) => browserContextId)
    return await this.#context
  }

  /** Settles what the pages of an address may use, before they can ask. */
  async admit(url: string) {
    const origin = URL.parse(toBrowser(url))?.origin
    if (!origin || origin === 'null' || this.#origins.has(origin)) return
    this.#origins.add(origin)
    await this.#settle(origin)
  }

  #settleAll() {
    for (const origin of this.#origins) this.#settle(origin).catch(() => undefined)
  }

  async #settle(origin: string) {
    const browser = await this.browser()
    const browserContextId = await this.#context
    for (const [name, permission, mediaTypes] of PERMISSIONS) {
      const request = { permission, mediaTypes, origin: fromBrowser(origin) }
      const granted = await Promise.resolve(this.#decide?.(request) ?? false).catch(() => false)
      const setting = granted ? 'granted' : 'denied'
      browser.tell('Browser.setPermission', { permission: { name }, setting, origin, browserContextId })
    }
  }

  /** The browser tells of every piece of every connection, so it is asked only while someone wants to know. */
  hearRequests(session: ProtocolSession, loading: boolean) {
    if (loading || this.#observers.size) session.tell('Network.enable', UNREAD)
    else session.tell('Network.disable')
  }

  watch(page: DesktopPage, session: ProtocolSession) {
    this.#watched.add(session)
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

  /** Answers a request of one of the private schemes. */
  async serve(
    { url, method, headers }: { url: string; method: string; headers: Record<string, string> },
    requestId: string,
    session: ProtocolSession,
  ) {
    const answer = this.#schemes.get(privateScheme(url) ?? '')
    if (!answer) return session.tell('Fetch.failRequest', { requestId, errorReason: 'AddressUnreachable' })
    try {
      const response = await answer(new Request(fromBrowser(url), { method, headers }))
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: response.status,
        responseHeaders: [...response.headers].map(([name, value]) => ({ name, value })),
        body: Buffer.from(await response.arrayBuffer()).toString('base64'),
      })
    } catch {
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' })
    }
  }

  #observe(observer: Observer): Release {
    this.#observers.add(observer)
    for (const session of this.#watched) this.hearRequests(session, true)
    return () => void this.#observers.delete(observer)
  }

  async #cookies(url: string, name: string): Promise<{ value: string; domain: string; path: string }[]> {
    const { hostname } = new URL(url)
    const { cookies } = await this.#storage('getCookies')
    return cookies.filter(
      (cookie: { name: string; domain: string }) =>
        cookie.name === name && `.${hostname}`.endsWith(`.${cookie.domain.replace(/^\./, '')}`),
    )
  }

  async #storage(operation: string, parameters: Record<string, unknown> = {}): Promise<any> {
    const browser = await this.browser()
    return await browser.send(`Storage.${operation}`, { ...parameters, browserContextId: await this.context() })
  }
}

/** Nobody here reads what requests carry. */
const UNREAD = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 0 }

const SAME_SITE = { none: 'None', lax: 'Lax', strict: 'Strict' }

function concerns({ urls }: Observer, url: string): boolean {
  return urls.some((start) => url.startsWith(start))
}
