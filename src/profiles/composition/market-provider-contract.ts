/** Which market for plugins the host loads. A choice counts from the next start on. */
export type DesktopMarketProvider = 'disabled' | 'community-market' | 'kvr-market'

export interface DesktopMarketSnapshot {
  readonly requested: DesktopMarketProvider
  /** The provider that the running host has; it can lack the requested one. */
  readonly effective: DesktopMarketProvider
  /** The user has not chosen yet. */
  readonly legacyDefaulted: boolean
}

export function isMarketProvider(value: unknown): value is DesktopMarketProvider {
  return value === 'disabled' || value === 'community-market' || value === 'kvr-market'
}
