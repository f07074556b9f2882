import { type RefObject, useEffect, useState } from 'react'
import { latestRun, type TaskRun } from './tasks-api.ts'

const REFRESH_MS = 3000
/** Rows that only fly past while the user scrolls are gone within it. */
const STAY_MS = 200

/**
 * The newest run of a task, for as long as its row is in sight: the host can't answer for hundreds of tasks every few
 * seconds. `look` asks at once.
 */
export function useLatestRun(id: string, row: RefObject<Element | null>) {
  const [latest, setLatest] = useState<TaskRun>()
  const [isInSight, setInSight] = useState(false)
  const [turn, setTurn] = useState(0)
  const look = () => setTurn((last) => last + 1)
  useEffect(() => {
    let staying: ReturnType<typeof setTimeout> | undefined
    const sight = new IntersectionObserver((changes) => {
      clearTimeout(staying)
      staying = setTimeout(setInSight, STAY_MS, changes.at(-1)!.isIntersecting)
    })
    sight.observe(row.current!)
    return () => {
      sight.disconnect()
      clearTimeout(staying)
    }
  }, [row])
  // Each turn asks anew.
  useEffect(() => {
    if (!isInSight) return
    const reading = new AbortController()
    // A history that can't be read keeps nobody from the task.
    latestRun(id, reading.signal).then(setLatest, () => undefined)
    const timer = setInterval(() => document.hidden || look(), REFRESH_MS)
    return () => {
      reading.abort()
      clearInterval(timer)
    }
  }, [id, isInSight, turn])
  return { latest, look }
}
