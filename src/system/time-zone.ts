const LOOK_MS = 60_000

/**
 * Keeps to the system's time zone, which changes with a journey. Node goes on with that of its start until somebody
 * touches the variable, also in what it tells agents who plan a task.
 */
export function followTimeZone(intervalMs = LOOK_MS): () => void {
  const timer = setInterval(() => {
    // Who has set one wants that.
    if (!process.env.TZ) delete process.env.TZ
  }, intervalMs).unref()
  return () => clearInterval(timer)
}
