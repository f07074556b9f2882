import { copyFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { moveOver } from 'durable-files'
import { isRecord } from '../../common/records.ts'
import { parseYaml } from '../../common/yaml-document.ts'
import { DependencySyncError } from '../errors.ts'
import { DEPENDENCY_SYNC_MARKER, EDITOR_UPDATE_MARKER } from '../package-markers.ts'
import { settlePackages } from '../runtime/half-install.ts'
import { removeMarker } from '../runtime/markers.ts'
import { DEPENDENCY_GROUPS, LOCK_FILES, recordOf } from '../runtime/package-inputs.ts'
import { entryAt } from '../runtime/project-file.ts'
import { isOwnPath } from '../runtime/sync-admission.ts'
import { readUpdateFile } from './files.ts'
import { EDITOR_PACKAGE } from './version.ts'

/** An editor update or a sync of packages that was killed, as its marker tells. */
interface Interrupted {
  marker: string
  backup: string
  /** Whether something of the project lies in the backup, or was written. */
  isTouched: boolean
}

const FILES = ['package.json', ...LOCK_FILES]

const KINDS = [
  { marker: EDITOR_UPDATE_MARKER, backupName: /^\.vlq-editor-update-[A-Za-z0-9]+$/ },
  { marker: DEPENDENCY_SYNC_MARKER, backupName: /^\.vlq-dependency-sync-[A-Za-z0-9]+$/ },
]

/**
 * What the user may have done about an interrupted exchange of packages: the former ones come back, or only the marker
 * goes, as nothing had been touched yet. Nothing where there was none, and where its backup is not to be found.
 */
export async function recoveryFor(root: string): Promise<'restore' | 'clear' | undefined> {
  const found = await findInterrupted(root).catch(() => undefined)
  return found && (found.isTouched ? 'restore' : 'clear')
}

/** Whatever is there now is set aside in the backup. A change of the user's own stays where it is. */
export async function recoverInterrupted(root: string): Promise<void> {
  const found = await findInterrupted(root)
  if (!found) throw new DependencySyncError('找不到上次操作的备份，请按备份目录中的 RECOVERY.txt 手动恢复。')
  const { marker, backup } = found
  const modules = path.join(root, 'node_modules')
  const original = path.join(backup, 'original-node_modules')
  if (await entryAt(original)) {
    if (await entryAt(modules)) await moveOver(modules, await freeName(path.join(backup, 'incomplete-node_modules')))
    await moveOver(original, modules)
  }
  for (const name of FILES) await restoreFile(root, backup, name)
  if (marker === EDITOR_UPDATE_MARKER) await settlePackages(root)
  await removeMarker(root, marker)
}

async function findInterrupted(root: string): Promise<Interrupted | undefined> {
  for (const { marker, backupName } of KINDS) {
    if (!(await entryAt(path.join(root, marker)))) continue
    const content: unknown = JSON.parse((await readUpdateFile(root, marker)) ?? '')
    const { backupDirectory: backup } = recordOf(content)
    if (typeof backup !== 'string' || !backupName.test(path.relative(root, backup))) return undefined
    if (!(await isOwnPath(backup))) return undefined
    const isTouched = !!(await entryAt(path.join(backup, 'original-node_modules'))) || (await hasWritten(root, backup))
    return { marker, backup, isTouched }
  }
  return undefined
}

async function hasWritten(root: string, backup: string): Promise<boolean> {
  for (const name of FILES) if ((await writtenFile(root, backup, name)) !== undefined) return true
  return false
}

/** Puts back a file that the update has written, and keeps it in the backup. */
async function restoreFile(root: string, backup: string, name: string): Promise<void> {
  const original = await writtenFile(root, backup, name)
  if (original === undefined) return
  const file = path.join(root, name)
  await copyFile(file, await freeName(path.join(backup, `replaced-${name}`)))
  await writeFileAtomic(file, original, { mode: (await stat(file)).mode & 0o777 })
}

/** The former text of a file that is now as the update has left it; nothing for all others. */
async function writtenFile(root: string, backup: string, name: string): Promise<string | undefined> {
  const original = await readUpdateFile(backup, `original-${name}`)
  const present = await readUpdateFile(root, name)
  if (original === undefined || present === undefined || present === original) return undefined
  const planned = name === 'package.json' ? original : await readUpdateFile(backup, `planned-${name}`)
  if (planned === undefined) return undefined
  const parse = name.endsWith('.json') ? JSON.parse : parseYaml
  const [now, then] = [present, planned].map((text) => comparable(parse(text)))
  return isDeepStrictEqual(now, then) ? original : undefined
}

/** Without the editor's version in a manifest, which is all that an update changes there, and what npm notes in a lock file. */
function comparable(value: unknown): unknown {
  const content = recordOf(value)
  for (const group of DEPENDENCY_GROUPS) if (isRecord(content[group])) delete content[group][EDITOR_PACKAGE]
  for (const entry of Object.values(recordOf(content.packages))) if (isRecord(entry)) delete entry.hasInstallScript
  return content
}

async function freeName(file: string): Promise<string> {
  for (let number = 2, name = file; ; name = `${file}-${number++}`) if (!(await entryAt(name))) return name
}
