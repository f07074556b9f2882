/*
 * Limits a download's percentage to 0 through 100: 104 gives 100.
 */
import type { DesktopUpdateProgress } from '../updates-contract.ts'

export function percentOf({ percent }: DesktopUpdateProgress): number {
  return Math.min(100, Math.max(0, percent))
}
