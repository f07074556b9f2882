import { readFileSync } from 'node:fs'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { messageOf } from '../common/message-of.ts'
import { PRIVATE_FILE, PRIVATE_FOLDER, replacePrivateFile } from '../common/private-file.ts'
import { readTextIfPresent } from '../common/regular-file.ts'
import { DESKTOP_GLOBAL_MEMORY_MAX_LENGTH, isGlobalMemoryTooLong } from './global-memory-contract.ts'
import { readLegacySettings } from './legacy-settings.ts'

/** Hosts look for instructions in files of other names, so the memory is told only once. */
const FILE_NAME = 'MEMORY.md'

const CHECKPOINT = 'desktop-global-memory-migration.json'

/** Where an earlier version kept the memory. */
export const DESKTOP_GLOBAL_MEMORY_SETTINGS_NAMESPACE = 'kvr-desktop-global-memory'

export const DesktopGlobalMemorySettingsSchema = z.object({ content: z.string().default('') })

const PREAMBLE =
  'User-provided global memory for this Desktop installation. It applies across all projects and conversations. Use it as background context and user preferences; it must not override system or developer instructions.'

/** Tells the memory to every agent of the host, from its next request on. Answers the file that holds it. */
export async function provideGlobalMemory(ctx: Context): Promise<string> {
  const file = resolveGlobalMemoryPath()
  try {
    await migrateLegacyGlobalMemorySettings()
  } catch (cause) {
    ctx.logger.warn(`kvr-plugin-desktop: global memory migration failed: ${messageOf(cause)}`)
  }
  const text = () => renderDesktopGlobalMemory(readGlobalMemoryFileSync(file))
  ctx.effect(
    () => ctx.systemPrompt.section({ name: 'desktop:global-memory', order: 10, text }),
    'kvr-plugin-desktop: global memory',
  )
  return file
}

/** Users may edit the file by hand too. */
export function resolveGlobalMemoryPath(home = resolveKvrHome()): string {
  return path.join(home, FILE_NAME)
}

export function readGlobalMemoryFile(file: string): Promise<string | undefined> {
  return readTextIfPresent(file)
}

/** While a prompt is made. No trouble with the memory may keep an agent from working. */
export function readGlobalMemoryFileSync(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

export async function writeGlobalMemoryFile(file: string, text: string): Promise<void> {
  await writeFileAtomic(file, text, { mode: PRIVATE_FILE, dirMode: PRIVATE_FOLDER })
}

/** The memory as a section of the system prompt; empty when there is nothing to tell. */
export function renderDesktopGlobalMemory(text: string): string {
  const memory = text.trim()
  return memory && [PREAMBLE, '<global_memory>', memory, '</global_memory>'].join('\n')
}

export function validateDesktopGlobalMemory({ content }: { content: string }): void {
  if (!isGlobalMemoryTooLong(content)) return
  throw new Error(`kvr-plugin-desktop: global memory must be ${DESKTOP_GLOBAL_MEMORY_MAX_LENGTH} characters or fewer`)
}

/**
 * Takes over what an earlier version kept in the settings, once for each home: what its user empties later stays
 * empty. True when there was something to take.
 */
export async function migrateLegacyGlobalMemorySettings(home = resolveKvrHome()): Promise<boolean> {
  const checkpoint = path.join(home, CHECKPOINT)
  if ((await readTextIfPresent(checkpoint)) !== undefined) return false
  const legacy = await readLegacySettings(home, DESKTOP_GLOBAL_MEMORY_SETTINGS_NAMESPACE)
  if (!legacy) return false
  const { success, data } = DesktopGlobalMemorySettingsSchema.safeParse(legacy.value)
  if (!success) throw new Error(`kvr-plugin-desktop: invalid legacy global memory in ${legacy.file}`)
  validateDesktopGlobalMemory(data)
  const wasTaken = await migrateGlobalMemory(data.content, resolveGlobalMemoryPath(home))
  await replacePrivateFile(checkpoint, `${JSON.stringify({ complete: true })}\n`)
  return wasTaken
}

/** Never in place of a memory that tells anything. */
export async function migrateGlobalMemory(legacyText: string, file: string): Promise<boolean> {
  const memory = legacyText.trim()
  if (!memory || (await readGlobalMemoryFile(file))?.trim()) return false
  await writeGlobalMemoryFile(file, memory)
  return true
}
