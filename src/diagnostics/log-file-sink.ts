import { appendFileSync, lstatSync, mkdirSync, readdirSync, type Stats, unlinkSync } from 'node:fs'
import path from 'node:path'
import { maskSecrets } from '../common/mask-secrets.ts'
import { escapeControls } from './escape-controls.ts'

export type LogLevel = 'error' | 'warn' | 'info' | 'debug'

interface LogFileSinkOptions {
  /** A file that has reached this size is followed by another one of the same day. */
  maxFileBytes: number
  /** For all files together; the oldest go first. */
  maxDirectoryBytes: number
  now?: () => Date
}

/** The file that is written to now, of the whole log or of the one with nothing but errors and warnings. */
interface Segment {
  number: number
  bytes: number
}

interface OwnedFile {
  file: string
  date: string
  error: boolean
  segment: number
  size: number
  mtimeMs: number
}

const VERBOSITY = new Map(['error', 'warn', 'info', 'debug'].map((level, rank) => [level, rank]))
const OWNED_NAME = /^kvr-(\d{4}-\d{2}-\d{2})(\.error)?(?:\.(\d+))?\.log$/
const REPORT_ID = /^desktop-\d{8}-[0-9a-f]{32}$/
const DAY_MS = 86_400_000

/** Whether a record of this level is written under this threshold; never when either is none of the four. */
export function shouldEmit(level: string, threshold: string): boolean {
  return VERBOSITY.has(level) && VERBOSITY.get(level)! <= (VERBOSITY.get(threshold) ?? -1)
}

export function isErrorType(level: string): boolean {
  return level === 'error' || level === 'warn'
}

export function logFileName(date: Date, error: boolean, segment: number): string {
  return nameOf(localDate(date), error, segment)
}

export function isDesktopLogFileName(name: string): boolean {
  return OWNED_NAME.test(name)
}

/**
 * The daily log files of the application, bounded in size and age. Every line is on disk when its call
 * returns, and no file stays open, so that people can delete them while the application runs.
 */
export class LogFileSink {
  readonly directory: string

  readonly #maxFileBytes: number
  readonly #maxDirectoryBytes: number
  readonly #now: () => Date
  #currentDate: string | undefined
  #full: Segment = { number: 0, bytes: 0 }
  #error: Segment = { number: 0, bytes: 0 }
  #directoryBytes = 0

  constructor(directory: string, { maxFileBytes, maxDirectoryBytes, now = () => new Date() }: LogFileSinkOptions) {
    if (!(maxFileBytes >= 2 && maxDirectoryBytes >= 1)) {
      throw new Error('kvr-plugin-desktop: log size limits must be positive')
    }
    const found = lookAt(directory)
    if (found?.isSymbolicLink()) throw new Error('kvr-plugin-desktop: refusing linked log directory')
    if (found && !found.isDirectory()) throw new Error('kvr-plugin-desktop: log path is not a directory')
    this.directory = directory
    this.#maxFileBytes = maxFileBytes
    this.#maxDirectoryBytes = maxDirectoryBytes
    this.#now = now
    this.#survey()
  }

  /** A failure, as of a full disk, reaches the caller. */
  write(level: LogLevel, line: string, reportId?: string): void {
    const masked = escapeControls(maskSecrets(line))
    this.#append(reportId && REPORT_ID.test(reportId) ? `${masked} reportId=${reportId}` : masked, isErrorType(level))
  }

  /** Only for what the application itself has put together: it isn't masked. */
  writeHeader(line: string): void {
    this.#append(line, false)
  }

