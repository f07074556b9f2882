import net from 'node:net'

/** Anybody on this machine can come here, and each connection takes one of the files that this process may open. */
const MOST_CONNECTIONS = 200
const SILENCE_MS = 2000

let opened: Promise<string> | undefined
let address: string | undefined

/**
 * A loopback address that takes every request and never answers one. A window that waits there has no document
 * yet, and the browser has already begun what the page of an application on this machine needs.
 */
export function waitingRoom(): Promise<string> {
  opened ??= new Promise((resolve, reject) => {
    const server = net.createServer((socket) => {
      socket.on('error', () => undefined)
      socket.setTimeout(SILENCE_MS, () => socket.destroy())
      // Somebody waits. It is read on, or nobody would notice when the browser hangs up.
      socket.on('data', () => socket.setTimeout(0)).unref()
    })
    server.maxConnections = MOST_CONNECTIONS
    server.once('error', reject)
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address() as net.AddressInfo
      address = `http://127.0.0.1:${port}`
      resolve(address)
    })
    server.unref()
  })
  return opened
}

/** Whether an address is only where a window waits for its first page. */
export function isWaitingRoom(url: string): boolean {
  return address !== undefined && url.startsWith(`${address}/`)
}
