import { isRecord } from '../../common/records.ts'
import { type DesktopUpdatesView, desktopUpdatesPaths } from '../updates-contract.ts'
import { parseDesktopUpdatesInstall, parseDesktopUpdatesView } from './update-answers.ts'

export { desktopUpdatesPaths }

const READ_TIMEOUT_MS = 10_000
/** From one reading to the next, while something moves and while nothing does. */
const BUSY_POLL_MS = 1000
const IDLE_POLL_MS = 30_000

type Request = (path: string, options: RequestInit) => Promise<Pick<Response, 'ok' | 'status' | 'json'>>

interface Subscriber {
  next: (view: DesktopUpdatesView) => void
  error?: () => void
}

export type DesktopUpdatesApi = ReturnType<typeof createDesktopUpdatesApi>

/**
 * What the page knows of updates, and what it can ask for. All that show it share one of these, which reads only
 * while somebody watches and the page can be seen.
 */
export function createDesktopUpdatesApi(fetcher: Request = (path, options) => fetch(path, options)) {
  const subscribers = new Set<Subscriber>()
  let last: DesktopUpdatesView | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let reading: AbortController | undefined
  let commands = 0

  const isWatched = () => subscribers.size > 0 && document.visibilityState === 'visible'

  const read = (signal?: AbortSignal) => readView(fetcher, signal)

  function publish(view: DesktopUpdatesView): void {
    last = view
    for (const { next } of subscribers) next(view)
  }

  function pause(): void {
    clearTimeout(timer)
    const current = reading
    reading = undefined
    current?.abort()
  }

  function schedule(hasFailed = false): void {
    clearTimeout(timer)
    if (!isWatched() || (last?.phase === 'unavailable' && !commands)) return
    const isMoving =
      commands > 0 || last?.phase === 'checking' || last?.phase === 'downloading' || last?.pluginUpdate === 'checking'
    timer = setTimeout(poll, isMoving && !hasFailed ? BUSY_POLL_MS : IDLE_POLL_MS)
  }

  async function poll(): Promise<void> {
    if (!isWatched() || reading) return
    const current = new AbortController()
    reading = current
    const view = await read(current.signal).catch(() => undefined)
    // Something newer was said meanwhile, or the last subscriber has left.
    if (reading !== current) return
    reading = undefined
    if (view) publish(view)
    else for (const { error } of subscribers) error?.()
    schedule(!view)
  }

  function followVisibility(): void {
    pause()
    void poll()
  }

  async function command<T extends DesktopUpdatesView | undefined>(
    path: string,
    parse: (answer: unknown) => T,
  ): Promise<T> {
    commands += 1
    pause()
    schedule()
    try {
      const headers = { 'content-type': 'application/json' }
      const view = parse(await contentOf(await fetcher(path, { method: 'POST', headers, body: '{}' })))
      if (view) {
        // What is being read now was true before this answer.
        pause()
        publish(view)
      }
      return view
    } finally {
      commands -= 1
      schedule()
    }
  }

  return Object.freeze({
    read,
    /** Tells what is known at once, and everything new from then on; `error` when it could not be read. */
    subscribe(next: Subscriber['next'], error?: Subscriber['error']): () => void {
      const subscriber = { next, error }
      if (!subscribers.size) document.addEventListener('visibilitychange', followVisibility)
      subscribers.add(subscriber)
      if (last) next(last)
      if (isWatched()) clearTimeout(timer)
      void poll()
      return () => {
        if (!subscribers.delete(subscriber) || subscribers.size) return
        document.removeEventListener('visibilitychange', followVisibility)
        pause()
      }
    },
    check: () => command(desktopUpdatesPaths.check, parseDesktopUpdatesView),
    /** Settles when the download has ended, in whatever way. */
    download: () => command(desktopUpdatesPaths.download, parseDesktopUpdatesView),
    cancel: () => command(desktopUpdatesPaths.cancel, parseDesktopUpdatesView),
    /** The application ends soon after this, unless a newer release has turned up, which is fetched first. */
    install: async () => void (await command(desktopUpdatesPaths.install, parseDesktopUpdatesInstall)),
  })
}

async function readView(fetcher: Request, signal?: AbortSignal): Promise<DesktopUpdatesView> {
  const late = new AbortController()
  const cancelled = signal ? AbortSignal.any([signal, late.signal]) : late.signal
  cancelled.throwIfAborted()
  const timeout = setTimeout(() => late.abort(new Error('update status request timed out')), READ_TIMEOUT_MS)
  const { promise: cancellation, reject } = Promise.withResolvers<never>()
  const cancel = () => reject(cancelled.reason)
  cancelled.addEventListener('abort', cancel)
  const options: RequestInit = { method: 'GET', cache: 'no-store', signal: cancelled }
  try {
    const answer = fetcher(desktopUpdatesPaths.updates, options).then(contentOf)
    return parseDesktopUpdatesView(await Promise.race([answer, cancellation]))
  } finally {
    clearTimeout(timeout)
    cancelled.removeEventListener('abort', cancel)
  }
}

async function contentOf(response: Awaited<ReturnType<Request>>): Promise<unknown> {
  if (response.ok) return response.json()
  const answer: unknown = await response.json().catch(() => undefined)
  const isExplained = isRecord(answer) && typeof answer.error === 'string'
  throw new Error(isExplained ? (answer.error as string) : `update request failed with status ${response.status}`)
}
