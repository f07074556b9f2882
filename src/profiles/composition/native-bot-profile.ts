import type { LoaderPatch, LoaderRow } from '@kestrove-ai/kvr-app-boot'
import { isRecord } from '../../common/records.ts'
import { LEGACY_QZ_BOT_PACKAGE_NAME, QZ_BOT_PACKAGE_NAME } from '../product-bundles.ts'
import { allRows, composeRows, groupRows, isInsert, rowConfig } from './loader-rows.ts'

const BOT_PACKAGES: readonly unknown[] = [QZ_BOT_PACKAGE_NAME, LEGACY_QZ_BOT_PACKAGE_NAME]
const BOT_ROW_ID = 'bot'
const WEB_SEARCH = { id: 'web-search-auto', name: `${QZ_BOT_PACKAGE_NAME}/web-search` }
const WEB_SEARCH_MODULES: readonly unknown[] = BOT_PACKAGES.map((name) => `${name}/web-search`)

/** The bot does instant messaging itself now; what was set up for these packages is handed to it. */
const REMOVED_IM_PACKAGE = '@velquarin/vlq-im'
const LEGACY_IM_PACKAGE = '@botvantrel/im-provider'

/**
 * Composes the patches with exactly one bot at the end: always the shipped one, always on, with the
 * configuration that whichever bot row had. Answers one patch that holds all rows.
 */
export function nativeBotPatches(patches: readonly LoaderPatch[], legacyBotInstalled = false): [LoaderPatch] {
  const found: Found = {}
  const rows = withoutBots(composeRows(renamedOverrides(patches)), found)
  if (!found.webSearch && legacyBotInstalled && rows.some(searchesAutomatically)) rows.push({ ...WEB_SEARCH })

  const config = migratedConfig(found)
  rows.push({ id: BOT_ROW_ID, name: QZ_BOT_PACKAGE_NAME, ...(config !== undefined && { config }) })
  return [{ insert: rows }]
}

interface Found {
  config?: unknown
  /** Of the row that already had the bot's own id; it wins. */
  ownConfig?: unknown
  webSearch?: boolean
  im?: Provider
  legacyIm?: Provider
}

interface Provider {
  row: LoaderRow
  disabled: boolean
}

/** An override for one of the bot's two package names reaches the row that carries the other. */
function renamedOverrides(patches: readonly LoaderPatch[]): LoaderPatch[] {
  const renamed: LoaderPatch[] = []
  for (const patch of patches) {
    if (isInsert(patch) || !patch.id || !BOT_PACKAGES.includes(patch.name)) {
      renamed.push(patch)
      continue
    }
    const target = [...allRows(composeRows(renamed))].findLast((row) => row.id === patch.id)
    renamed.push(BOT_PACKAGES.includes(target?.name) ? { ...patch, name: target?.name } : patch)
  }
  return renamed
}

function withoutBots(rows: readonly LoaderRow[], found: Found, groupDisabled = false): LoaderRow[] {
  return rows.flatMap((row): LoaderRow[] => {
    const disabled = groupDisabled || row.disabled === true
    if (row.name === REMOVED_IM_PACKAGE) {
      found.im = { row, disabled }
      return []
    }
    if (row.name === LEGACY_IM_PACKAGE) {
      found.legacyIm = { row, disabled }
      return []
    }
    if (BOT_PACKAGES.includes(row.name)) {
      found.config = row.config ?? found.config
      if (row.id === BOT_ROW_ID) found.ownConfig = row.config ?? found.ownConfig
      return []
    }
    if (WEB_SEARCH_MODULES.includes(row.name)) {
      if (found.webSearch) return []
      found.webSearch = true
      return [{ ...row, ...WEB_SEARCH }]
    }
    const children = groupRows(row)
    return [children ? { ...row, config: withoutBots(children, found, disabled) } : row]
  })
}

function searchesAutomatically(row: LoaderRow): boolean {
  return row.id === 'web' && row.name === '@kestrove-ai/kvr-web' && rowConfig(row).searchProvider === 'auto'
}

function migratedConfig({ config, ownConfig, im, legacyIm }: Found): unknown {
  const bot = ownConfig ?? config
  const previous = im ?? legacyIm
  if (!previous) return bot
  const settings = rowConfig(im?.row.config ? im.row : legacyIm?.row)
  const channels = Object.entries(settings).flatMap(([channel, value]) => {
    const locations = fileLocations(value)
    return Object.keys(locations).length ? [[channel, locations]] : []
  })
  return {
    ...(isRecord(bot) && bot),
    desktopLegacyIm: { channels: Object.fromEntries(channels), disabled: previous.disabled },
  }
}

function fileLocations(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) return {}
  const texts = ['dataDir', 'kvrHome', 'configPath'].filter((key) => typeof value[key] === 'string')
  return Object.fromEntries(texts.map((key) => [key, value[key]]))
}
