import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

export interface FetchRoute {
  path: string
  methods: readonly string[]
  /** Whether the whole body is there before `fetch` runs, or comes as it is read. */
  requestBody: 'buffered' | 'streamed'
  /** A longer body is refused as soon as that shows; only one that is buffered has such a limit. */
  maxBytes?: number
  fetch(request: Request): Response | Promise<Response>
}

const DEFAULT_MAX_BYTES = 1024 * 1024

/** Routes that speak in the web's own requests and responses. */
export class FetchRoutes {
  readonly #routes = new Map<string, FetchRoute>()

  register(route: FetchRoute): () => void {
    if (this.#routes.has(route.path)) throw new Error(`a route for ${route.path} is already registered`)
    this.#routes.set(route.path, route)
    return () => {
      if (this.#routes.get(route.path) === route) this.#routes.delete(route.path)
    }
  }

  async answer(path: string, incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const route = this.#routes.get(path)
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
      const body =
        route.requestBody === 'streamed'
          ? (Readable.toWeb(incoming) as ReadableStream)
          : await bodyOf(incoming, route.maxBytes ?? DEFAULT_MAX_BYTES)
      if (!body) {
        outgoing.writeHead(413, { connection: 'close' }).end()
        return
      }
      const answer = await route.fetch(requestOf(incoming, body, gone.signal))
      // Whoever sends reads the answer only when the rest of the body has gone, wanted or not.
      incoming.removeAllListeners('data').resume()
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

/** Nothing for a body that is longer than `maxBytes`. */
async function bodyOf(incoming: IncomingMessage, maxBytes: number): Promise<BodyInit | undefined> {
  if (Number(incoming.headers['content-length'] ?? 0) > maxBytes) return undefined
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of incoming) {
    size += chunk.length
    if (size > maxBytes) return undefined
    chunks.push(chunk)
  }
  return new Uint8Array(Buffer.concat(chunks))
}

function requestOf(incoming: IncomingMessage, content: BodyInit, signal: AbortSignal): Request {
  const { method = 'GET' } = incoming
  const headers = new Headers()
  for (const [name, value] of Object.entries(incoming.headersDistinct)) {
    for (const item of value ?? []) headers.append(name, item)
  }
  const body = method === 'GET' || method === 'HEAD' ? undefined : content
  const options: RequestInit & { duplex: 'half' } = { method, headers, body, signal, duplex: 'half' }
  return new Request(new URL(incoming.url ?? '/', `http://${incoming.headers.host}`), options)
}
