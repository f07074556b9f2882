import type { PageContext } from './index.ts'

/** When each entry of the page's storage was last changed. */
const TIMES = 'kvr.times'

/** Gives the host a copy of what the page keeps in the browser, for a page that comes from another port. */
export function copyStorage(ctx: PageContext): void {
  const times = readTimes()
  const known = (globalThis as { __KVR_PAGE_STORAGE__?: Record<string, [time: number, text: string]> })
    .__KVR_PAGE_STORAGE__
  const changed = new Set(Object.keys(times).filter((name) => times[name] !== known?.[name]?.[0]))

  const send = async () => {
    const remote = ctx.get('remote.pageStorage')
    if (!remote || !changed.size) return
    const names = [...changed]
    changed.clear()
    const answer = await remote.keep(
      Object.fromEntries(names.map((name) => [name, [times[name], localStorage.getItem(name) ?? 'null']])),
    )
    // They go along with the next change, or when the host is back.
    if (!answer.ok) for (const name of names) changed.add(name)
  }
  addEventListener('kvr-stored', (event) => {
    const { detail: name } = event as CustomEvent<string>
    // The host keeps what is newer, also when two changes come within a millisecond.
    times[name] = Math.max(Date.now(), (times[name] ?? 0) + 1)
    localStorage.setItem(TIMES, JSON.stringify(times))
    changed.add(name)
    // At once: the application may end at any moment.
    void send()
  })
  ctx.inject(['remote.pageStorage'], () => void send())
}

function readTimes(): Record<string, number> {
  try {
    return JSON.parse(localStorage.getItem(TIMES) ?? '{}')
  } catch {
    return {}
  }
}
