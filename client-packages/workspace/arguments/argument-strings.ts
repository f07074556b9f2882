import { type ArgumentScanner, parseString, type StringEntry } from './argument-scanner.ts'

/** How far a string has been read. */
interface Cursor {
  at: number
  length: number
  text: string
}

interface Cursors {
  length?: Cursor
  text?: Cursor
  prefixes: Map<number, Cursor>
}

const SIMPLE_ESCAPES: Readonly<Record<string, string>> = {
  '"': '"',
  '\\': '\\',
  '/': '/',
  b: '\b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
}

/** Reads strings that may still be coming, each kind of read from where it stopped. */
export class ArgumentStrings {
  /** Some read has come to something that is no escape. */
  foundInvalid = false
  readonly #scanner: ArgumentScanner
  readonly #cursors = new WeakMap<StringEntry, Cursors>()

  constructor(scanner: ArgumentScanner) {
    this.#scanner = scanner
  }

  /** Stops counting soon after the limit. */
  length(entry: StringEntry, limit: number): number {
    const cursors = this.#cursorsOf(entry)
    if (cursors.text && cursors.text.at === entry.end) return cursors.text.length
    cursors.length ??= begin(entry)
    return this.#advance(entry, cursors.length, limit, false).length
  }

  text(entry: StringEntry): string {
    const cursors = this.#cursorsOf(entry)
    if (!cursors.text && entry.end >= 0 && entry.needsDecoding && entry.invalidAt === undefined) {
      const text = parseString(this.#scanner.slice(entry.start, entry.end))
      if (text !== undefined) cursors.text = { at: entry.end, length: text.length, text }
    }
    cursors.text ??= begin(entry)
    return this.#advance(entry, cursors.text, Number.POSITIVE_INFINITY, true).text
  }

  prefix(entry: StringEntry, limit: number): string {
    const { prefixes } = this.#cursorsOf(entry)
    const cursor = prefixes.get(limit) ?? begin(entry)
    prefixes.set(limit, cursor)
    return this.#advance(entry, cursor, limit, true).text
  }

  #cursorsOf(entry: StringEntry): Cursors {
    const cursors = this.#cursors.get(entry) ?? { prefixes: new Map() }
    this.#cursors.set(entry, cursors)
    return cursors
  }

  #advance(entry: StringEntry, cursor: Cursor, limit: number, withText: boolean): Cursor {
    const scanner = this.#scanner
    const end = Math.min(
      entry.end < 0 ? scanner.consumed : entry.end,
      entry.invalidAt ?? Number.POSITIVE_INFINITY,
      scanner.invalidAt ?? Number.POSITIVE_INFINITY,
    )
    const take = (to: number) => {
      if (withText) cursor.text += scanner.slice(cursor.at, to)
      cursor.length += to - cursor.at
      cursor.at = to
    }
    while (cursor.at < end && cursor.length < limit) {
      const most = Math.min(end, cursor.at + limit - cursor.length)
      const plain = entry.needsDecoding ? this.#plainEnd(cursor.at, most) : most
      if (plain > cursor.at) {
        take(plain)
        continue
      }
      const escaped = readEscape(scanner.slice(cursor.at, Math.min(cursor.at + 6, end)), entry.end < 0)
      if (escaped === 'unfinished') break
      if (escaped === 'bad') {
        entry.invalidAt = cursor.at
        this.foundInvalid = true
        break
      }
      if (withText) cursor.text += escaped.char
      cursor.length += 1
      cursor.at += escaped.width
    }
    return cursor
  }

  /** Up to the next character that means something else, or the end of its chunk. */
  #plainEnd(from: number, most: number): number {
    const index = this.#scanner.chunkAt(from)
    const chunk = this.#scanner.chunks[index]!
    const start = this.#scanner.startOf(index)
    const end = Math.min(chunk.length, most - start)
    let at = from - start
    while (at < end && chunk[at] !== '\\' && chunk[at]! >= ' ') at += 1
    return start + at
  }
}

function begin({ start }: StringEntry): Cursor {
  return { at: start, length: 0, text: '' }
}

/** One code unit. What is cut off by the end of a string that is still coming is not finished. */
function readEscape(raw: string, isOpen: boolean): { char: string; width: number } | 'unfinished' | 'bad' {
  const [slash, kind] = raw
  if (slash !== '\\') return 'bad'
  if (kind === undefined) return isOpen ? 'unfinished' : 'bad'
  if (kind !== 'u') {
    const char = Object.hasOwn(SIMPLE_ESCAPES, kind) ? SIMPLE_ESCAPES[kind] : undefined
    return char === undefined ? 'bad' : { char, width: 2 }
  }
  const digits = raw.slice(2)
  if (!/^[\da-f]*$/i.test(digits)) return 'bad'
  if (digits.length < 4) return isOpen ? 'unfinished' : 'bad'
  return { char: String.fromCharCode(Number.parseInt(digits, 16)), width: 6 }
}
