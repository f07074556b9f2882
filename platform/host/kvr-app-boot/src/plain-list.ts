/** A part of a text. */
export interface Span {
  start: number
  end: number
}

/** Where a list stands in the text: from its first line on, and each of its entries. */
export interface ListPlace {
  start: number
  entries: Span[]
}

export interface PlainList {
  values: unknown[]
  places: Map<unknown, ListPlace>
}

/**
 * Reads a list in the form in which these files are written, in a hundredth of the time that the library takes: a start
 * waits for it, and hundreds of tasks may be in there. Answers nothing where anything is out of the ordinary, such as an
 * expression, an alias or a comment behind a value. The library then has the word.
 */
export function readPlainList(text: string): PlainList | undefined {
  if (!text.endsWith('\n') || /[\t\r]/.test(text)) return undefined
  try {
    const reader = new Reader(text)
    const values = reader.read()
    return { values, places: reader.places }
  } catch (error) {
    if (error instanceof Unusual) return undefined
    throw error
  }
}

class Unusual extends Error {}

interface Line {
  start: number
  indent: number
  /** Without its indentation, and without the sign of a list once that was read. */
  text: string
}

const KEY = /^([A-Za-z_$][\w$.-]*):(?: (.*))?$/

class Reader {
  readonly places = new Map<unknown, ListPlace>()
  readonly #text: string
  readonly #lines: Line[] = []
  #at = 0

  constructor(text: string) {
    this.#text = text
    for (let start = 0; start < text.length; ) {
      const end = text.indexOf('\n', start)
      const line = text.slice(start, end)
      const content = line.trimStart()
      this.#lines.push({ start, indent: line.length - content.length, text: content })
      start = end + 1
    }
  }

  read(): unknown[] {
    const first = this.#next()
    if (first?.indent !== 0) throw new Unusual()
    const values = this.#list(0)
    if (this.#next()) throw new Unusual()
    return values
  }

  /** The next line that says something. */
  #next(): Line | undefined {
    while (this.#lines[this.#at] && /^(?:#|$)/.test(this.#lines[this.#at]!.text)) this.#at += 1
    return this.#lines[this.#at]
  }

  #list(indent: number): unknown[] {
    const values: unknown[] = []
    const start = this.#lines[this.#at]!.start
    const entries: Span[] = []
    for (let line = this.#next(); line && line.indent === indent && /^-(?: |$)/.test(line.text); line = this.#next()) {
      const began = line.start
      // What follows the sign stands as if it had a line of its own.
      line.indent += 2
      line.text = line.text.slice(2)
      values.push(this.#value(indent + 2))
      entries.push({ start: began, end: this.#lines[this.#at]?.start ?? this.#text.length })
    }
    if (!values.length) throw new Unusual()
    this.places.set(values, { start, entries })
    return values
  }

  #value(indent: number): unknown {
    const { text } = this.#lines[this.#at]!
    if (/^-(?: |$)/.test(text)) throw new Unusual()
    if (KEY.test(text)) return this.#record(indent)
    return this.#scalar(text, indent)
  }

  #record(indent: number): Record<string, unknown> {
    const record: Record<string, unknown> = {}
    for (let line = this.#next(); line && line.indent === indent; line = this.#next()) {
      const [, key, value = ''] = KEY.exec(line.text) ?? []
      if (!key || key === '__proto__' || Object.hasOwn(record, key)) throw new Unusual()
      record[key] = value ? this.#scalar(value, indent) : this.#below(indent)
    }
    const after = this.#next()
    if (after && after.indent > indent) throw new Unusual()
    return record
  }

  /** What a key without a value on its line has. */
  #below(indent: number): unknown {
    this.#at += 1
    const line = this.#next()
    if (!line || line.indent <= indent) {
      if (line?.indent === indent && line.text.startsWith('-')) throw new Unusual()
      return null
    }
    if (line.indent !== indent + 2) throw new Unusual()
    return /^-(?: |$)/.test(line.text) ? this.#list(indent + 2) : this.#record(indent + 2)
  }

  #scalar(text: string, indent: number): unknown {
    this.#at += 1
    if (text === '[]') return []
    if (text === '{}') return {}
    const block = /^\|([-+]?)$/.exec(text)
    if (block) return this.#block(indent, block[1]!)
    const quoted = /^'((?:[^']|'')*)'$/.exec(text)
    if (quoted) return quoted[1]!.replaceAll("''", "'")
    if (text.startsWith('"')) return parseQuoted(text)
    return plainValue(text)
  }

  /** Lines that are taken as they are. */
  #block(indent: number, ending: string): string {
    const lines: string[] = []
    let inner: number | undefined
    for (let line = this.#lines[this.#at]; line; line = this.#lines[this.#at]) {
      const raw = this.#text.slice(line.start, (this.#lines[this.#at + 1]?.start ?? this.#text.length + 1) - 1)
      if (raw.trim()) {
        inner ??= line.indent
        if (line.indent <= indent || line.indent < inner) break
      }
      lines.push(raw)
      this.#at += 1
    }
    if (inner === undefined) throw new Unusual()
    const whole = lines.map((line) => line.slice(inner)).join('\n')
    const text = whole.replace(/\n*$/, '')
    if (ending === '+') return `${whole}\n`
    return ending === '-' ? text : `${text}\n`
  }
}

function parseQuoted(text: string): string {
  try {
    return JSON.parse(text)
  } catch {
    throw new Unusual()
  }
}

/** These signs begin or end something else than a text. */
const SPECIAL = /^$|^[-?:](?: |$)|^[\s,[\]{}#&*!|>'"%@`]|: | #|:$|\s$|^(?:---|\.\.\.|<<$)/

function plainValue(text: string): unknown {
  if (SPECIAL.test(text)) throw new Unusual()
  if (/^(?:null|Null|NULL|~)$/.test(text)) return null
  if (/^(?:true|True|TRUE)$/.test(text)) return true
  if (/^(?:false|False|FALSE)$/.test(text)) return false
  if (/^[-+]?(?:\d+|\.\d+|\d+\.\d*)(?:[eE][-+]?\d+)?$/.test(text)) return Number(text)
  if (/^(?:0o[0-7]+|0x[\da-fA-F]+|[-+]?\.(?:inf|Inf|INF)|\.(?:nan|NaN|NAN))$/.test(text)) throw new Unusual()
  return text
}
