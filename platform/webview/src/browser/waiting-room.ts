import net from 'node:net'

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
      // Otherwise nobody would notice when the browser hangs up.
      socket.resume().unref()
    })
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
