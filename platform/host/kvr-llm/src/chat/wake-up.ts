const LOOK_MS = 5_000
/** A busy process is late too, but not as much. */
const LATE_MS = 20_000

/** Tells when the machine has slept, which shows as a jump of its clock. */
export function onWakeUp(listener: () => void): () => void {
  let last = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    if (now - last > LOOK_MS + LATE_MS) listener()
    last = now
  }, LOOK_MS).unref()
  return () => clearInterval(timer)
}
