import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

/** The first snapshot that is as wanted, once everybody who had subscribed before has heard of it. */
export function settled<T>(store: ExternalStore<T>, isWanted: (snapshot: T) => boolean): Promise<T> {
  return new Promise((resolve) => {
    let stop = () => {}
    const check = () => {
      const snapshot = store.getSnapshot()
      if (!isWanted(snapshot)) return
      stop()
      resolve(snapshot)
    }
    stop = store.subscribe(check)
    check()
  })
}
