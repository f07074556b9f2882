/*
 * Carries the column widths from one page to the next through a persisted snapshot store.
 * `readWidths` checks and clamps what was stored, and `rememberWidths` follows the layout store
 * and returns the function that ends this.
 */
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { clampSidebar, RIGHTBAR_MIN, SIDEBAR_WIDTH } from './columns.ts'
import type { LayoutState } from './layout-store.ts'

interface Widths {
  sidebar: number
  rightbar: number | null
}

const open = () => createSnapshotStore<Partial<Widths> | null>(null, { persist: 'kvr.layout.widths' })

/** The columns as the last page left them. */
export function readWidths(): Widths {
  const { sidebar, rightbar } = open().getSnapshot() ?? {}
  // A stored 0 skips the clamp and stays 0, so a folded sidebar comes back folded.
  return {
    sidebar: isWidth(sidebar) ? sidebar && clampSidebar(sidebar) : SIDEBAR_WIDTH,
    rightbar: isWidth(rightbar) ? Math.max(RIGHTBAR_MIN, rightbar) : null,
  }
}

/** Keeps the columns for the next page. */
export function rememberWidths(layout: ExternalStore<LayoutState>): () => void {
  const kept = open()
  return layout.subscribe(() => {
    const { sidebar, rightbar } = layout.getSnapshot().layoutInfo
    const before = kept.getSnapshot()
    // The layout store also changes for panels and window size; those changes cause no write.
    if (before?.sidebar !== sidebar || before.rightbar !== rightbar) kept.set({ sidebar, rightbar })
  })
}

/**
 * Rejects negative numbers and also NaN, which fails every comparison.
 */
function isWidth(value: unknown): value is number {
  return typeof value === 'number' && value >= 0
}
