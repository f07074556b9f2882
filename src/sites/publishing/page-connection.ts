import type { ServerResponse } from 'node:http'

/** Aborts when the page has gone without waiting for the answer. */
export function untilGone(response: ServerResponse): AbortSignal {
  const gone = new AbortController()
  const look = () => {
    if (!response.writableEnded) gone.abort()
  }
  if (response.destroyed) look()
  else response.once('close', look)
  return gone.signal
}
