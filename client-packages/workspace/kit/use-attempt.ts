import { useEffect, useRef, useState } from 'react'
import { messageOf } from '../model/host-errors.ts'

/** The one piece of work that a dialog is there for. It stays busy once that is done: the dialog goes. */
export function useAttempt(done: () => void) {
  const [state, setState] = useState<{ busy: boolean; error?: string }>({ busy: false })
  // A dialog that has made room for another one must not close that one.
  const gone = useRef(false)
  useEffect(() => {
    gone.current = false
    return () => {
      gone.current = true
    }
  }, [])
  return {
    ...state,
    forget: () => setState({ busy: false }),
    async attempt(work: () => Promise<void>): Promise<void> {
      setState({ busy: true })
      try {
        await work()
        if (!gone.current) done()
      } catch (error) {
        if (!gone.current) setState({ busy: false, error: messageOf(error) })
      }
    },
  }
}
