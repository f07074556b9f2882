import { useEffect, useState } from 'react'
import { oneByOne } from './one-by-one.ts'
import { askRepository } from './sites-api.ts'

const LOOK_MS = 60_000

/** Whether a site that was saved has something new since. */
export function useChanges(root: string, isSaved: boolean): boolean {
  const [isChanged, setChanged] = useState(false)
  useEffect(() => {
    setChanged(false)
    if (!isSaved) return
    let isOver = false
    let isAwaited = false
    let isLooking = false
    const look = async () => {
      isAwaited = false
      if (isOver || document.hidden) return
      const { repo } = await askRepository<{ repo?: { changed: number; ahead: number } }>({ action: 'status', root })
      if (!isOver) setChanged(repo !== undefined && repo.changed + repo.ahead > 0)
    }
    const lookQuietly = async () => {
      isAwaited = true
      // Whoever changes windows all the time, or has a site on a drive that is gone, would have them gather.
      if (isLooking) return
      isLooking = true
      while (isAwaited) await oneByOne(look).catch(() => undefined)
      isLooking = false
    }
    void lookQuietly()
    const timer = setInterval(lookQuietly, LOOK_MS)
    // Whoever comes back from another program may have changed it there.
    window.addEventListener('focus', lookQuietly)
    return () => {
      isOver = true
      clearInterval(timer)
      window.removeEventListener('focus', lookQuietly)
    }
  }, [root, isSaved])
  return isChanged
}
