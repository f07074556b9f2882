/*
 * Starts a local HTTP server before the tests of a file and stops it after them, answering each
 * path with its page or, if there is none, with the path itself.
 */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll } from 'vitest'

type Answer = string | ((response: ServerResponse, query: URLSearchParams) => void)

/** A site of this machine, by its paths. Its pages can also be reached as those of another site. */
export function startSite(pages: Record<string, Answer>) {
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://site')
    const page = pages[pathname]
    response.setHeader('content-type', 'text/html')
    if (typeof page === 'function') page(response, searchParams)
    else response.end(page?.replaceAll('OTHER', site.other) ?? `<title>${request.url}</title>${request.url}`)
  })
  // Filled once the server listens, so the addresses can be read only inside of tests.
  const site = { origin: '', other: '' }
  beforeAll(async () => {
    // Port 0 has the system choose a free one.
    await new Promise<void>((resolve) => server.listen(0, () => resolve()))
    const { port } = server.address() as AddressInfo
    Object.assign(site, { origin: `http://127.0.0.1:${port}`, other: `http://localhost:${port}` })
  })
  afterAll(() => void server.close().closeAllConnections())
  return site
}
