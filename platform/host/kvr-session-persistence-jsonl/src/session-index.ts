import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { SessionInfo } from '@kestrove-ai/kvr-session'
import type { Logger } from '@kestrove-ai/ravlin'
import { AddedLines, syncFolder, WriteQueue } from 'durable-files'

const MARK = '.opened'

/** A session as it was found last. */
export interface Listed {
  folder: string
  bytes: number
  info: SessionInfo
}

/**
 * What a host knew of the sessions when it stopped, so that the next one reads no log for it. A session
 * that somebody opens is marked until it is noted how it ended, which a host that dies never does.
 *
 * One that ends is added to the list: there may be tens of thousands of others.
 */
export class SessionIndex {
  readonly #root: string
  readonly #file: string
  readonly #added: AddedLines
  readonly #logger: Logger
  #waiting: Listed[] = []
  #adding: Promise<void> | undefined
  readonly #writes = new WriteQueue()

  constructor(root: string, logger: Logger) {
    this.#root = root
    this.#file = path.join(root, 'index.json')
    this.#added = new AddedLines(this.#file)
    this.#logger = logger
  }

  /** The sessions that nobody has opened since; nothing when there is no list. */
  async read(): Promise<Map<string, Listed> | undefined> {
    let stored: object
    let added: unknown[]
    try {
      const text = await readFile(this.#file, 'utf8')
      stored = JSON.parse(text)
      added = this.#added.read(text)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code !== 'ENOENT') this.#logger.warn(`${this.#file} is of no use, so every log is read again:`, error)
      return undefined
    }
    const known = new Map<string, Listed>()
    const entries = Object.entries(stored)
    for (const [id, entry] of entries) if (isListed(entry) && entry.info.header.id === id) known.set(id, entry)
    const damaged = entries.length - known.size
    if (damaged) this.#logger.warn(`${this.#file}: ${damaged} entries are damaged, and their logs are read again`)
    for (const entry of added) if (isListed(entry)) known.set(entry.info.header.id, entry)
    for (const id of await this.opened()) known.delete(id)
    return known
  }

  /** Replaces the list. */
  write(known: ReadonlyMap<string, Listed>): Promise<void> {
    return this.#writes.run(async () => {
      const text = JSON.stringify(Object.fromEntries(known))
      await writeFileAtomic(this.#file, text, { mode: 0o600, dirMode: 0o700 })
      await this.#added.begin(text)
    })
  }

  /** Those that come while others are written are written together. */
  add(listed: Listed): Promise<void> {
    this.#waiting.push(listed)
    this.#adding ??= this.#writes.run(async () => {
      const added = this.#waiting
      this.#waiting = []
      this.#adding = undefined
      await this.#added.add(added)
    })
    return this.#adding
  }

  /** Whether so much was added that the list is worth writing anew. */
  isLong(size: number): boolean {
    return this.#added.count > size / 10
  }

  async opened(): Promise<string[]> {
    const names = await readdir(this.#root).catch(() => [])
    return names.filter((name) => name.endsWith(MARK)).map((name) => name.slice(0, -MARK.length))
  }

  async mark(id: string): Promise<void> {
    try {
      await writeFile(this.#markOf(id), '', { mode: 0o600 })
      // Somebody waits for the conversation, and nobody types as fast as a disk.
      void syncFolder(this.#root).catch(() => undefined)
    } catch (error) {
      // A full disk must not keep anybody from reading a conversation.
      this.#logger.warn(`the list may show session ${id} as it was before:`, error)
    }
  }

  async unmark(id: string): Promise<void> {
    await rm(this.#markOf(id), { force: true, maxRetries: 5 })
  }

  #markOf(id: string): string {
    return path.join(this.#root, id + MARK)
  }
}

/** By hand: there may be thousands of entries, and the first list of a start waits for them. */
function isListed(entry: any): entry is Listed {
  const { folder, bytes, info } = entry ?? {}
  const { header, title, blank, updatedAt, projections } = info ?? {}
  const isText = (value: unknown) => typeof value === 'string'
  const isHeader = isText(header?.id) && (header.cwd === undefined || isText(header.cwd))
  const isInfo = (title === null || isText(title)) && typeof blank === 'boolean' && Number.isFinite(updatedAt)
  return isText(folder) && Number.isFinite(bytes) && isHeader && isInfo && typeof (projections ?? {}) === 'object'
}
