import { useEffect, useRef, useState } from 'react'

/**
 * Something that the user has asked for: whether it is under way, and why it was refused. Where `done` then takes its
 * dialog away, it stays busy until that has gone.
 */
export function useAttempt(done?: () => void) {
  const [state, setState] = useState<{ busy: boolean; refusal?: string }>({ busy: false })
  // A dialog that has made room for another one must not close that one.
  const isThere = useRef(true)
  useEffect(() => {
    isThere.current = true
    return () => {
      isThere.current = false
    }
  }, [])
  const forget = () => setState({ busy: false })
  /** Answers whether it succeeded. */
  const attempt = async (work: () => unknown): Promise<boolean> => {
    setState({ busy: true })
    try {
      await work()
    } catch (error) {
      setState({ busy: false, refusal: error instanceof Error ? error.message : String(error) })
      return false
    }
    if (!done) forget()
    else if (isThere.current) done()
    return true
  }
  return { ...state, forget, attempt }
}
