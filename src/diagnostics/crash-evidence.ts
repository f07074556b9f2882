import { randomUUID } from 'node:crypto'
import { constants, lstatSync, rmSync, unlinkSync, writeFileSync } from 'node:fs'
import { type FileHandle, lstat, open, readdir } from 'node:fs/promises'
import path from 'node:path'
import { startCrashDumps } from 'desktop-webview'
import { moveOverSync } from 'durable-files'
import { z } from 'zod'
import { makePrivateFolder, PRIVATE_FILE } from '../common/private-file.ts'
import { readRegularFile } from '../common/regular-file.ts'
import { REPORT_OWNER } from './reports/exception-report.ts'

/** What one run of the application says of itself while it lasts. */
export interface DesktopRun {
  /** ISO 8601, UTC. */
  startedAt: string
  pid: number
  arch: string
  version: string
}

const INVALID_MARKER = 'kvr-plugin-desktop: active run marker is invalid'
const MAX_MARKER_BYTES = 64 * 1024
const Marker = z.object({
  startedAt: z.string(),
  pid: z.number(),
  version: z.string(),
  arch: z.string().optional().catch(undefined),
  /** Tells this run's marker from any other's. */
  ownerId: z.string().optional().catch(undefined),
  /** Whose the reports of this run are. */
  reportOwner: z.string().regex(REPORT_OWNER).optional().catch(undefined),
})

type StoredRun = z.infer<typeof Marker>
export type PreviousRun = Omit<StoredRun, 'ownerId'>

/** Has what is left of a crash kept on this machine. */
export function startDesktopCrashReporting(appVersion: string): void {
  const { platform, arch } = process
  startCrashDumps({ extra: { appVersion, platform, arch } })
}

/** Leaves a marker that only an orderly end takes away, and answers the one that was still there. */
export function beginDesktopRun(file: string, run: DesktopRun) {
  const found = readStoredRun(file)
  const own: StoredRun = { ...run, ownerId: randomUUID() }
  writeCurrentRun(file, own)
  let ended = false
  const isOwn = () => {
    const current = readStoredRun(file)
    return typeof current === 'object' && current.ownerId === own.ownerId
  }
  return {
    previousRun: typeof found === 'object' ? withoutId(found) : found,
    /** Whose the reports of this run are from now on: the next start may find that it crashed. */
    setReportOwner(reportOwner: string): void {
      if (ended || reportOwner === own.reportOwner || !REPORT_OWNER.test(reportOwner) || !isOwn()) return
      writeCurrentRun(file, { ...own, reportOwner })
      own.reportOwner = reportOwner
    },
    markClean(): void {
      if (ended) return
      ended = true
      if (isOwn()) unlinkSync(file)
    },
  }
}

/** The dump that the main process of that run has left. Every other file is passed over. */
export async function previousMainCrash(
  directory: string,
  { startedAt, pid }: Pick<PreviousRun, 'startedAt' | 'pid'>,
  until: number,
): Promise<{ id: string; time: number } | undefined> {
  const from = Date.parse(startedAt)
  if (Number.isNaN(from) || !Number.isInteger(pid) || pid <= 0 || !(await isFolder(directory))) return undefined
  for (const place of ['.', 'reports', 'completed', 'pending', 'new']) {
    const folder = path.join(directory, place)
    if (!(await isFolder(folder))) continue
    for (const name of await readdir(folder)) {
      const id = DUMP_NAME.exec(name)?.[1]
      if (!id) continue
      const dump = await readDump(path.join(folder, name), from - FILE_TIME_TOLERANCE_MS).catch(() => undefined)
      if (!dump?.pids.includes(pid)) continue
      // Dumps know no fractions of a second.
      if (dump.time >= Math.floor(from / 1000) * 1000 && dump.time <= until) return { id, time: dump.time }
    }
  }
  return undefined
}

/** The marker of the run that lasts, or of one that did not end in order. */
export function readStoredRun(file: string): StoredRun | 'unreadable' | undefined {
  const found = lstatSync(file, { throwIfNoEntry: false })
  if (!found) return undefined
  if (found.nlink > 1) throw new Error(INVALID_MARKER)
  if (found.size > MAX_MARKER_BYTES) return 'unreadable'
  const bytes = readRegularFile(file, MAX_MARKER_BYTES, 'active run marker', INVALID_MARKER)
  try {
    return Marker.parse(JSON.parse(bytes.toString()))
  } catch {
    return 'unreadable'
  }
}

/** Whole or not at all, but without a wait for the disk: a loss of power costs nothing more than this. */
function writeCurrentRun(file: string, run: StoredRun): void {
  const folder = path.dirname(file)
  const partial = path.join(folder, `.${path.basename(file)}.tmp`)
  makePrivateFolder(folder, 'kvr-plugin-desktop: active run directory is invalid')
  rmSync(partial, { force: true })
  writeFileSync(partial, `${JSON.stringify(run)}\n`, { flag: 'wx', mode: PRIVATE_FILE })
  moveOverSync(partial, file)
}

function withoutId({ ownerId, ...run }: StoredRun): PreviousRun {
  return run
}

const DUMP_NAME = /^([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.dmp$/i
const FILE_TIME_TOLERANCE_MS = 1000
const HEADER_BYTES = 32
const ENTRY_BYTES = 12
const MAX_STREAMS = 256
const MISC_INFO = 15
const MISC_INFO_BYTES = 12
const HAS_PROCESS_ID = 1

async function isFolder(folder: string): Promise<boolean> {
  return await lstat(folder).then(
    (found) => found.isDirectory(),
    () => false,
  )
}

/** When a minidump was made, and of which process. Nothing for a file that is none, or older than that. */
async function readDump(file: string, modifiedFrom: number): Promise<{ time: number; pids: number[] } | undefined> {
  const named = await lstat(file)
  if (!named.isFile() || named.nlink !== 1 || named.mtimeMs < modifiedFrom) return undefined
  const dump = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    // The file may have been exchanged since the look at it.
    const { dev, ino, nlink } = await dump.stat()
    if (dev !== named.dev || ino !== named.ino || nlink !== 1) return undefined
    const header = await readAt(dump, 0, HEADER_BYTES)
    const streams = header?.readUInt32LE(8) ?? 0
    if (header?.toString('latin1', 0, 4) !== 'MDMP' || streams > MAX_STREAMS) return undefined
    const directory = await readAt(dump, header.readUInt32LE(12), streams * ENTRY_BYTES)
    const pids: number[] = []
    for (let at = 0; directory && at < directory.length; at += ENTRY_BYTES) {
      if (directory.readUInt32LE(at) !== MISC_INFO || directory.readUInt32LE(at + 4) < MISC_INFO_BYTES) continue
      const info = await readAt(dump, directory.readUInt32LE(at + 8), MISC_INFO_BYTES)
      if (info && info.readUInt32LE(4) & HAS_PROCESS_ID) pids.push(info.readUInt32LE(8))
    }
    return { time: header.readUInt32LE(20) * 1000, pids }
  } finally {
    await dump.close()
  }
}

/** Nothing when the file ends before. */
async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer | undefined> {
  const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position)
  return bytesRead === length ? buffer : undefined
}
