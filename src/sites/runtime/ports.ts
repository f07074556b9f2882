import { once } from 'node:events'
import net, { type AddressInfo } from 'node:net'

const HOST = '127.0.0.1'
const MAX_PORT = 65_535
const PORT_SEARCH_SPAN = 20
const LISTENING_TIMEOUT_MS = 1_000

/** Browsers show no page from these ports. */
const CLOSED_TO_PAGES = new Set([
  1719, 1720, 1723, 2049, 3659, 4045, 4190, 5060, 5061, 6000, 6566, 6665, 6666, 6667, 6668, 6669, 6679, 6697, 10080,
])

export type AllocatePort = (preferredPort: number, taken: ReadonlySet<number>) => Promise<number>

/** Hands out each port only once until it is released, to starts at the same time too. */
export class LocalSitePorts {
  readonly #reserved = new Set<number>()
  readonly #allocate: AllocatePort
  #lastAllocation: Promise<unknown> = Promise.resolve()

  constructor(allocate: AllocatePort = allocateLocalSitePort) {
    this.#allocate = allocate
  }

  reserve(preferredPort: number, rejected: ReadonlySet<number>): Promise<number> {
    const allocation = this.#lastAllocation.then(async () => {
      const taken = this.#reserved.union(rejected)
      const port = await this.#allocate(preferredPort, taken)
      if (!Number.isInteger(port) || port < 1 || port > MAX_PORT || taken.has(port)) {
        throw new Error('local site port allocator returned an unavailable port')
      }
      this.#reserved.add(port)
      return port
    })
    this.#lastAllocation = allocation.catch(() => undefined)
    return allocation
  }

  release(port: number): void {
    this.#reserved.delete(port)
  }
}

/** The first free port from the preferred one on, or any that the system has. */
export async function allocateLocalSitePort(preferredPort: number, taken: ReadonlySet<number>): Promise<number> {
  const last = Math.min(preferredPort + PORT_SEARCH_SPAN, MAX_PORT)
  for (let port = preferredPort; port <= last; port++) {
    if (!taken.has(port) && !CLOSED_TO_PAGES.has(port) && (await portAvailable(port))) return port
  }
  return await listenOnce(0)
}

function portAvailable(port: number): Promise<boolean> {
  return listenOnce(port).then(
    () => true,
    () => false,
  )
}

/** Takes the port and gives it back. */
async function listenOnce(port: number): Promise<number> {
  const server = net.createServer().unref()
  server.listen({ host: HOST, port, exclusive: true })
  await once(server, 'listening')
  const address = server.address() as AddressInfo | null
  server.close()
  await once(server, 'close')
  if (!address?.port) throw new Error('could not allocate a local site port')
  return address.port
}

/** Whether a server takes connections on the port. */
export async function portListening(port: number, signal: AbortSignal): Promise<boolean> {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(LISTENING_TIMEOUT_MS)])
  if (limit.aborted) return false
  const socket = net.connect({ host: HOST, port }).unref()
  try {
    await once(socket, 'connect', { signal: limit })
    return true
  } catch {
    return false
  } finally {
    socket.on('error', () => undefined).destroy()
  }
}
