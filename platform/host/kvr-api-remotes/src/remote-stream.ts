import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'

/** Hears a stream of a remote from the moment that the host has it, so nothing on the page waits for the connection. */
export function hearRemote<T>(
  ctx: PageContext,
  name: string,
  stream: string,
  args: unknown[],
  listener: (data: T) => void,
): () => void {
  const stop = ctx.inject([`remote.${name}`], (scope) => {
    scope.effect(() => scope.remote.$watch(name, stream, args, listener), `remote ${name}.${stream}`)
  })
  return () => void stop()
}
