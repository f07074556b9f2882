import { vi } from 'vitest'

// Vitest gives up after a second and has no setting for that. A test that ends here says what it has waited for in
// vain, other than one that reaches its own limit.
const PATIENCE_MS = 20_000

const { waitFor } = vi
vi.waitFor = (check, options) => {
  const given = typeof options === 'number' ? { timeout: options } : options
  return waitFor(check, { timeout: PATIENCE_MS, ...given })
}
