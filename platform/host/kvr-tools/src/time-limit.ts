import type { Tool } from './tool.ts'

/** How long a tool may take to end after a stop. */
const STOP_GRACE_MS = 3_000

/** A tool that does not listen to its signal is left behind: at once when its time is over, later after a stop. */
export async function runInTime<T>(
  { name, timeoutMs }: Pick<Tool, 'name' | 'timeoutMs'>,
  signal: AbortSignal,
  work: (signal: AbortSignal) => T,
): Promise<Awaited<T>> {
  const timeout = timeoutMs === undefined ? undefined : AbortSignal.timeout(timeoutMs)
  const limit = AbortSignal.any(timeout ? [signal, timeout] : [signal])
  const over = Promise.withResolvers<never>()
  const leave = () => {
    if (signal.aborted) setTimeout(over.reject, STOP_GRACE_MS, signal.reason).unref()
    else over.reject(new Error(`${name} took longer than ${timeoutMs} ms and was stopped.`))
  }
  limit.addEventListener('abort', leave)
  try {
    return await Promise.race([over.promise, work(limit)])
  } finally {
    limit.removeEventListener('abort', leave)
  }
}
