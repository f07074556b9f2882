/*
 * Provides a made-up web server and a proxy, both on the loopback address, for testing whether
 * requests take the right way. The host name in the stream's URL cannot be resolved, so a request
 * for it succeeds only through the proxy. A client may ask the proxy with a full URL or open a
 * tunnel with CONNECT, and either adds one entry to `targets`. The caller counts those entries and
 * has to call `stop` at the end.
 */
import { once } from 'node:events'
import { createServer, type Server, type ServerResponse } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'

/**
 * The .invalid domain is reserved, so no name server resolves it.
 */
const HOST = 'proxy-smoke.invalid'
const AUTHORITY = `${HOST}:80`

/** Nobody but the proxy knows where this is. */
export const STREAM_URL = `http://${HOST}/stream`
export const EVENTS_END = '[DONE]'

const EVENTS = `data: {"delta":"proxy"}\n\ndata: ${EVENTS_END}\n\n`

/** A server on this machine, and a proxy that takes requests for the stream to it and notes each in `targets`. */
export async function startProxyServers() {
  const targets: string[] = []
  const sockets = new Set<Socket>()
  // Sockets are remembered so that stop can cut them. The empty error listener matters: without
  // one, a reset connection would bring down the process.
  const keep = (socket: Socket) => {
    sockets.add(socket)
    socket.on('error', () => undefined).once('close', () => sockets.delete(socket))
  }
  const origin = createServer((_request, response) => sendEvents(response))
  const proxy = createServer((request, response) => {
    // A client that uses a proxy for plain HTTP sends the full URL in the request line, not just
    // the path. Such a request is answered here, without the origin.
    if (request.url !== STREAM_URL) return void response.writeHead(400).end()
    targets.push(AUTHORITY)
    sendEvents(response)
  })
  proxy.on('connect', (request, client: Socket, head: Buffer) => {
    if (request.url !== AUTHORITY) return void client.destroy()
    targets.push(AUTHORITY)
    // The tunnel ends at the origin, whatever host the client named.
    const upstream = connect(portOf(origin), '127.0.0.1', () => {
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n')
      // Bytes that arrived together with the CONNECT request are no longer in the stream, so they
      // go ahead of what is piped.
      upstream.write(head)
      upstream.pipe(client).pipe(upstream)
    })
    keep(upstream)
    // Either side that closes takes the other with it, so no half of a tunnel stays open.
    upstream.once('close', () => client.destroy())
    client.once('close', () => upstream.destroy())
  })
  const stop = async () => {
    // Open connections, such as idle ones kept alive, would hold back the close event, so they are
    // cut first.
    for (const socket of sockets) socket.destroy()
    // After a failed start the proxy may not be listening yet.
    const servers = [origin, proxy].filter((server) => server.listening)
    await Promise.all(servers.map((server) => once(server.close(), 'close')))
  }
  try {
    const originPort = await listen(origin, 'origin')
    const proxyPort = await listen(proxy, 'proxy')
    return {
      originUrl: `http://127.0.0.1:${originPort}/stream`,
      proxyUrl: `http://127.0.0.1:${proxyPort}/`,
      targets: targets as readonly string[],
      stop,
    }
  } catch (error) {
    await stop()
    throw error
  }

  async function listen(server: Server, name: string): Promise<number> {
    // Port 0 lets the system choose a free port, so parallel runs do not collide.
    server.on('connection', keep).listen(0, '127.0.0.1')
    await once(server, 'listening')
    const port = portOf(server)
    if (!port) throw new Error(`system proxy smoke: ${name} did not bind`)
    return port
  }
}

function sendEvents(response: ServerResponse): void {
  response.writeHead(200, { 'content-type': 'text/event-stream' }).end(EVENTS)
}

function portOf(server: Server): number {
  return (server.address() as AddressInfo | null)?.port ?? 0
}