  purgeOlderThan(days: number): void {
    const oldest = this.#now().getTime() - days * DAY_MS
    for (const { file, mtimeMs } of this.#ownedFiles()) if (mtimeMs < oldest) remove(file)
    this.#survey()
  }

  clear(): void {
    for (const { file } of this.#ownedFiles()) remove(file)
    this.close()
    this.#survey()
  }

  /** The next line looks for its file anew. */
  close(): void {
    this.#currentDate = undefined
  }

  enforceDirectoryCap(): void {
    const oldestFirst = this.#ownedFiles().sort((a, b) => a.mtimeMs - b.mtimeMs || a.segment - b.segment)
    let total = sizeOf(oldestFirst)
    for (const { file, size } of oldestFirst) {
      if (total <= this.#maxDirectoryBytes) break
      if (remove(file)) total -= size
    }
    this.#survey()
  }

  #append(line: string, alsoError: boolean): void {
    const date = localDate(this.#now())
    if (date !== this.#currentDate) this.#survey(date)
    const bytes = lineOf(line, this.#maxFileBytes)
    this.#appendTo(this.#full, date, false, bytes)
    if (alsoError) this.#appendTo(this.#error, date, true, bytes)
    if (this.#directoryBytes > this.#maxDirectoryBytes) this.enforceDirectoryCap()
  }

  #appendTo(used: Segment, date: string, error: boolean, bytes: Buffer): void {
    const fileOf = () => path.join(this.directory, nameOf(date, error, used.number))
    const next = () => {
      used.number += 1
      used.bytes = 0
    }
    if (used.bytes + bytes.length > this.#maxFileBytes) next()
    // Nothing is written through a link.
    while (lookAt(fileOf())?.isFile() === false) next()
    try {
      appendFileSync(fileOf(), bytes)
    } catch (cause) {
      const { code } = cause as NodeJS.ErrnoException
      // Many programs on Windows let nobody write into what they read.
      if (code === 'EBUSY') next()
      // Somebody has thrown the whole folder away.
      else if (code === 'ENOENT') mkdirSync(this.directory, { recursive: true })
      else throw cause
      appendFileSync(fileOf(), bytes)
    }
    used.bytes += bytes.length
    this.#directoryBytes += bytes.length
  }

  /** Measures what is there, and finds the newest files of the day, in which the log goes on. */
  #survey(date = this.#currentDate): void {
    mkdirSync(this.directory, { recursive: true })
    const files = this.#ownedFiles()
    this.#directoryBytes = sizeOf(files)
    const newest = (error: boolean): Segment => {
      const ofDay = files.filter((file) => file.date === date && file.error === error)
      const { segment, size } = ofDay.sort((a, b) => b.segment - a.segment)[0] ?? { segment: 0, size: 0 }
      return { number: segment, bytes: size }
    }
    this.#full = newest(false)
    this.#error = newest(true)
    this.#currentDate = date
  }

  #ownedFiles(): OwnedFile[] {
    return readdirSync(this.directory).flatMap((name) => {
      const parts = OWNED_NAME.exec(name)
      if (!parts) return []
      const file = path.join(this.directory, name)
      const found = lookAt(file)
      if (!found?.isFile()) return []
      const [, date = '', error, segment = 0] = parts
      return [{ file, date, error: !!error, segment: Number(segment), size: found.size, mtimeMs: found.mtimeMs }]
    })
  }
}

function localDate(date: Date): string {
  const two = (part: number) => String(part).padStart(2, '0')
  return `${String(date.getFullYear()).padStart(4, '0')}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}

function nameOf(date: string, error: boolean, segment: number): string {
  return `kvr-${date}${error ? '.error' : ''}${segment > 0 ? `.${segment}` : ''}.log`
}

/** The bytes of one line with its end, of which there are at most so many; no character is cut in two. */
function lineOf(line: string, maxBytes: number): Buffer {
  const bytes = Buffer.from(`${line}\n`)
  if (bytes.length <= maxBytes) return bytes
  let end = maxBytes - 1
  while ((bytes[end]! & 0xc0) === 0x80) end -= 1
  bytes[end] = 0x0a
  return bytes.subarray(0, end + 1)
}

function lookAt(file: string): Stats | undefined {
  return lstatSync(file, { throwIfNoEntry: false })
}

function remove(file: string): boolean {
  try {
    unlinkSync(file)
    return true
  } catch {
    return false
  }
}

function sizeOf(files: readonly OwnedFile[]): number {
  return files.reduce((total, { size }) => total + size, 0)
}
