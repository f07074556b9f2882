import type { LoaderPatch, LoaderRow } from '@kestrove-ai/kvr-app-boot'
import { messageOf } from '../../common/message-of.ts'
import { DESKTOP_PACKAGE_URL, resolveOverlayPackage } from '../packages/package-overlay.ts'
import { DESKTOP_MARKET_IDENTITIES } from './desktop-market-state.ts'
import { allRows, composeRows, groupRows, isInsert } from './loader-rows.ts'
import type { DesktopMarketProvider } from './market-provider-contract.ts'

const IDENTITIES = Object.values(DESKTOP_MARKET_IDENTITIES)

/** A row or an override that speaks for one of the two Markets. */
function isMarketProviderEntry(entry: { id?: unknown; name?: unknown }): boolean {
  return IDENTITIES.some(({ rowId, packageName }) => entry.id === rowId || entry.name === packageName)
}

/** Only the user's choice brings a Market in, so no patch may carry one. */
export function filterMarketProviderPatches(patches: readonly LoaderPatch[]): {
  patches: LoaderPatch[]
  removedProviderReference: boolean
} {
  const entries = patches.flatMap((patch) => (isInsert(patch) ? [...allRows(patch.insert)] : [patch]))
  return {
    patches: patches.flatMap((patch): LoaderPatch[] => {
      if (isInsert(patch)) return [{ ...patch, insert: withoutMarkets(patch.insert) }]
      return isMarketProviderEntry(patch) ? [] : [patch]
    }),
    removedProviderReference: entries.some(isMarketProviderEntry),
  }
}

function withoutMarkets(rows: readonly LoaderRow[]): LoaderRow[] {
  return rows
    .filter((row) => !isMarketProviderEntry(row))
    .map((row) => {
      const children = groupRows(row)
      return children ? { ...row, config: withoutMarkets(children) } : row
    })
}

/** The first-party Market may bring its own row and nothing else. */
export function validateKvrMarketBundlePatches(patches: readonly LoaderPatch[]): void {
  const { rowId, packageName } = DESKTOP_MARKET_IDENTITIES.kvrMarket
  const [row, ...others] = composeRows(patches)
  if (!row || others.length || row.id !== rowId || row.name !== packageName || Object.keys(row).length !== 2) {
    throw new Error('kvr-plugin-desktop: kvrmarket bundle patch must insert exactly the canonical kvr-market row')
  }
}

/** The composed profile runs exactly the Market that was decided on. */
export function assertEffectiveMarketRows(rows: readonly LoaderRow[], effective: DesktopMarketProvider): void {
  const found = rows.filter(isMarketProviderEntry)
  if (effective === 'disabled') {
    if (found.length) throw new Error('kvr-plugin-desktop: disabled Market provider leaked into the Loader graph')
    return
  }
  const identity = IDENTITIES.find(({ provider }) => provider === effective)
  if (found.length !== 1 || found[0]?.id !== identity?.rowId || found[0]?.name !== identity?.packageName) {
    throw new Error('kvr-plugin-desktop: selected Market provider did not compose to one canonical Loader row')
  }
}

/** Why the package of the selected Market can't be loaded, if it can't. */
export function validateMarketPackage(name: string, profilePackageUrl: string): string | undefined {
  try {
    resolveOverlayPackage(name, { installPackageUrl: DESKTOP_PACKAGE_URL, profilePackageUrl })
    return undefined
  } catch (error) {
    return `kvr-plugin-desktop: cannot resolve selected Market package ${name}: ${messageOf(error)}`
  }
}
