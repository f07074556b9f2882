/** A field whose value has begun. Offsets count from the start of the whole text; an `end` of -1 has not come yet. */
export type Entry = StringEntry | ValueEntry

export interface StringEntry {
  kind: 'string'
  start: number
  end: number
  /** What has come so far holds escapes, or what should have been one. */
  needsDecoding: boolean
  /** Where the first bad escape stands, once a read has come to it. */
  invalidAt?: number
}

export interface ValueEntry {
  kind: 'value'
  start: number
  end: number
  parsed?: unknown
  isParsed?: boolean
  invalid?: boolean
}

type Mode =
  | 'root'
  | 'key-or-end'
  | 'key-only'
  | 'key'
  | 'colon'
  | 'value'
  | 'string'
  | 'scalar'
  | 'nested'
  | 'comma-or-end'
  | 'closed'
  | 'invalid'

const CONTENT_ESCAPE = /[\\\u0000-\u001f]/

/** Finds the fields of a JSON object in a text that comes in pieces. Each character is looked at once. */
export class ArgumentScanner {
  chunks: string[] = []
  size = 0
  consumed = 0
  /** Where the text stopped being an object. */
  invalidAt: number | undefined
  readonly entries = new Map<string, Entry>()
  readonly order: string[] = []

  /** The offset behind each chunk. */
  #ends: number[] = []
  #mode: Mode = 'root'
  /** A backslash counts for the next character. */
  #escape = false
  #keyStart = 0
  #keyEscaped = false
  #key = ''
  #current: Entry | undefined
  #nestedEnds: string[] = []
  #nestedInString = false

  get isClosed(): boolean {
    return this.#mode === 'closed' || this.#mode === 'invalid'
  }

  append(fragment: string): void {
    if (!fragment) return
    this.size += fragment.length
    this.chunks.push(fragment)
    this.#ends.push(this.size)
  }

  /** Puts the same text in one piece. */
  join(text: string): void {
    this.chunks = text ? [text] : []
    this.#ends = text ? [text.length] : []
  }

