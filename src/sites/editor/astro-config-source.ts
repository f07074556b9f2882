/** From the first character of something to the one after its last. */
export interface Range {
  start: number
  end: number
}

/** The statement with the default export; `expression` is what it exports, with the blanks around it. */
export interface DefaultExport extends Range {
  expression: Range
}

/** A name as a whole word, as `word('const')`. */
export function word(name: string): string {
  return `(?<![\\w$])${RegExp.escape(name)}(?![\\w$])`
}

const NAME = '[A-Za-z_$][\\w$]*'

/**
 * An Astro configuration that is read but never run. It proves a few facts about the shapes that people write, and says
 * nothing about all others.
 */
export class AstroConfigSource {
  readonly text: string
  /** The text with blanks for comments, strings and templates, so that only code is found in it, at its own place. */
  readonly mask: string
  /** Where what opens at a position is closed, for each kind of bracket by itself. */
  readonly #closings = new Map<string, Map<number, number>>()

  constructor(text: string) {
    this.text = text
    this.mask = text.replace(NO_CODE, (found, endless) => {
      if (endless) {
        throw new Error('Astro configuration contains an unterminated string or comment')
      }
      return found.replace(/[^\r\n]/g, ' ')
    })
  }

  defaultExport(): DefaultExport {
    const [found, second] = this.mask.matchAll(new RegExp(`${word('export')}\\s+${word('default')}`, 'g'))
    if (!found || second) throw new Error('Astro configuration must have one supported default export')
    const start = found.index + found[0].length
    const expressionEnd = this.findOutsideBrackets(';', { start, end: this.mask.length })
    if (expressionEnd === undefined) throw new Error('Astro configuration default export is unbalanced')
    const end = Math.min(expressionEnd + 1, this.mask.length)
    if (this.mask.slice(end).trim()) {
      throw new Error('Astro configuration default export must be the final statement')
    }
    const expression = { start, end: expressionEnd }
    if (!this.code(expression)) throw new Error('Astro configuration default export is empty')
    return { start: found.index, end, expression }
  }

