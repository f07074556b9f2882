/*
 * Appends batches of lines to the current file and moves on to a new one when the local day
 * changes or the batch would not fit. Moving on closes the old file, checks the folder, deletes
 * old files to make room and creates the next, in that order. Calls must not overlap, since they
 * share one current segment without a lock; the interaction log awaits each append before the
 * next. Errors go to the caller.
 */
import type { Stats } from 'node:fs'
import { type FileHandle, lstat, open, readdir, unlink } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { makePrivateFolder, PRIVATE_FILE } from '../common/private-file.ts'
import { isDesktopLogFileName, logFileName } from './log-file-sink.ts'

const SEGMENT_BYTES = 64 * 1024
const DIRECTORY_BYTES = 512 * 1024
const MAX_FILES = 64
const MAX_AGE_MS = 7 * 86_400_000
const RETRY_MS = 25

/** The system has no room for one more open file just now. */
const PASSING = ['EBUSY', 'EMFILE', 'ENFILE', 'EAGAIN']
const IN_USE = ['EPERM', 'EBUSY', 'EACCES']

interface Segment {
  file: FileHandle
  day: string
  bytes: number
}

/** Small files of lines, bounded in number, size and age. None is ever opened again. */
export class InteractionSegments {
  readonly #directory: string
  #segment: Segment | undefined

  constructor(directory: string) {
    this.#directory = directory
  }

  async append(lines: readonly string[]): Promise<void> {
    const bytes = Buffer.from(lines.join(''))
    const now = new Date()
    if (this.#segment?.day !== dayOf(now) || this.#segment.bytes + bytes.length > SEGMENT_BYTES) {
      // One more try after a short pause, for errors that may pass; a second failure goes to the
      // caller. Starting over is possible because `rotate` sets the segment only as its last step.
      await this.rotate(now).catch(async (error) => {
        if (!PASSING.includes(error.code)) throw error
        await pause(RETRY_MS)
        await this.rotate(now)
      })
    }
    const segment = this.#segment!
    await segment.file.appendFile(bytes)
    segment.bytes += bytes.length
  }

  async rotate(now: Date): Promise<void> {
    await this.close()
    makePrivateFolder(this.#directory, 'Invalid interaction directory')
    await this.#makeRoom()
    this.#segment = { file: await this.#create(now), day: dayOf(now), bytes: 0 }
  }

  async close(): Promise<void> {
    const segment = this.#segment
    // Cleared before the wait, so that even a failing close leaves no segment that a later append
    // could use.
    this.#segment = undefined
    await segment?.file.close()
  }

  async #makeRoom(): Promise<void> {
    const files = await this.#files()
    let count = files.length
    // Starts with a whole segment for the file to come: the existing ones may hold at most 524,288
    // - 65,536 = 458,752 bytes.
    let bytes = files.reduce((total, { size }) => total + size, SEGMENT_BYTES)
    const isFull = () => count >= MAX_FILES || bytes > DIRECTORY_BYTES
    const oldest = Date.now() - MAX_AGE_MS
    for (const { file, size, mtimeMs } of files) {
      if (!isFull() && mtimeMs > oldest) return
      try {
        await unlink(file)
      } catch (error) {
        const { code = '' } = error as NodeJS.ErrnoException
        // A file that can't be deleted still counts, and a younger one has to go in its place. One
        // that is already gone counts as freed.
        if (IN_USE.includes(code)) continue
        if (code !== 'ENOENT') throw error
      }
      count -= 1
      bytes -= size
    }
    if (isFull()) throw new Error('Interaction directory is full')
  }

  /** Oldest first. */
  async #files() {
    const names = (await readdir(this.#directory)).filter(isDesktopLogFileName)
    const found = await Promise.all(
      names.map(async (name) => {
        const file = path.join(this.#directory, name)
        const stats: Stats | undefined = await lstat(file).catch(() => undefined)
        return stats?.isFile() ? [{ file, size: stats.size, mtimeMs: stats.mtimeMs }] : []
      }),
    )
    return found.flat().sort((a, b) => a.mtimeMs - b.mtimeMs)
  }

  async #create(now: Date): Promise<FileHandle> {
    // `ax` fails on any existing name, a link included, so nothing is overwritten or followed; the
    // next number is tried instead.
    for (let number = now.getTime(); ; number += 1) {
      try {
        return await open(path.join(this.#directory, logFileName(now, false, number)), 'ax', PRIVATE_FILE)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      }
    }
  }
}

function dayOf(date: Date): string {
  return date.toDateString()
}
