import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

export interface FetchRoute {
  path: string
  methods: readonly string[]
  /** The whole body is there before `fetch` runs. */
  requestBody: 'buffered'
  fetch(request: Request): Response | Promise<Response>
}

/** Routes that speak in the web's own requests and responses. */
export class FetchRoutes {
  private readonly routes = new Map<string, FetchRoute>()

  register(route: FetchRoute): () => void {
    if (this.routes.has(route.path)) throw new Error(`a route for ${route.path} is already registered`)
    this.routes.set(route.path, route)
    return () => {
      if (this.routes.get(route.path) === route) this.routes.delete(route.path)
    }
  }

  async answer(path: string, incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const route = this.routes.get(path)
    const method = incoming.method ?? 'GET'
    if (!route) {
      outgoing.writeHead(404).end()
      return
    }
    if (!route.methods.includes(method)) {
      outgoing.writeHead(405, { allow: route.methods.join(', ') }).end()
      return
    }
    const gone = new AbortController()
    outgoing.once('close', () => gone.abort())
    try {
      const answer = await route.fetch(await requestOf(incoming, method, gone.signal))
      outgoing.statusCode = answer.status
      outgoing.setHeaders(answer.headers)
      if (answer.body) await pipeline(Readable.fromWeb(answer.body as never), outgoing)
      else outgoing.end()
    } catch (error) {
      // Whoever asked has left; there is nobody to answer and nothing to mend.
      if (!gone.signal.aborted) throw error
    }
  }
}

async function requestOf(incoming: IncomingMessage, method: string, signal: AbortSignal): Promise<Request> {
  const headers = new Headers()
  for (const [name, value] of Object.entries(incoming.headersDistinct)) {
    for (const item of value ?? []) headers.append(name, item)
  }
  const body = method === 'GET' || method === 'HEAD' ? undefined : Buffer.concat(await incoming.toArray())
  return new Request(new URL(incoming.url ?? '/', `http://${incoming.headers.host}`), { method, headers, body, signal })
}
