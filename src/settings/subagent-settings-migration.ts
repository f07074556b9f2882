import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import type { Services } from '@kestrove-ai/ravlin'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { replacePrivateFile } from '../common/private-file.ts'
import { isRecord, parseJson } from '../common/records.ts'
import { readTextIfPresent } from '../common/regular-file.ts'
import { readLegacySettings } from './legacy-settings.ts'

const NAMESPACE = 'subagent-model-selection-settings'
const LEGACY_SECTION = 'subagent-model-selection'
const CHECKPOINT = 'desktop-subagent-settings-migration.json'
const UNCHANGED = 'original file remains unchanged'

type Settings = Pick<Services['settings'], 'describe' | 'update' | 'documentPath'>

/**
 * Brings the choice of models for subagents from where an earlier host kept it to the profile's settings, once
 * for each home. The old files stay as they are. True when the settings were written.
 */
export async function migrateLegacySubagentSettings(home: string, settings: Settings): Promise<boolean> {
  const checkpoint = path.join(await realpath(home), CHECKPOINT)
  const documentFolder = await realpath(path.dirname(settings.documentPath))
  const profileDocument = path.join(documentFolder, path.basename(settings.documentPath))
  const pending = async () => {
    if (!(await mayMigrate(checkpoint, profileDocument))) return undefined
    const row = settings.describe().find(({ ns }) => ns === NAMESPACE)
    const legacy = row && (await readLegacySettings(home, LEGACY_SECTION))
    return legacy && { row, section: legacy.value }
  }
  // Almost every start has nothing to do, and needs no lock to see that.
  if (!(await pending())) return false
  return withFileLock(checkpoint, async () => {
    const found = await pending()
    if (!found) return false
    const { row, section } = found
    const commit = (complete: boolean) =>
      replacePrivateFile(checkpoint, `${JSON.stringify({ profileDocument, complete })}\n`)
    if (!hasDefaults(row)) {
      await commit(true)
      return false
    }
    const choice = legacyChoice(section)
    await commit(false)
    await settings.update(NAMESPACE, choice, row.revision)
    await commit(true)
    return true
  })
}

/** Not after it was done, nor for another profile than the one for which it began. */
async function mayMigrate(checkpoint: string, profileDocument: string): Promise<boolean> {
  const text = await readTextIfPresent(checkpoint)
  if (text === undefined) return true
  const state = parseJson(text)
  if (!isRecord(state) || !isAbsolutePath(state.profileDocument) || typeof state.complete !== 'boolean')
    throw new Error('Invalid subagent settings migration checkpoint')
  return !state.complete && state.profileDocument === profileDocument
}

function hasDefaults({ user, value }: { user: unknown; value: unknown }): boolean {
  if (isRecord(user) && Object.keys(user).length) return false
  if (!isRecord(value)) return true
  return value.enabled === false && Array.isArray(value.allowedModels) && !value.allowedModels.length
}

function legacyChoice(section: unknown): { enabled: boolean; allowedModels: unknown[] } {
  const { enabled = false, allowedModels = [] } = isRecord(section) ? section : { allowedModels: null }
  if (typeof enabled !== 'boolean' || !Array.isArray(allowedModels) || (enabled && !allowedModels.length))
    throw new Error(`Invalid legacy subagent model settings; ${UNCHANGED}`)
  const routes = new Set<string>()
  for (const route of allowedModels) {
    const { provider, model } = isRecord(route) ? route : {}
    if (!provider || !model || typeof provider !== 'string' || typeof model !== 'string')
      throw new Error(`Invalid legacy subagent model route; ${UNCHANGED}`)
    const key = JSON.stringify([provider, model])
    if (routes.has(key)) throw new Error(`Duplicate legacy subagent model route; ${UNCHANGED}`)
    routes.add(key)
  }
  return { enabled, allowedModels }
}