  /** The name that the default export of a package is imported under, by an import of nothing else. */
  defaultImport(packageName: string): string | undefined {
    const imports = this.mask.matchAll(new RegExp(`${word('import')}\\s+(${NAME})\\s+${word('from')}`, 'g'))
    return imports.find((found) => this.#isQuotedAfter(found, packageName))?.[1]
  }

  /** Everything that Astro's own `defineConfig` is called here. */
  defineConfigNames(): Set<string> {
    const imports = this.mask.matchAll(new RegExp(`${word('import')}\\s*\\{([^{}]*)\\}\\s*${word('from')}`, 'g'))
    return new Set(
      imports
        .filter((found) => this.#isQuotedAfter(found, 'astro/config'))
        .flatMap((found) => found[1]!.split(','))
        .map((specifier) => DEFINE_CONFIG.exec(specifier.trim()))
        .filter((specifier) => specifier !== null)
        .map(([, alias]) => alias ?? 'defineConfig'),
    )
  }

  /** The object that an expression exports as it stands, in brackets, or through `defineConfig`. */
  configObject(expression: Range): Range | undefined {
    const inner = this.literal(expression, '(', ')')
    if (inner) return this.configObject(inside(inner))
    const object = this.literal(expression, '{', '}')
    if (object) return object
    const call = this.call(expression)
    return call && this.defineConfigNames().has(call.name) ? this.literal(call.argument, '{', '}') : undefined
  }

  /** The value at a path of names in an object, where nothing can replace it or any object on the way. */
  property(object: Range | undefined, ...[name, ...rest]: string[]): Range | undefined {
    if (!object || name === undefined) return object
    const value = this.#ownProperty(object, name)
    if (!value || !rest.length) return value
    return this.property(this.literal(value, '{', '}'), ...rest)
  }

  /** The range without the blanks around it, if it is one literal or group from its first to its last character. */
  literal(range: Range, open: string, close: string): Range | undefined {
    const trimmed = this.trim(range)
    if (this.mask[trimmed.start] !== open) return undefined
    return this.#closingsOf(open, close).get(trimmed.start) === trimmed.end - 1 ? trimmed : undefined
  }

  /** What is between the commas of a literal. */
  entries(literal: Range): Range[] | undefined {
    const entries: Range[] = []
    const { end } = inside(literal)
    for (let { start } = inside(literal); start <= end; start = entries.at(-1)!.end + 1) {
      const comma = this.findOutsideBrackets(',', { start, end })
      if (comma === undefined) return undefined
      entries.push({ start, end: comma })
    }
    return entries
  }

  /** The name and the only argument, if the whole expression is one call. */
  call(expression: Range): { name: string; argument: Range } | undefined {
    const { start, end } = this.trim(expression)
    const found = CALL.exec(this.mask.slice(start, end))
    if (!found) return undefined
    const group = this.literal({ start: start + found[0].length - 1, end }, '(', ')')
    return group && { name: found[1]!, argument: inside(group) }
  }

  /** The position of a character that no bracket encloses, or the end; nothing when the brackets don't match. */
  findOutsideBrackets(character: string, { start, end }: Range): number | undefined {
    const open: string[] = []
    for (let position = start; position < end; position++) {
      const found = this.mask[position]!
      if (found === character && !open.length) return position
      const closing = CLOSING[found]
      if (closing) open.push(closing)
      else if (')]}'.includes(found) && open.pop() !== found) return undefined
    }
    return open.length ? undefined : end
  }

  /** The code of a range, without comments, strings and the blanks around it. */
  code({ start, end }: Range): string {
    return this.mask.slice(start, end).trim()
  }

  trim({ start, end }: Range): Range {
    const code = this.mask.slice(start, end)
    const first = start + code.length - code.trimStart().length
    return { start: first, end: Math.max(first, start + code.trimEnd().length) }
  }

  #ownProperty(object: Range, name: string): Range | undefined {
    let value: Range | undefined
    for (const entry of this.entries(object) ?? []) {
      const { start, end } = this.trim(entry)
      const code = this.mask.slice(start, end)
      if (!code) continue
      const plain = PROPERTY.exec(code)
      if (plain?.[1] === name) value = this.trim({ start: start + plain[0].length, end })
      // A spread, and a key that is no plain name, may replace whatever came before it.
      else if (!plain && [name, undefined].includes(METHOD_OR_SHORTHAND.exec(code)?.[1])) value = undefined
    }
    return value
  }

  #closingsOf(open: string, close: string): Map<number, number> {
    const known = this.#closings.get(open)
    if (known) return known
    const found = new Map<number, number>()
    const opened: number[] = []
    for (let position = 0; position < this.mask.length; position++) {
      if (this.mask[position] === open) opened.push(position)
      else if (this.mask[position] === close && opened.length) found.set(opened.pop()!, position)
    }
    this.#closings.set(open, found)
    return found
  }

  #isQuotedAfter(found: RegExpExecArray, content: string): boolean {
    const rest = this.text.slice(found.index + found[0].length).trimStart()
    return rest.startsWith(`'${content}'`) || rest.startsWith(`"${content}"`)
  }
}

// The last one is what has no end, with all that follows: each quote in it would else be tried as another beginning.
const NO_CODE =
  /\/\/[^\r\n]*|\/\*[\s\S]*?\*\/|'[^'\\]*(?:\\[\s\S][^'\\]*)*'|"[^"\\]*(?:\\[\s\S][^"\\]*)*"|`[^`\\]*(?:\\[\s\S][^`\\]*)*`|(\/\*|['"`])[\s\S]*/g
const CLOSING: Record<string, string> = { '(': ')', '[': ']', '{': '}' }
const DEFINE_CONFIG = new RegExp(`^defineConfig(?:\\s+as\\s+(${NAME}))?$`)
const CALL = new RegExp(`^(${NAME})\\s*\\(`)
const PROPERTY = new RegExp(`^(${NAME})\\s*:`)
const METHOD_OR_SHORTHAND = new RegExp(`^(?:(?:get|set|async)\\b\\s*(?=[\\w$*])|\\*\\s*)*(${NAME})\\s*(?:\\(|$)`)

/** A literal without its brackets. */
function inside({ start, end }: Range): Range {
  return { start: start + 1, end: end - 1 }
}
