import type { LoaderPatch } from '@kestrove-ai/kvr-app-boot'
import { messageOf } from '../../common/message-of.ts'
import { DESKTOP_MARKET_IDENTITIES } from './desktop-market-state.ts'
import type { DesktopMarketProvider } from './market-provider-contract.ts'
import { validateKvrMarketBundlePatches, validateMarketPackage } from './market-rows.ts'

/** The Market that this start runs, with the rows that it brings. */
interface ComposedMarket {
  effective: DesktopMarketProvider
  patches: readonly LoaderPatch[]
  /** Why the requested one does not run. */
  failure?: string
}

/** A Market that can't run never stops the start: the host then runs without one. */
export function composeMarket(
  requested: DesktopMarketProvider,
  {
    conflict,
    profilePackageUrl,
    kvrMarketPatches,
    kvrMarketFailure,
  }: {
    /** Some patch spoke for a Market and was cut. */
    conflict: boolean
    profilePackageUrl: string
    kvrMarketPatches: readonly LoaderPatch[] | undefined
    kvrMarketFailure: string | undefined
  },
): ComposedMarket {
  const without = (failure?: string): ComposedMarket => ({
    effective: 'disabled',
    patches: [],
    ...(failure !== undefined && { failure }),
  })
  if (requested === 'disabled') return without()
  if (conflict) return without('kvr-plugin-desktop: conflicting Market provider Loader identity was removed')
  if (requested === 'community-market') {
    const { rowId, packageName } = DESKTOP_MARKET_IDENTITIES.community
    const failure = validateMarketPackage(packageName, profilePackageUrl)
    if (failure !== undefined) return without(failure)
    return { effective: requested, patches: [{ insert: [{ id: rowId, name: packageName }] }] }
  }
  if (kvrMarketFailure !== undefined) return without(kvrMarketFailure)
  if (!kvrMarketPatches) return without('kvr-plugin-desktop: selected kvrmarket bundle layer is unavailable')
  try {
    validateKvrMarketBundlePatches(kvrMarketPatches)
  } catch (error) {
    return without(messageOf(error))
  }
  return { effective: requested, patches: kvrMarketPatches }
}
