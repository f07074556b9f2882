import { readFile, realpath } from 'node:fs/promises'
import path from 'node:path'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import type { Services } from '@kestrove-ai/ravlin'
import { parse } from 'yaml'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { replacePrivateFile } from '../common/private-file.ts'
import { isRecord } from '../common/records.ts'
import { isMissing } from '../common/regular-file.ts'

const NAMESPACE = 'subagent-model-selection-settings'
const LEGACY_SECTION = 'subagent-model-selection'
const SOURCES = ['settings.yaml', 'settings.yaml.imported']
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
    const legacy = row && (await readLegacySection(home))
    return legacy && { row, section: legacy.section }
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
  const text = await readIfPresent(checkpoint)
  if (text === undefined) return true
  const state = parseJson(text)
  if (!isRecord(state) || !isAbsolutePath(state.profileDocument) || typeof state.complete !== 'boolean')
    throw new Error('Invalid subagent settings migration checkpoint')
  return !state.complete && state.profileDocument === profileDocument
}

async function readLegacySection(home: string): Promise<{ section: unknown } | undefined> {
  for (const name of SOURCES) {
    const text = await readIfPresent(path.join(home, name))
    // The parser's pretty messages quote the document, which may hold keys and passwords.
    const document: unknown = text && parse(text, { prettyErrors: false })
    if (isRecord(document) && LEGACY_SECTION in document) return { section: document[LEGACY_SECTION] }
  }
  return undefined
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

async function readIfPresent(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, 'utf8')
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
