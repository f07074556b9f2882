import { ArgumentScanner } from './argument-scanner.ts'
import { ArgumentStrings } from './argument-strings.ts'

/** A question that was asked, kept to tell when its answer changes. */
interface RecordedRead {
  /** Asked after the others, which may find out that a value is bad. */
  isCompletion: boolean
  answer: () => unknown
  last: unknown
}

/**
 * The arguments of a tool call, a JSON object, while their text still comes. Whatever is asked of them
 * costs only what has come since.
 */
export class PartialArguments {
  static readonly EMPTY: PartialArguments = PartialArguments.fromObject({})

  /** What was parsed already, in place of a text. */
  readonly object?: Readonly<Record<string, unknown>>
  /** No more text comes. */
  sealed = false
  readonly #scanner = new ArgumentScanner()
  readonly #strings = new ArgumentStrings(this.#scanner)
  readonly #reads = new Map<string, RecordedRead>()
  #foundInvalid = false

  constructor(object?: Readonly<Record<string, unknown>>) {
    this.object = object
    this.sealed = object !== undefined
  }

  static fromText(text: string): PartialArguments {
    const view = new PartialArguments()
    view.append(text)
    view.sealed = true
    return view
  }

  static fromObject(value: unknown): PartialArguments {
    const isObject = typeof value === 'object' && value !== null && !Array.isArray(value)
    return new PartialArguments(isObject ? (value as Record<string, unknown>) : {})
  }

  get chunks(): readonly string[] {
    return this.#scanner.chunks
  }

  get isSealed(): boolean {
    return this.sealed
  }

  get invalid(): boolean {
    this.#scanner.scan()
    return this.#scanner.invalidAt !== undefined || this.#strings.foundInvalid || this.#foundInvalid
  }

  append(fragment: string): void {
    if (this.sealed) throw new Error('PartialArguments: cannot append to a sealed view')
    this.#scanner.append(fragment)
  }

  /** Ends the stream with its whole text, and answers the view to go on with. */
  settle(text: string): PartialArguments {
    if (this.object || text.length !== this.#scanner.size || !this.#isText(text)) return PartialArguments.fromText(text)
    this.#scanner.join(text)
    this.sealed = true
    return this
  }

  /** Whether something that was asked before has another answer now. */
  refresh(): boolean {
    if (!this.#reads.size) return false
    this.#scanner.scan()
    const reads = [...this.#reads.values()]
    const ordered = [...reads.filter((read) => !read.isCompletion), ...reads.filter((read) => read.isCompletion)]
    let changed = false
    for (const read of ordered) {
      const answer = read.answer()
      changed ||= !Object.is(answer, read.last)
      read.last = answer
    }
    if (this.sealed) this.#reads.clear()
    return changed
  }

  closed(): boolean {
    return this.#remember('closed', '', () => this.closedNow())
  }

  keys(): readonly string[] {
    return this.#remember(
      'keys',
      '',
      () => this.keysNow(),
      (keys) => keys.length,
    )
  }

  has(key: string): boolean {
    return this.#remember('has', key, () => this.hasNow(key))
  }

  complete(key: string): boolean {
    return this.#remember('complete', key, () => this.completeNow(key))
  }

  /** With a step, only every so many characters count as a change. */
  stringLength(key: string, { step = 1, offset = 0 }: { step?: number; offset?: number } = {}): number | undefined {
    const size = Math.max(1, Math.trunc(step))
    return this.#remember(
      `length:${size}:${offset}`,
      key,
      () => this.lengthNow(key),
      (length) => (length === undefined ? undefined : Math.ceil((length + offset) / size)),
    )
  }

  stringExceeds(key: string, maxLength: number): boolean {
    const limit = Math.max(0, Math.trunc(maxLength))
    return this.#remember(`exceeds:${limit}`, key, () => (this.lengthNow(key, limit + 1) ?? 0) > limit)
  }

  text(key: string): string | undefined {
    return this.#remember('text', key, () => this.textNow(key))
  }

  textPrefix(key: string, maxLength: number): string | undefined {
    const limit = Math.max(1, Math.trunc(maxLength))
    return this.#remember(`prefix:${limit}`, key, () => this.textPrefixNow(key, limit))
  }

  value(key: string): unknown {
    return this.#remember('value', key, () => this.valueNow(key))
  }

  closedNow(): boolean {
    this.#scanner.scan()
    return this.sealed || this.#scanner.isClosed
  }

  /** The keys whose values have begun, in that order. */
  keysNow(): readonly string[] {
    this.#scanner.scan()
    return this.object ? Object.keys(this.object) : this.#scanner.order
  }

  hasNow(key: string): boolean {
    return this.object ? Object.hasOwn(this.object, key) : this.#entry(key) !== undefined
  }

  completeNow(key: string): boolean {
    if (this.object) return Object.hasOwn(this.object, key)
    const entry = this.#entry(key)
    if (!entry || entry.end < 0) return false
    return entry.kind === 'string' ? entry.invalidAt === undefined : !entry.invalid
  }

  lengthNow(key: string, limit = Number.POSITIVE_INFINITY): number | undefined {
    if (this.object) return this.#ownText(key)?.length
    const entry = this.#entry(key)
    return entry?.kind === 'string' ? this.#strings.length(entry, limit) : undefined
  }

  textNow(key: string): string | undefined {
    if (this.object) return this.#ownText(key)
    const entry = this.#entry(key)
    return entry?.kind === 'string' ? this.#strings.text(entry) : undefined
  }

  textPrefixNow(key: string, maxLength: number): string | undefined {
    if (this.object) return this.#ownText(key)?.slice(0, maxLength)
    const entry = this.#entry(key)
    return entry?.kind === 'string' ? this.#strings.prefix(entry, maxLength) : undefined
  }

  /** A value that is no string, once it is whole; the same object each time. */
  valueNow(key: string): unknown {
    if (this.object) return this.hasNow(key) && this.#ownText(key) === undefined ? this.object[key] : undefined
    const entry = this.#entry(key)
    if (entry?.kind !== 'value' || entry.end < 0 || entry.invalid) return undefined
    if (!entry.isParsed) {
      try {
        entry.parsed = JSON.parse(this.#scanner.slice(entry.start, entry.end))
        entry.isParsed = true
      } catch {
        entry.invalid = true
        this.#foundInvalid = true
      }
    }
    return entry.parsed
  }

  #entry(key: string) {
    this.#scanner.scan()
    return this.#scanner.entries.get(key)
  }

  #ownText(key: string): string | undefined {
    const value = Object.hasOwn(this.object!, key) ? this.object![key] : undefined
    return typeof value === 'string' ? value : undefined
  }

  #isText(text: string): boolean {
    let offset = 0
    return this.#scanner.chunks.every((chunk) => {
      const isThere = text.startsWith(chunk, offset)
      offset += chunk.length
      return isThere
    })
  }

  /** `compare` makes of the answer what has to differ to count as a change. */
  #remember<T>(kind: string, key: string, read: () => T, compare: (answer: T) => unknown = (same) => same): T {
    const answer = read()
    const id = `${kind}/${key}`
    if (!this.sealed && !this.#reads.has(id))
      this.#reads.set(id, { isCompletion: kind === 'complete', answer: () => compare(read()), last: compare(answer) })
    return answer
  }
}
