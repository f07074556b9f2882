import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

const query = () => globalThis.matchMedia?.('(device-posture: folded) and (orientation: landscape)')

/** Whether the screen is folded in its middle and held like a book. */
export const foldedLandscape: ExternalStore<boolean> = {
  getSnapshot: () => query()?.matches ?? false,
  subscribe(listener) {
    const media = query()
    media?.addEventListener('change', listener)
    return () => media?.removeEventListener('change', listener)
  },
}
