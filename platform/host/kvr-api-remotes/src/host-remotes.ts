import type { PageContext } from '@kestrove-ai/kvr-client'
import type { Remote } from '@kestrove-ai/kvr-client-connection/client'
import { HOST_AWAY } from './index.ts'

/** A remote for services that outlast it: while the host does not have it, its calls fail like any others. */
export function hostRemote<K extends 'sessions' | 'workspaces' | 'settings'>(ctx: PageContext, name: K): Remote[K] {
  return new Proxy({} as Remote[K], {
    get:
      (_target, method: string) =>
      async (...args: unknown[]) =>
        ctx.get(`remote.${name}`)?.[method](...args) ?? HOST_AWAY,
  })
}

/** Hears a stream of a remote from the moment that the host has it, so nothing on the page waits for the connection. */
export function hearRemote<T>(
  ctx: PageContext,
  { name, stream, args = [] }: { name: string; stream: string; args?: unknown[] },
  listener: (data: T) => void,
): () => void {
  const stop = ctx.inject([`remote.${name}`], (scope) => {
    scope.effect(() => scope.remote.$watch(name, stream, args, listener), `remote ${name}.${stream}`)
  })
  return () => void stop()
}
