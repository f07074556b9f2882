import path from 'node:path'
import { promisify } from 'node:util'
import { messageOf } from '../common/message-of.ts'

/** What Windows knows of the volume that a path lies on. */
export interface WindowsVolume {
  /** Ends in a backslash. */
  root: string
  /** In capitals. */
  fileSystem: string
  driveType: number
}

/** Rejects when the volume can't be inspected. */
export type WindowsVolumeQuery = (path: string) => Promise<WindowsVolume>

export interface LabelledPath {
  /** What the path is to the application, for messages. */
  label: string
  path: string
}

/** Why a volume may not serve. One that could not be inspected has neither file system nor drive type. */
export interface WindowsVolumeConcern extends LabelledPath {
  root: string
  reason: string
  fileSystem?: string
  driveType?: number
}

export type WorkspaceVolumeDecision =
  { action: 'allow' } | { action: 'confirm' | 'block'; concern: WindowsVolumeConcern }

const REMOVABLE = 2
const FIXED = 3
const REMOTE = 4
const SUPPORTED_FILE_SYSTEMS = new Set(['NTFS', 'REFS'])

/** Paths on volumes without the access rights, links and programs that the application needs. Windows alone has such. */
export async function diagnoseWindowsVolumes(
  platform: string,
  entries: readonly LabelledPath[],
  query?: WindowsVolumeQuery,
): Promise<WindowsVolumeConcern[]> {
  if (platform !== 'win32') return []
  const inspect = query ?? (await systemVolumeQuery())
  const seen = new Set<string>()
  const distinct = entries.filter(({ label, path: file }) => {
    const key = `${label}\0${path.win32.resolve(file).toLowerCase()}`
    return !seen.has(key) && seen.add(key)
  })
  const concerns = await Promise.all(distinct.map((entry) => concernOf(entry, inspect)))
  return concerns.filter((concern) => concern !== undefined)
}

export async function evaluateWindowsWorkspaceVolume(
  platform: string,
  folder: string,
  query?: WindowsVolumeQuery,
): Promise<WorkspaceVolumeDecision> {
  const [concern] = await diagnoseWindowsVolumes(platform, [{ label: 'workspace', path: folder }], query)
  if (!concern) return { action: 'allow' }
  const { driveType, fileSystem = '' } = concern
  const action = driveType === REMOVABLE && SUPPORTED_FILE_SYSTEMS.has(fileSystem) ? 'confirm' : 'block'
  return { action, concern }
}

export function formatWindowsVolumeConcern({
  label,
  path: file,
  root,
  reason,
  fileSystem,
  driveType,
}: WindowsVolumeConcern): string {
  const facts = [`path=${file}`, `root=${root}`]
  if (fileSystem !== undefined) facts.push(`fs=${fileSystem}`)
  if (driveType !== undefined) facts.push(`driveType=${driveType}`)
  return `${label}: ${reason} (${facts.join('; ')})`
}

async function concernOf(entry: LabelledPath, query: WindowsVolumeQuery): Promise<WindowsVolumeConcern | undefined> {
  try {
    const { root, fileSystem, driveType } = await query(entry.path)
    const reason = reasonAgainst(fileSystem, driveType)
    return reason === undefined ? undefined : { ...entry, root, fileSystem, driveType, reason }
  } catch (error) {
    const reason = `could not inspect the Windows volume (${messageOf(error)})`
    return { ...entry, root: volumeRoot(entry.path), reason }
  }
}

function reasonAgainst(fileSystem: string, driveType: number): string | undefined {
  if (!SUPPORTED_FILE_SYSTEMS.has(fileSystem))
    return `${fileSystem} does not provide the NTFS-style ACL and junction behavior Velquarin relies on`
  if (driveType === REMOVABLE)
    return 'removable drives can disconnect or expose limited ACL behavior during sandboxed commands and plugin installs'
  if (driveType === REMOTE) return 'network drives can reject local ACL, junction, or executable runtime operations'
  if (driveType !== FIXED) return `Windows drive type ${driveType} is not a fixed local volume`
  return undefined
}

/** Also of a path that does not exist yet. */
function volumeRoot(file: string): string {
  const { root } = path.win32.parse(path.win32.resolve(file))
  return /[\\/]$/.test(root) ? root : `${root}\\`
}

let systemQuery: Promise<WindowsVolumeQuery> | undefined

/** Loaded once; a failure is tried again by the next call. */
function systemVolumeQuery(): Promise<WindowsVolumeQuery> {
  systemQuery ??= loadSystemVolumeQuery().catch((error) => {
    systemQuery = undefined
    throw error
  })
  return systemQuery
}

async function loadSystemVolumeQuery(): Promise<WindowsVolumeQuery> {
  const { default: koffi } = await import('koffi')
  const kernel = koffi.load('kernel32.dll')
  const driveTypeOf = kernel.func('__stdcall', 'GetDriveTypeW', 'uint32_t', ['str16'])
  const informationOf = kernel.func('__stdcall', 'GetVolumeInformationW', 'int32_t', [
    'str16',
    'void *',
    'uint32_t',
    'void *',
    'void *',
    'void *',
    'void *',
    'uint32_t',
  ])
  // On a thread of their own: a network drive that has gone may take half a minute to say so.
  const askDriveType = promisify(driveTypeOf.async)
  const askInformation = promisify(informationOf.async)
  return async (file) => {
    const root = volumeRoot(file)
    const length = 260
    const volumeName = Buffer.alloc(length * 2)
    const fileSystemName = Buffer.alloc(length * 2)
    const numbers = [0, 1, 2].map(() => Buffer.alloc(4))
    if (!(await askInformation(root, volumeName, length, ...numbers, fileSystemName, length)))
      throw new Error(`GetVolumeInformationW failed for ${root}`)
    const [name = ''] = fileSystemName.toString('utf16le').split('\0')
    return { root, fileSystem: name.trim().toUpperCase(), driveType: Number(await askDriveType(root)) }
  }
}
