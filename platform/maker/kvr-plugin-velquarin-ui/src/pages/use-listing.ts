import { startTransition, useCallback, useEffect, useState } from 'react'
import { HostRefusal } from './ask-host.ts'

export type Listing<Item> = { reload: () => void } & State<Item>

type State<Item> =
  | { state: 'loading' | 'signed-out' }
  | { state: 'failed'; reason?: string }
  | { state: 'ready'; items: readonly Item[] }

/** What `load` answers, from the first picture of the page on. Another function stands for another list. */
export function useListing<Item>(load: (signal: AbortSignal) => Promise<readonly Item[]>): Listing<Item> {
  const [state, setState] = useState<State<Item> & { of?: unknown }>({ state: 'loading' })
  const [turn, setTurn] = useState(0)
  // Each turn loads anew.
  useEffect(() => {
    const reading = new AbortController()
    load(reading.signal)
      .then((items): State<Item> => ({ state: 'ready', items }), toState)
      // Hundreds of rows are drawn bit by bit, or the page would stand still meanwhile.
      .then((next) => reading.signal.aborted || startTransition(() => setState({ ...next, of: load })))
    return () => reading.abort()
  }, [load, turn])
  const reload = useCallback(() => {
    // A list that is there stays until the new one has come.
    setState((last) => (last.state === 'ready' ? last : { state: 'loading' }))
    setTurn((last) => last + 1)
  }, [])
  return { ...(state.of === load ? state : { state: 'loading' }), reload }
}

function toState(cause: unknown): State<never> {
  if (!(cause instanceof HostRefusal)) return { state: 'failed' }
  return cause.isSignedOut ? { state: 'signed-out' } : { state: 'failed', reason: cause.message }
}
