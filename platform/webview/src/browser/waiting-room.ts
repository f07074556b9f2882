import net from 'node:net'

/** Anybody on this machine can come here, and each connection takes one of the files that this process may open. */
const MOST_STRANGERS = 100
const SILENCE_MS = 2000

const awaited = new Set<string>()
/** Who has not said yet whether they are awaited, the longest one first. */
const strangers = new Set<net.Socket>()
let opened: Promise<string> | undefined
let address: string | undefined

/**
 * A loopback address that takes one request and never answers it. A window that waits there has no document yet, and
 * the browser has already begun what the page of an application on this machine needs. Only who knows the mark may
 * wait.
 */
export async function placeToWait(mark: string): Promise<string> {
  opened ??= open()
  awaited.add(mark)
  return `${await opened}/${mark}`
}

function open(): Promise<string> {
  return new Promise((resolve, reject) => {
    const server = net.createServer(receive)
    server.once('error', reject)
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address() as net.AddressInfo
      address = `http://127.0.0.1:${port}`
      resolve(address)
    })
    server.unref()
  })
}

function receive(socket: net.Socket): void {
  strangers.add(socket)
  // Those who only fill the room make way, so that a window always gets in.
  if (strangers.size > MOST_STRANGERS) strangers.values().next().value!.destroy()
  socket.on('error', () => undefined)
  socket.on('close', () => strangers.delete(socket))
  socket.setTimeout(SILENCE_MS, () => socket.destroy())
  let isWaiting = false
  // It is read on, or nobody would notice when the browser hangs up.
  socket.on('data', (said) => {
    if (isWaiting) return
    const [, mark = ''] = /^GET \/(\S+) /.exec(String(said)) ?? []
    isWaiting = awaited.delete(mark)
    if (!isWaiting) return socket.destroy()
    strangers.delete(socket)
    socket.setTimeout(0)
  })
  socket.unref()
}

/** Whether an address is only where a window waits for its first page. */
export function isWaitingRoom(url: string): boolean {
  return address !== undefined && url.startsWith(`${address}/`)
}
