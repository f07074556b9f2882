import { useState } from 'react'

/** Something that the user has asked for: whether it is under way, and why it was refused. */
export function useAttempt() {
  const [state, setState] = useState<{ busy?: boolean; refusal?: string }>({})
  const attempt = async (work: () => Promise<unknown>) => {
    setState({ busy: true })
    try {
      await work()
      setState({})
    } catch (error) {
      setState({ refusal: (error as Error).message })
    }
  }
  return { ...state, attempt }
}
