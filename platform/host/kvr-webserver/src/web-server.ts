import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig, Service } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { FileShelf } from './file-shelf.ts'
import type { IndexRow } from './index-page.ts'
import { renderIndexPage } from './index-page.ts'
import { boundStrangers } from './strangers.ts'

// An import would also load the `fetch` that Node brings, which takes as long as a third of the host.
const { createServer } = process.getBuiltinModule('node:http')

declare module '@kestrove-ai/ravlin' {
  interface Services {
    webServer: WebServer
  }
  interface Events {
    /** Raised for each index page; listeners add their rows to the list. */
    'webserver/index-inject': (rows: IndexRow[]) => void
  }
}

export type RouteHandler = (request: IncomingMessage, response: ServerResponse) => unknown
export type UpgradeHandler = (request: IncomingMessage, socket: Duplex, head: Buffer) => unknown

/** A prefix route serves every path that begins with its own; the longest one wins, an exact one wins over all. */
export interface Route {
  kind: 'exact' | 'prefix'
  path: string
  handler: RouteHandler
}

export type WebServerConfig = ConfigOf<typeof WebServer.Config>

/** The loopback web server of the host. A path that no route serves is not found, except for the index page. */
export class WebServer extends Service {
  static readonly Config = defineConfig({
    host: z.string().default('127.0.0.1'),
    port: z.number().int().min(0).max(65535).default(0),
  })

  protected readonly config: WebServerConfig
  #server: Server | undefined
  readonly #routes = new Map<string, Route>()
  readonly #upgrades = new Map<string, UpgradeHandler>()
  readonly #upgraded = new Set<Duplex>()
  readonly #files = new FileShelf()

  constructor(ctx: Context, config: WebServerConfig) {
    super(ctx, 'webServer')
    this.config = config
  }

  get host(): string {
    return this.config.host
  }

  /** The bound port; 0 while the server does not listen. */
  get port(): number {
    return (this.#server?.address() as AddressInfo | null | undefined)?.port ?? 0
  }

  /** The origin of every page that this server shows. */
  get origin(): string {
    // The address parser leaves out port 80, as browsers do in their `Origin` header.
    return new URL(`http://${this.host}:${this.port}`).origin
  }

  register(route: Route): () => void {
    const key = `${route.kind} ${route.path}`
    if (this.#routes.has(key)) throw new Error(`a route for ${route.path} is already registered`)
    this.#routes.set(key, route)
    return () => {
      if (this.#routes.get(key) === route) this.#routes.delete(key)
    }
  }

  /** Whether there is a route for exactly this path. */
  serves(path: string): boolean {
    return this.#routes.has(`exact ${path}`)
  }

  /** Every path that has a route of its own. */
  get paths(): string[] {
    return [...this.#routes.values()].filter(({ kind }) => kind === 'exact').map(({ path }) => path)
  }

  /** Takes over the requests at `path` that ask for another protocol. */
  registerUpgrade(path: string, handler: UpgradeHandler): () => void {
    if (this.#upgrades.has(path)) throw new Error(`an upgrade for ${path} is already registered`)
    this.#upgrades.set(path, handler)
    return () => {
      if (this.#upgrades.get(path) === handler) this.#upgrades.delete(path)
    }
  }

  /** The address of a file. It changes with the content, so browsers keep what they have fetched. */
  addressOf(file: string): string {
    return this.#files.addressOf(file)
  }

  /** Answers the index page, made anew for each request. */
  serveIndex(response: ServerResponse): void {
    const rows: IndexRow[] = []
    this.ctx.emit('webserver/index-inject', rows)
    const page = renderIndexPage(rows, this.#files)
    const headers = {
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-store',
      // Else browsers run pages of all ports in one process, and a site that hangs inside this one would stop it too.
      'origin-agent-cluster': '?1',
    }
    response.writeHead(200, headers).end(page)
  }

  override async [Service.start](): Promise<void> {
    const server = createServer((request, response) => void this.#answer(request, response))
    server.on('upgrade', (request, socket, head) => void this.#upgrade(request, socket, head))
    boundStrangers(server)
    this.#server = server
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      server.listen(this.config.port, this.config.host, () => {
        server.off('error', reject)
        resolve()
      })
    })
  }

  override async [Service.stop](): Promise<void> {
    const server = this.#server
    this.#server = undefined
    if (!server?.listening) return
    const closed = new Promise<void>((resolve) => server.close(() => resolve()))
    for (const socket of this.#upgraded) socket.destroy()
    server.closeAllConnections()
    await closed
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (!isLoopbackName(request.headers.host)) {
        response.writeHead(403).end('forbidden host')
        return
      }
      await this.#handlerOf(pathOf(request))(request, response)
    } catch (error) {
      this.ctx.logger.error(`${request.method} ${pathOf(request)}:`, error)
      if (response.headersSent) response.destroy()
      else response.writeHead(500, { 'content-type': 'text/plain; charset=utf-8' }).end('internal error')
    }
  }

  #handlerOf(path: string): RouteHandler {
    const exact = this.#routes.get(`exact ${path}`)
    if (exact) return exact.handler
    if (this.#files.holds(path)) return (request, response) => this.#files.serve(path, request, response)
    const [longest] = [...this.#routes.values()]
      .filter((route) => route.kind === 'prefix' && path.startsWith(route.path))
      .sort((left, right) => right.path.length - left.path.length)
    if (longest) return longest.handler
    if (path === '/') return (_request, response) => this.serveIndex(response)
    return (_request, response) => response.writeHead(404).end()
  }

  async #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    // Without a listener, a peer that goes away would end the process.
    socket.on('error', () => socket.destroy())
    socket.once('close', () => this.#upgraded.delete(socket))
    this.#upgraded.add(socket)
    const handler = isLoopbackName(request.headers.host) ? this.#upgrades.get(pathOf(request)) : undefined
    try {
      if (handler) await handler(request, socket, head)
      else refuseUpgrade(socket, '404 Not Found')
    } catch (error) {
      this.ctx.logger.error(`upgrade ${pathOf(request)}:`, error)
      socket.destroy()
    }
  }
}

/** Whoever asked may keep a connection half open that is only ended. */
export function refuseUpgrade(socket: Duplex, status: string): void {
  socket.end(`HTTP/1.1 ${status}\r\nconnection: close\r\n\r\n`, () => socket.destroy())
}

function pathOf(request: IncomingMessage): string {
  return (request.url ?? '/').split('?', 1)[0]!
}

/** Another name means that a foreign page reached us by pointing its own name at this machine. */
function isLoopbackName(host: string | undefined): boolean {
  return /^(localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?$/i.test(host ?? '')
}
