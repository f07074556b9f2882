import { useEffect, useState } from 'react'

const LOOK_MS = 10_000

/** Whether the site's server has ended: its last page still stands there, and no click on "reload" brings it back. */
export function useEnd(url: string, occasion: string): boolean {
  const [hasEnded, setEnded] = useState(false)
  useEffect(() => {
    const stop = new AbortController()
    const { signal } = stop
    // Every dev server has this script at hand, and no page needs to be made for it.
    const look = () =>
      fetch(new URL('/@vite/client', url), { method: 'HEAD', mode: 'no-cors', signal }).then(
        () => setEnded(false),
        () => signal.aborted || setEnded(true),
      )
    void look()
    const timer = setInterval(() => document.hidden || look(), LOOK_MS)
    return () => {
      clearInterval(timer)
      stop.abort()
    }
  }, [url, occasion])
  return hasEnded
}
