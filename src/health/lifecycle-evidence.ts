import {
  closeSync,
  constants,
  fstatSync,
  ftruncateSync,
  lstatSync,
  openSync,
  readFileSync,
  readSync,
  type Stats,
  unlinkSync,
  writeSync,
} from 'node:fs'
import path from 'node:path'
import { makePrivateFolder, PRIVATE_FILE } from '../common/private-file.ts'

const MAX_LINE_BYTES = 8192
const MAX_FILE_BYTES = 256 * 1024
const LINE_FEED = 0x0a
/** Windows has no such flag. */
const NO_LINK = constants.O_NOFOLLOW ?? 0

/**
 * A file of lines about one run, of which only the newest have room. The next run replaces it; this one then
 * notices that another line stands first, and never writes into it.
 */
export class LifecycleEvidence {
  readonly #file: string
  readonly #first: Buffer
  readonly #descriptor: number

  /** Stays open for as long as the process lives. */
  constructor(file: string, firstLine: string) {
    this.#file = file
    this.#first = bytesOf(firstLine)
    makePrivateFolder(path.dirname(file), 'kvr-plugin-desktop: lifecycle evidence needs a folder of its own')
    const former = lstatSync(file, { throwIfNoEntry: false })
    if (former) {
      assertOwnFile(former)
      unlinkSync(file)
    }
    const { O_RDWR, O_APPEND, O_CREAT, O_EXCL } = constants
    this.#descriptor = openSync(file, O_RDWR | O_APPEND | O_CREAT | O_EXCL | NO_LINK, PRIVATE_FILE)
    this.#put(this.#first)
  }

  append(text: string): void {
    const line = bytesOf(text)
    this.#assertOwned()
    const { size } = fstatSync(this.#descriptor)
    if (size + line.length <= MAX_FILE_BYTES) {
      this.#put(line)
      return
    }
    const room = MAX_FILE_BYTES - this.#first.length - line.length
    const newest = readFileSync(this.#file).subarray(this.#first.length).subarray(-room)
    const kept = newest.subarray(newest.indexOf(LINE_FEED) + 1 || newest.length)
    this.#assertOwned()
    ftruncateSync(this.#descriptor, 0)
    this.#put(Buffer.concat([this.#first, kept, line]))
  }

  #put(bytes: Buffer): void {
    if (writeSync(this.#descriptor, bytes) !== bytes.length) {
      throw new Error('kvr-plugin-desktop: lifecycle evidence was cut short')
    }
  }

  /** The file that stands there now is the one that this run has made. */
  #assertOwned(): void {
    const own = fstatSync(this.#descriptor)
    const found = lstatSync(this.#file)
    assertOwnFile(own)
    assertOwnFile(found)
    const sameFile = !own.ino || !found.ino || own.ino === found.ino
    if (!sameFile || !this.#isFirstIn(this.#descriptor)) throw new Error(REPLACED)
    const other = openSync(this.#file, constants.O_RDONLY | NO_LINK)
    try {
      if (!this.#isFirstIn(other)) throw new Error(REPLACED)
    } finally {
      closeSync(other)
    }
  }

  #isFirstIn(descriptor: number): boolean {
    const start = Buffer.alloc(this.#first.length)
    readSync(descriptor, start, 0, start.length, 0)
    return start.equals(this.#first)
  }
}

const REPLACED = 'kvr-plugin-desktop: lifecycle evidence belongs to another run'

function bytesOf(text: string): Buffer {
  const bytes = Buffer.from(`${text}\n`)
  if (bytes.length > MAX_LINE_BYTES) throw new Error('kvr-plugin-desktop: lifecycle event is too long')
  return bytes
}

function assertOwnFile(found: Stats): void {
  if (!found.isFile() || found.nlink > 1)
    throw new Error('kvr-plugin-desktop: lifecycle evidence is no file of its own')
}
