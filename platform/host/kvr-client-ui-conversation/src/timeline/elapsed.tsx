import { useEffect, useState } from 'react'
import { useTexts } from '../use-texts.ts'

interface ElapsedProps {
  /** In epoch milliseconds; without it the time counts from now on, as what the user thinks about is no work. */
  since?: number
  /** So many seconds are not worth telling. */
  from?: number
}

/** How long something has been going on. */
export function Elapsed({ since, from = 2 }: ElapsedProps) {
  const t = useTexts()
  const [began] = useState(() => since ?? Date.now())
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  const seconds = Math.floor((now - (since ?? began)) / 1000)
  if (seconds < from) return null
  return (
    <time aria-hidden>
      {seconds < 60
        ? t('time.seconds', { seconds })
        : t('time.minutes', { minutes: Math.floor(seconds / 60), seconds: seconds % 60 })}
    </time>
  )
}
