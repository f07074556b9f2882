import { randomUUID } from 'node:crypto'
import type { DocumentContent, DocumentUnit } from './document-content.ts'

const MAX_BYTES = 64 * 1024 * 1024
const MAX_AGE_MS = 15 * 60_000
/** Documents that a session has read to their end. */
const MAX_READ = 4
const REPLY_UNITS = 50
const REPLY_CHARACTERS = 24_000

/** Which document, as it was when, and for whom. */
export interface CacheKey {
  owner: object
  target: string
  version: string
}

export interface CachedDocument extends CacheKey {
  id: string
  content: DocumentContent
  bytes: number
  touched: number
  /** The places of the units that some reply has returned. */
  delivered: Set<number>
}

/** What documents say, until their readers have had it all. */
export class DocumentCache {
  /** The one whose use lies back furthest comes first. */
  readonly #documents = new Map<string, CachedDocument>()
  readonly #now: () => number

  constructor(now = Date.now) {
    this.#now = now
  }

  find(key: CacheKey): CachedDocument | undefined {
    return [...this.#documents.values()].find((document) => isSame(document, key))
  }

  /** Where a cursor goes on. */
  resume(cursor: string, key: CacheKey): { document: CachedDocument; position: number } {
    const [, id = '', digits] = /^([0-9a-f-]{36}):(\d+)$/.exec(cursor) ?? []
    const document = this.#documents.get(id)
    const position = Number(digits)
    if (document && isSame(document, key) && position < document.content.units.length) return { document, position }
    throw new Error('DOCUMENT_CURSOR_EXPIRED: source changed or cache expired; restart without cursor')
  }

  add(key: CacheKey, content: DocumentContent): CachedDocument {
    const id = randomUUID()
    const bytes = Buffer.byteLength(JSON.stringify(content))
    const document = { ...key, id, content, bytes, touched: this.#now(), delivered: new Set<number>() }
    this.#documents.set(id, document)
    this.prune()
    if (this.#size() <= MAX_BYTES) return document
    this.#documents.delete(id)
    throw new Error(
      'DOCUMENT_CACHE_FULL: unfinished documents fill the 64 MiB cache; finish their cursors before opening more',
    )
  }

  /** As many units as one reply holds, and the cursor for the next. */
  deliver(document: CachedDocument, position: number): { units: DocumentUnit[]; nextCursor: string | null } {
    document.touched = this.#now()
    this.#documents.delete(document.id)
    this.#documents.set(document.id, document)
    const { units } = document.content
    let next = position
    let characters = 0
    while (next < units.length && next - position < REPLY_UNITS) {
      characters += units[next]!.text.length
      if (characters > REPLY_CHARACTERS && next > position) break
      document.delivered.add(next)
      next += 1
    }
    return { units: units.slice(position, next), nextCursor: next < units.length ? `${document.id}:${next}` : null }
  }

  /** What has been read to its end goes first; what has not only goes when its agent doesn't come back for it. */
  prune(): void {
    const oldest = this.#now() - MAX_AGE_MS
    for (const { id, touched } of this.#documents.values()) if (touched < oldest) this.#documents.delete(id)
    const read = [...this.#documents.values()].filter(
      ({ delivered, content }) => delivered.size === content.units.length,
    )
    const left = new Set(read)
    for (const document of read) {
      const ofOwner = [...left].filter(({ owner }) => owner === document.owner)
      if (ofOwner.length <= MAX_READ && this.#size() <= MAX_BYTES) continue
      this.#documents.delete(document.id)
      left.delete(document)
    }
  }

  forget(owner: object): void {
    for (const document of this.#documents.values()) if (document.owner === owner) this.#documents.delete(document.id)
  }

  clear(): void {
    this.#documents.clear()
  }

  #size(): number {
    return this.#documents.values().reduce((sum, { bytes }) => sum + bytes, 0)
  }
}

function isSame(document: CacheKey, { owner, target, version }: CacheKey): boolean {
  return document.owner === owner && document.target === target && document.version === version
}
