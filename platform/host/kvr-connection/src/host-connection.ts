import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Remotes } from '@kestrove-ai/kvr-api-remotes'
import { refuseUpgrade } from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import { Service } from '@kestrove-ai/ravlin'
import { onSetAside } from 'durable-files'
import { WebSocketServer } from 'ws'
import { Admission } from './admission.ts'
import { FetchRoutes } from './fetch-routes.ts'
import { RemoteHub } from './remote-hub.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    connection: HostConnection
    remotes: Remotes
  }
  interface Events {
    /** An admitted request for one of the host's own paths; a listener answers it or calls `next`. */
    'connection/request': (request: IncomingMessage, response: ServerResponse, next: () => unknown) => unknown
  }
}

const SOCKET_PATH = '/_kvr/connection'

/** Connects while the page still reads its scripts, and keeps what it hears until they take it over. */
const CONNECT = `{
  const socket = new WebSocket(new URL('${SOCKET_PATH}', location.href))
  const heard = []
  socket.onmessage = (event) => heard.push(event)
  window.__KVR_CONNECTION__ = { socket, heard }
}`

/**
 * The door for pages: whoever comes in shows the launch token of this process and comes from our own
 * origin. Behind it are the index page, the routes of `fetch` and the one WebSocket of `remotes`.
 */
export class HostConnection extends Service {
  static readonly inject = ['webServer']

  readonly fetch = new FetchRoutes()
  readonly #admission: Admission

  constructor(ctx: Context) {
    super(ctx, 'connection')
    this.#admission = new Admission(ctx.webServer.origin)
  }

  override [Service.start](): void {
    const { webServer } = this.ctx
    const hub = new RemoteHub(this.ctx.logger)
    const sockets = new WebSocketServer({ noServer: true })
    this.ctx.effect(() => () => hub.disconnectAll(), 'connection: pages')
    this.ctx.on('webserver/index-inject', (rows) => {
      rows.push({ kind: 'script', placement: 'head', text: CONNECT })
    })
    this.ctx.provide('remotes', hub)
    // The first page hears of what was damaged before it came.
    hub.register('damagedFiles', {}, { list: onSetAside })
    this.ctx.effect(
      () => webServer.register({ kind: 'prefix', path: '/', handler: this.#answer }),
      'connection: requests',
    )
    this.ctx.effect(
      () =>
        webServer.registerUpgrade(SOCKET_PATH, (request, socket, head) => {
          if (this.#admission.admitsSocket(request)) {
            sockets.handleUpgrade(request, socket, head, (page) => hub.connect(page))
          } else {
            refuseUpgrade(socket, '403 Forbidden')
          }
        }),
      'connection: upgrades',
    )
  }

  /** The address with which a page gets in first; the browser keeps the token in a cookie from then on. */
  authenticatedUrl(url: string): string {
    return this.#admission.withToken(url)
  }

  /** Whether a request for a path outside this door comes from somebody who once came in through it. */
  hasLaunchCookie(request: IncomingMessage): boolean {
    return this.#admission.hasCookie(request)
  }

  readonly #answer = async (request: IncomingMessage, response: ServerResponse) => {
    if (!this.#admission.admits(request, response)) {
      response
        .writeHead(403, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' })
        .end('This address has expired. Please open the page from the application again.')
      return
    }
    await this.ctx.waterfall('connection/request', request, response, () => this.#answerOwn(request, response))
  }

  #answerOwn(request: IncomingMessage, response: ServerResponse): unknown {
    const path = (request.url ?? '/').split('?', 1)[0]!
    if (path === '/') return this.ctx.webServer.serveIndex(response)
    return this.fetch.answer(path, request, response)
  }
}
