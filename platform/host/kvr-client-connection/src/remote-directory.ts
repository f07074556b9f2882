import type { HostInformation } from '@kestrove-ai/kvr-api-remotes'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type { Remote } from './client.tsx'
import type { HostLink } from './host-link.ts'

/** Keeps the service `remote`, and one service for each remote, as the host has them. */
export class RemoteDirectory {
  readonly #ctx: PageContext
  readonly #offered = new Map<string, () => Promise<void>>()
  #remote: Remote | undefined

  constructor(ctx: PageContext) {
    this.#ctx = ctx
  }

  update(link: HostLink, host: HostInformation, names: readonly string[]): void {
    const remote = this.#remote ?? ({ $watch: link.watch.bind(link) } as Partial<Remote> as Remote)
    Object.assign(remote, { $host: host })
    for (const [name, release] of this.#offered) {
      if (names.includes(name)) continue
      this.#offered.delete(name)
      delete remote[name]
      void release()
    }
    const added = names.filter((name) => !this.#offered.has(name))
    for (const name of added) remote[name] = remoteNamed(name, link)
    if (!this.#remote) this.#ctx.provide('remote', remote)
    this.#remote = remote
    for (const name of added) this.#offered.set(name, this.#ctx.provide(`remote.${name}`, remote[name]))
  }
}

function remoteNamed(name: string, link: HostLink): object {
  return new Proxy(
    {},
    {
      // Whoever awaits a remote asks for `then`, and must not get a call for it.
      get: (_target, method) =>
        typeof method === 'string' && method !== 'then'
          ? (...args: unknown[]) => link.call(name, method, args)
          : undefined,
    },
  )
}
