/*
 * Unpacks the state from the query: URL-safe base64, then UTF-8, then JSON. Whatever fails on the
 * way gives undefined instead of an error.
 */
import type { DesktopStartupRecoveryPageState } from '../../src/recovery/recovery-page-contract.ts'
import { MAX_PAGE_STATE_LENGTH } from '../../src/recovery/recovery-page-contract.ts'

/** What the page's address tells it to show, if that can be read. */
export function readPageState(query: string): DesktopStartupRecoveryPageState | undefined {
  const written = new URLSearchParams(query).get('state')
  // Checked first, so that an overlong state is never decoded.
  if (written === null || written.length > MAX_PAGE_STATE_LENGTH) return undefined
  try {
    // atob knows only the standard alphabet. It gives one character for each byte, so the bytes
    // must still be decoded as UTF-8.
    const letters = atob(written.replaceAll('-', '+').replaceAll('_', '/'))
    const state = JSON.parse(new TextDecoder().decode(Uint8Array.from(letters, (letter) => letter.charCodeAt(0))))
    // JSON can also be a bare number or null, which has no fields to show.
    return typeof state === 'object' && state !== null ? state : undefined
  } catch {
    return undefined
  }
}
