import { vi } from 'vitest'

// Vitest gives up after a second and has no setting for that. It is less than a test has, so that one which waits in
// vain says for what.
const PATIENCE_MS = 60_000

const { waitFor } = vi
vi.waitFor = (check, options) => {
  const given = typeof options === 'number' ? { timeout: options } : options
  return waitFor(check, { timeout: PATIENCE_MS, ...given })
}
