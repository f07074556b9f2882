/*
 * Keeps the named remotes and the connected pages, and tells each page when a remote comes or
 * goes. The pages read the same map that registration changes, so the map is changed first and the
 * pages are told afterwards. A page leaves the set when its socket closes, also after the hub has
 * ended it.
 */
import type { RemoteMethod, RemoteStream, Remotes } from '@kestrove-ai/kvr-api-remotes'
import type { Logger } from '@kestrove-ai/ravlin'
import type { WebSocket } from 'ws'
import { PageLink } from './page-link.ts'

export interface Remote {
  methods: Record<string, RemoteMethod>
  streams: Record<string, RemoteStream>
}

/** The remotes of the host, and the pages that use them. */
export class RemoteHub implements Remotes {
  readonly #logger: Logger
  readonly #remotes = new Map<string, Remote>()
  readonly #pages = new Set<PageLink>()

  constructor(logger: Logger) {
    this.#logger = logger
  }

  register(name: string, methods: Remote['methods'], streams: Remote['streams'] = {}): () => void {
    if (this.#remotes.has(name)) throw new Error(`remote ${name} is already registered`)
    const remote: Remote = { methods, streams }
    this.#remotes.set(name, remote)
    for (const page of this.#pages) page.remoteCame(name)
    return () => {
      // A release called again after the name has a new owner must not remove that owner.
      if (this.#remotes.get(name) !== remote) return
      this.#remotes.delete(name)
      for (const page of this.#pages) page.remoteWent(name)
    }
  }

  connect(socket: WebSocket): void {
    const page = new PageLink(socket, this.#remotes, this.#logger)
    this.#pages.add(page)
    socket.once('close', () => {
      this.#pages.delete(page)
      page.end()
    })
  }

  disconnectAll(): void {
    for (const page of this.#pages) page.end()
  }
}
