import { appendFile, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { syncFolder, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { SessionInfo } from '@kestrove-ai/kvr-session'
import type { Logger } from '@kestrove-ai/ravlin'
import { parseLine } from './stored-log.ts'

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
 * The list is one file, and what has ended since it was written is added to another one, line by line.
 */
export class SessionIndex {
  readonly #root: string
  readonly #file: string
  readonly #added: string
  readonly #logger: Logger
  /** Lines of the second file. */
  #count = 0
  #waiting: string[] = []
  #adding: Promise<void> | undefined
  #writing: Promise<unknown> = Promise.resolve()

  constructor(root: string, logger: Logger) {
    this.#root = root
    this.#file = path.join(root, 'index.json')
    this.#added = path.join(root, 'index-added.jsonl')
    this.#logger = logger
  }

  /** The sessions that nobody has opened since; nothing when there is no list. */
  async read(): Promise<Map<string, Listed> | undefined> {
    let stored: object
    try {
      stored = JSON.parse(await readFile(this.#file, 'utf8'))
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
    for (const entry of await this.#readAdded()) known.set(entry.info.header.id, entry)
    for (const id of await this.opened()) known.delete(id)
    return known
  }

  /** Replaces the list. */
  write(known: ReadonlyMap<string, Listed>): Promise<void> {
    return this.#inTurn(async () => {
      const text = JSON.stringify(Object.fromEntries(known))
      await writeFileAtomic(this.#file, text, { mode: 0o600, dirMode: 0o700 })
      await rm(this.#added, { force: true })
      this.#count = 0
    })
  }

  /** Those that come while others are written are written together. */
  add(listed: Listed): Promise<void> {
    this.#waiting.push(JSON.stringify(listed))
    this.#adding ??= this.#inTurn(async () => {
      const lines = this.#waiting
      this.#waiting = []
      this.#adding = undefined
      // What a crash has left of the last line must not take the next one with it.
      await appendFile(this.#added, lines.map((line) => `\n${line}`).join(''), { mode: 0o600, flush: true })
      this.#count += lines.length
    })
    return this.#adding
  }

  /** Whether so much was added that the list is worth writing anew. */
  isLong(size: number): boolean {
    return this.#count > size / 10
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
    await rm(this.#markOf(id), { force: true })
  }

  async #readAdded(): Promise<Listed[]> {
    try {
      // Of a former list, when a host died before it could remove it.
      if ((await stat(this.#added)).mtimeMs < (await stat(this.#file)).mtimeMs) return []
      const lines = (await readFile(this.#added, 'utf8')).split('\n').filter(Boolean)
      this.#count = lines.length
      return lines.flatMap((line) => {
        const entry = parseLine(line)
        return isListed(entry) ? [entry] : []
      })
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') this.#logger.warn(`${this.#added} is of no use:`, error)
      return []
    }
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    const done = this.#writing.then(work)
    this.#writing = done.catch(() => undefined)
    return done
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
