/** Settles like the task, or fails as soon as the signal aborts. The task goes on then, and its end goes unheard. */
export async function unlessAborted<Value>(
  task: Promise<Value>,
  signal: AbortSignal | undefined,
  cancellation: () => Error,
): Promise<Value> {
  if (!signal) return await task
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const abort = () => reject(cancellation())
  signal.addEventListener('abort', abort)
  if (signal.aborted) abort()
  try {
    return await Promise.race([task, aborted])
  } finally {
    signal.removeEventListener('abort', abort)
  }
}

/** What callers tell from a failure by its name. */
export function abortError(message: string): Error {
  return Object.assign(new Error(message), { name: 'AbortError' })
}