  /** The chunk that holds the offset, or their number behind the last one. */
  chunkAt(offset: number): number {
    let low = 0
    let high = this.#ends.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.#ends[middle]! > offset) high = middle
      else low = middle + 1
    }
    return low
  }

  startOf(index: number): number {
    return index ? this.#ends[index - 1]! : 0
  }

  slice(start: number, end: number): string {
    const parts: string[] = []
    for (let index = this.chunkAt(start); start < end && index < this.chunks.length; index += 1) {
      const offset = this.startOf(index)
      if (offset >= end) break
      parts.push(this.chunks[index]!.slice(Math.max(0, start - offset), end - offset))
    }
    return parts.join('')
  }

  scan(): void {
    if (this.consumed === this.size) return
    for (let index = this.chunkAt(this.consumed); index < this.chunks.length; index += 1) {
      const chunk = this.chunks[index]!
      const start = this.startOf(index)
      let at = this.consumed - start
      while (at < chunk.length) {
        if (this.invalidAt !== undefined) return
        if (this.#mode === 'string' || this.#nestedInString) at = this.#stringBoundary(chunk, at)
        if (at < chunk.length) {
          this.#step(chunk[at]!, start + at)
          at += 1
        }
        this.consumed = start + at
      }
    }
  }

  /** The next quote that ends a string, or the chunk's end. */
  #stringBoundary(chunk: string, from: number): number {
    for (let start = from; ; ) {
      const quote = chunk.indexOf('"', start)
      const end = quote < 0 ? chunk.length : quote
      const current = this.#current
      if (current?.kind === 'string' && !current.needsDecoding)
        current.needsDecoding = CONTENT_ESCAPE.test(chunk.slice(start, end))
      let first = end
      while (first > start && chunk[first - 1] === '\\') first -= 1
      const isOdd = (end - first) % 2 === 1
      const isEscaped = first === start && this.#escape ? !isOdd : isOdd
      this.#escape = quote < 0 && isEscaped
      if (quote < 0 || !isEscaped) return end
      start = quote + 1
    }
  }

  #step(char: string, offset: number): void {
    this.#mode = this.#modeAfter(char, offset)
    if (this.#mode !== 'invalid') return
    this.invalidAt = offset
    this.#current = undefined
  }

  #modeAfter(char: string, offset: number): Mode {
    const mode = this.#mode
    if (mode === 'key') return this.#readKey(char, offset)
    if (isWhitespace(char)) return mode === 'scalar' ? this.#endValue(offset, 'comma-or-end') : mode
    switch (mode) {
      case 'root':
        return char === '{' ? 'key-or-end' : 'invalid'
      case 'key-or-end':
      case 'key-only':
        if (char === '"') return this.#beginKey(offset + 1)
        return char === '}' && mode === 'key-or-end' ? 'closed' : 'invalid'
      case 'colon':
        return char === ':' ? 'value' : 'invalid'
      case 'value':
        return this.#beginValue(char, offset)
      case 'string':
        return this.#endValue(offset, 'comma-or-end')
      case 'scalar':
        if (char === ',') return this.#endValue(offset, 'key-only')
        return char === '}' ? this.#endValue(offset, 'closed') : mode
      case 'nested':
        return this.#readNested(char, offset)
      case 'comma-or-end':
        if (char === ',') return 'key-only'
        return char === '}' ? 'closed' : 'invalid'
      default:
        return 'invalid'
    }
  }

  #beginKey(offset: number): Mode {
    this.#keyStart = offset
    this.#keyEscaped = false
    this.#escape = false
    return 'key'
  }

  #readKey(char: string, offset: number): Mode {
    if (char < ' ') return 'invalid'
    if (this.#escape) this.#escape = false
    else if (char === '\\') {
      this.#escape = true
      this.#keyEscaped = true
    } else if (char === '"') {
      const raw = this.slice(this.#keyStart, offset)
      const key = this.#keyEscaped ? parseString(raw) : raw
      if (key === undefined) return 'invalid'
      this.#key = key
      return 'colon'
    }
    return 'key'
  }

  #beginValue(char: string, offset: number): Mode {
    if ('},:]'.includes(char)) return 'invalid'
    this.#escape = false
    if (char === '"') return this.#open({ kind: 'string', start: offset + 1, end: -1, needsDecoding: false }, 'string')
    const entry: ValueEntry = { kind: 'value', start: offset, end: -1 }
    if (char !== '{' && char !== '[') return this.#open(entry, 'scalar')
    this.#nestedEnds = [closerOf(char)]
    return this.#open(entry, 'nested')
  }

  /** A key that comes again has its last value and its first place. */
  #open(entry: Entry, mode: Mode): Mode {
    if (!this.entries.has(this.#key)) this.order.push(this.#key)
    this.entries.set(this.#key, entry)
    this.#current = entry
    return mode
  }

  #readNested(char: string, offset: number): Mode {
    if (char === '"') this.#nestedInString = !this.#nestedInString
    else if (char === '{' || char === '[') this.#nestedEnds.push(closerOf(char))
    else if (char === '}' || char === ']') {
      if (this.#nestedEnds.pop() !== char) return 'invalid'
      if (!this.#nestedEnds.length) return this.#endValue(offset + 1, 'comma-or-end')
    }
    return 'nested'
  }

  #endValue(end: number, mode: Mode): Mode {
    this.#current!.end = end
    this.#current = undefined
    return mode
  }
}

/** What stands between the quotes of a JSON string; nothing when it is none. */
export function parseString(raw: string): string | undefined {
  try {
    return JSON.parse(`"${raw}"`)
  } catch {
    return undefined
  }
}

function closerOf(bracket: '{' | '['): string {
  return bracket === '{' ? '}' : ']'
}

function isWhitespace(char: string): boolean {
  return char === ' ' || char === '\n' || char === '\r' || char === '\t'
}
