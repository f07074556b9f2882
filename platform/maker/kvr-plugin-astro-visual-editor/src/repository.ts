import type { Translate } from '@kestrove-ai/kvr-client'
import { useEffect, useState } from 'react'
import type { RunningSite } from './client.ts'
import { ASTRO_VISUAL_EDITOR_REPO_ROUTE } from './index.ts'

type Answer =
  | { status: 'local' }
  | { status: 'repo'; repo: { branch: string; tracking: boolean; changed: number; ahead: number; behind: number } }
  | { status: 'failed'; message: string }
  | 'ended'
  | 'unknown'

/** Each look costs the host twenty Git processes. */
const SOONEST_MS = 10_000
const LATEST_MS = 60_000

/**
 * The state of a site's repository in words, while the site runs. It is also read again with every new occasion, and
 * when the user turns to the site or back.
 */
export function useRepository({ root, url }: RunningSite, t: Translate, occasion: string): string {
  const [answer, setAnswer] = useState<Answer>()
  useEffect(() => {
    const stop = new AbortController()
    const { signal } = stop
    let timer: ReturnType<typeof setTimeout>
    let pause = SOONEST_MS
    let last = ''
    // It is saved from elsewhere, and changed by other programs: mostly several times, or not at all.
    const wait = () => {
      clearTimeout(timer)
      timer = setTimeout(() => (document.hidden ? wait() : look()), pause)
    }
    const look = async () => {
      const isRunning = await answers(url, signal)
      const next = isRunning ? await readStatus(root, signal).catch(() => 'unknown' as const) : 'ended'
      if (signal.aborted) return
      setAnswer(next)
      const words = describe(next, t)
      pause = words === last ? Math.min(2 * pause, LATEST_MS) : SOONEST_MS
      last = words
      wait()
    }
    const lookNow = () => {
      // Whoever works in the site and beside it turns all the time.
      if (pause === SOONEST_MS) return
      pause = SOONEST_MS
      last = ''
      void look()
    }
    void look()
    // The page of the site takes the focus from the window, too.
    for (const turn of ['focus', 'blur']) window.addEventListener(turn, lookNow, { signal })
    return () => {
      clearTimeout(timer)
      stop.abort()
    }
  }, [root, url, occasion])
  return answer ? describe(answer, t) : ''
}

/** A site whose server has ended still shows its last page. */
async function answers(url: string, signal: AbortSignal): Promise<boolean> {
  // Every dev server has this script at hand, and no page needs to be made for it.
  const asked = fetch(new URL('/@vite/client', url), { method: 'HEAD', mode: 'no-cors', signal })
  return asked.then(
    () => true,
    () => false,
  )
}

async function readStatus(root: string, signal: AbortSignal): Promise<Answer> {
  const answer = await fetch(ASTRO_VISUAL_EDITOR_REPO_ROUTE, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ action: 'status', root }),
    signal,
  })
  return answer.ok ? answer.json() : 'unknown'
}

function describe(answer: Answer, t: Translate): string {
  if (answer === 'ended' || answer === 'unknown') return t(answer)
  if (answer.status === 'failed') return answer.message
  if (answer.status === 'local') return t('local')
  const { branch, tracking, ...counts } = answer.repo
  const differences = (['changed', 'ahead', 'behind'] as const).filter((name) => counts[name] > 0)
  const words = differences.map((name) => t(name, { count: counts[name] }))
  // Without the branch in the cloud there is nothing to count.
  if (!words.length && tracking) words.push(t('saved'))
  return [branch, ...words].join(' · ')
}
