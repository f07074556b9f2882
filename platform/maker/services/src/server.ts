import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { listen } from './listen.ts'

/** One request, as a handler sees it. */
export interface Call {
  request: IncomingMessage
  response: ServerResponse
  url: URL
  /** What stands for the `:names` of the route. */
  params: Record<string, string>
  /** The whole body, up to the limit of the service. */
  bytes(): Promise<Buffer>
  /** The body as JSON; a refusal when it is none. */
  json(): Promise<unknown>
}

/** What a handler answers instead of data. */
export class Refusal extends Error {
  readonly status: number
  readonly code: number | string

  constructor(status: number, message: string, code: number | string = status) {
    super(message)
    this.status = status
    this.code = code
  }
}

/** Answers the `data` of the envelope in which every answer comes; nothing after it has written the answer itself. */
export type Handler = (call: Call) => unknown

export interface Fault {
  /** Answers this instead of the service. */
  refuse?: { status: number; body: string }
  /** Waits before it goes on. */
  delayMs?: number
  /** Ends the connection without an answer. */
  breakOff?: boolean
}

const MAX_BODY_BYTES = 64 * 1024 * 1024
const LOOPBACK = /^(127\.0\.0\.1|localhost)(:\d+)?$/i
/** Browsers lead such names to this machine, whatever a name server says. */
const PUBLISHED = /^([\w.-]+)\.localhost(?::\d+)?$/i
export const WRITTEN = Symbol('the answer was written by the handler')

/** A small web server on this machine: routes by method and path, and faults on demand. */
export class ServiceServer {
  readonly #routes: { method: string; pattern: RegExp; handler: Handler }[] = []
  readonly #faults = new Map<string, Fault>()
  /** Answers for `<name>.localhost`, where websites are. They have no part in the services. */
  publish: (name: string, call: Pick<Call, 'response' | 'url'>) => unknown = () => {
    throw new Refusal(404, '网站不存在。')
  }
  readonly #server = createServer((request, response) => void this.#answer(request, response))

  /** `route` is a method and a path, such as "GET /bots/:id"; the first that fits answers. */
  on(route: string, handler: Handler): void {
    const [method = '', path = ''] = route.split(' ')
    const pattern = path
      .replace(/[.+]/g, '\\$&')
      .replace(/:(\w+)/g, '(?<$1>[^/]+)')
      .replace(/\*$/, '.*')
    this.#routes.push({ method, pattern: new RegExp(`^${pattern}$`), handler })
  }

  /** Every request whose path begins so meets the fault until the answer is called. */
  fail(path: string, fault: Fault): () => void {
    this.#faults.set(path, fault)
    return () => void (this.#faults.get(path) === fault && this.#faults.delete(path))
  }

  /** Whether a fault has ended the request. The services' other servers ask it too. */
  async meetsFault(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    const fault = [...this.#faults].find(([path]) => request.url?.startsWith(path))?.[1]
    if (fault?.delayMs) await new Promise((resolve) => setTimeout(resolve, fault.delayMs))
    if (fault?.breakOff) request.socket.destroy()
    else if (fault?.refuse) response.writeHead(fault.refuse.status).end(fault.refuse.body)
    return Boolean(fault?.breakOff || fault?.refuse)
  }

  async listen(port?: number): Promise<string> {
    return `http://127.0.0.1:${await listen(this.#server, port)}`
  }

  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve))
    this.#server.closeAllConnections()
    await closed
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const url = new URL(request.url ?? '/', 'http://127.0.0.1')
      const [, site] = PUBLISHED.exec(request.headers.host ?? '') ?? []
      if (site) return void (await this.publish(site, { response, url }))
      // A website may lead a name of its own to this machine, and the demo account's password is no secret.
      if (!LOOPBACK.test(request.headers.host ?? '')) throw new Refusal(403, '请求的主机名无效。')
      if (await this.meetsFault(request, response)) return
      const data = await this.#dispatch(request, response, url)
      if (data !== WRITTEN) this.#send(response, 200, { success: true, code: 200, message: '', data: data ?? null })
    } catch (cause) {
      if (!(cause instanceof Refusal)) console.error('velquarin-services:', cause)
      const { status, code, message } = cause instanceof Refusal ? cause : new Refusal(500, '服务异常，请稍后重试。')
      this.#send(response, status, { success: false, code, message, data: null })
    }
  }

  #dispatch(request: IncomingMessage, response: ServerResponse, url: URL): unknown {
    for (const { method, pattern, handler } of this.#routes) {
      const found = (method === '*' || method === request.method) && pattern.exec(url.pathname)
      if (!found) continue
      const params = Object.fromEntries(Object.entries(found.groups ?? {}).map(([k, v]) => [k, decodeURIComponent(v)]))
      const bytes = () => readWhole(request)
      return handler({ request, response, url, params, bytes, json: async () => parse(await bytes()) })
    }
    throw new Refusal(404, '接口不存在。')
  }

  #send(response: ServerResponse, status: number, body: object): void {
    if (response.headersSent) return void response.destroy()
    response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(body))
  }
}

async function readWhole(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) throw new Refusal(413, '请求过大。')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

function parse(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString('utf8'))
  } catch {
    throw new Refusal(400, '请求格式不正确。')
  }
}
