import { randomBytes } from 'node:crypto'
import { constants, lstatSync, type Stats } from 'node:fs'
import { lstat, open, readdir, unlink } from 'node:fs/promises'
import path from 'node:path'
import { makePrivateFolder, replacePrivateFile } from '../../common/private-file.ts'
import { isMissing } from '../../common/regular-file.ts'
import { MAX_REPORT_BYTES, parseStoredException, REPORT_ID, type StoredExceptionReport } from './exception-report.ts'

const SALT = /^[0-9a-f]{64}$/
const REPORT_FILE = /^(desktop-[0-9a-f]{64})\.json$/
/** What a write that was broken off has left. */
const LEFTOVER = /^\.?desktop-[0-9a-f]{64}(?:\.json\.\d+)?\.[0-9a-f-]{36}\.tmp$/

/** Keeps each report in a file of its own, in a private folder. Its callers use it one at a time. */
export class FileExceptionReportStorage {
  readonly #directory: string

  constructor(directory: string) {
    this.#directory = directory
  }

  /** Random, and the same for as long as the folder lasts. */
  async salt(): Promise<string> {
    this.#directoryReady()
    const file = path.join(this.#directory, 'installation-salt')
    if (!lstatSync(file, { throwIfNoEntry: false })) await replacePrivateFile(file, randomBytes(32).toString('hex'))
    const salt = await read(file, 64)
    if (!SALT.test(salt)) throw new Error('invalid report salt')
    return salt
  }

  /** Brings the reports that can be read, and removes the others. */
  async load(): Promise<{ salt: string; entries: StoredExceptionReport[] }> {
    const salt = await this.salt()
    const entries: StoredExceptionReport[] = []
    for (const name of await readdir(this.#directory)) {
      const file = path.join(this.#directory, name)
      const id = REPORT_FILE.exec(name)?.[1]
      const report = id && (await readReport(file).catch(() => undefined))
      if (report && report.id === id) entries.push(report)
      else if (id || LEFTOVER.test(name)) await removeFile(file).catch(() => undefined)
    }
    return { salt, entries }
  }

  async put(report: StoredExceptionReport): Promise<void> {
    this.#directoryReady()
    const file = this.#path(report.id)
    const text = JSON.stringify(report)
    if (Buffer.byteLength(text) > MAX_REPORT_BYTES) throw new Error('report too large')
    await replacePrivateFile(file, text)
  }

  async remove(id: string): Promise<void> {
    this.#directoryReady()
    await removeFile(this.#path(id))
  }

  #directoryReady(): void {
    makePrivateFolder(this.#directory, 'unsafe report directory')
  }

  #path(id: string): string {
    if (!REPORT_ID.test(id)) throw new Error('invalid report identifier')
    return path.join(this.#directory, `${id}.json`)
  }
}

async function readReport(file: string): Promise<StoredExceptionReport | undefined> {
  return parseStoredException(JSON.parse(await read(file, MAX_REPORT_BYTES)))
}

/** Only a file that has no other name, and that no other program exchanges meanwhile. */
async function read(file: string, limit: number): Promise<string> {
  const isSafe = (found: Stats) => found.isFile() && found.nlink === 1 && found.size <= limit
  const seen = await lstat(file)
  if (!isSafe(seen)) throw new Error('unsafe report file')
  // Windows has no such flag.
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    const opened = await handle.stat()
    if (!isSafe(opened) || opened.dev !== seen.dev || opened.ino !== seen.ino) throw new Error('report file changed')
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(limit + 1), 0, limit + 1, 0)
    if (bytesRead > limit) throw new Error('report too large')
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await handle.close()
  }
}

async function removeFile(file: string): Promise<void> {
  try {
    if ((await lstat(file)).isFile()) await unlink(file)
  } catch (error) {
    if (!isMissing(error)) throw error
  }
}
