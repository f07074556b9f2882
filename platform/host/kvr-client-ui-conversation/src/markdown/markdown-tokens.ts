import { getDefaults, Lexer, type Token, Tokenizer, type Tokens } from 'marked'
import { formulaBlock, formulaStarts, shield } from './shielded-text.ts'

/** Blocks that are read, drawn and laid out together. */
export interface Section {
  readonly tokens: readonly Token[]
  /** Of the text that it was read from. */
  readonly length: number
}

/** Characters after which a section ends at the next blank line. */
const SECTION_LENGTH = 4000
/** Quotes, lists and emphasis inside each other. What is deeper stays text: nobody reads it, and a page can't draw it. */
const DEEPEST = 12
const LONGEST_LINE = 4000
const LONGEST_TITLE = 500
const MOST_FORMULA_BLOCKS = 500
/** Of a table whose rows are shorter than its head. */
const MOST_CELLS = 2000
/** A ruler. Few have spaces between their signs: behind each "- " of a line in a list, all of the rest might be one. */
const RULER = /(?:([-_*])\1{2,}[\t ]*|(?:-[\t ]*){3,40}|(?:_[\t ]*){3,40}|(?:\*[\t ]*){3,40})(?:\n+|$)/.source

/** Reads a text that grows: only its last sections are read again, and all others stay the same objects. */
export function markdownReader(): (text: string) => readonly Section[] {
  let last = ''
  let sections: readonly Section[] = []
  let appendable = false

  return (given) => {
    const text = given.includes('\r') ? given.replace(/\r\n?/g, '\n') : given
    if (text === last) return sections
    // One section more than the last: the first words of a block can still join it to the block before.
    const kept = appendable && text.startsWith(last) ? sections.slice(0, -2) : []
    const start = kept.reduce((sum, { length }) => sum + length, 0)
    // A copy: what is read from a part of a text keeps all of that text in memory, as often as it has grown.
    let rest = sectionsOf(start ? ` ${text.slice(start)}`.slice(1) : text)
    // An address that is given at the end may belong to a word anywhere.
    appendable = rest.complete && !rest.hasReferences
    if (!appendable && kept.length) {
      kept.length = 0
      rest = sectionsOf(text)
    }
    last = text
    sections = [...kept, ...rest.sections]
    return sections
  }
}

function sectionsOf(text: string): { sections: Section[]; complete: boolean; hasReferences: boolean } {
  const tokens = new BoundedLexer(text).lex(text)
  const sections: Section[] = []
  let first = 0
  let length = 0
  let read = 0
  for (const [index, { type, raw }] of tokens.entries()) {
    length += raw.length
    const atBlankLine = type === 'space' || raw.endsWith('\n\n')
    if (index < tokens.length - 1 && !(length >= SECTION_LENGTH && atBlankLine)) continue
    sections.push({ tokens: tokens.slice(first, index + 1), length })
    first = index + 1
    read += length
    length = 0
  }
  return { sections, complete: read === text.length, hasReferences: Object.keys(tokens.links).length > 0 }
}

/** Stops at the depth above, and reads formulas as formulas. */
class BoundedLexer extends Lexer {
  #depth = 0

  constructor(text: string) {
    // For each that ends a paragraph, all of the text behind it is looked through.
    let left = MOST_FORMULA_BLOCKS
    const starts = formulaStarts(text).map((next) => (rest: string) => (left > 0 ? next(rest) : Infinity))
    const block = (rest: string) => {
      const formula = formulaBlock(rest)
      if (formula) left -= 1
      return formula
    }
    const formulas = { block: [block], startBlock: starts, renderers: {}, childTokens: {} }
    const tokenizer = new BoundedTokenizer()
    // An address or a letter's end has its lines for a reason.
    super({ ...getDefaults(), breaks: true, tokenizer, extensions: starts.length ? formulas : null })
    const { rules } = tokenizer
    const hrRegex = (indent: number) => new RegExp(`^ {0,${Math.max(0, Math.min(3, indent - 1))}}${RULER}`)
    tokenizer.rules = { ...rules, other: { ...rules.other, hrRegex } }
  }

  override blockTokens(text: string, tokens: any = [], clipped?: boolean): any {
    return this.#deeper(text, tokens, () => super.blockTokens(text, tokens, clipped))
  }

  override inlineTokens(text: string, tokens: Token[] = []): Token[] {
    if (this.#depth > 0) return this.#deeper(text, tokens, () => super.inlineTokens(text, tokens))
    for (const line of linesOf(text)) {
      const shielded = shield(line)
      const read = this.#deeper(line, [], () => super.inlineTokens(shielded?.text ?? line))
      shielded?.restore(read)
      for (const token of read) tokens.push(token)
    }
    return tokens
  }

  #deeper(text: string, tokens: Token[], read: () => Token[]): Token[] {
    if (this.#depth === DEEPEST) {
      tokens.push({ type: 'text', raw: text, text })
      return tokens
    }
    this.#depth += 1
    try {
      return read()
    } finally {
      this.#depth -= 1
    }
  }
}

/** Behind an address that stands in Chinese text, which has no space there. */
const CHINESE_MARK = /[\u2018-\u201d\u2026\u3000-\u303f\uff01-\uff20\uff3b-\uff40\uff5b-\uff65]/
/** A name such as "example.com" that goes on in Chinese: no name ends in both. */
const CHINESE_BEHIND_HOST = /^(?:[a-z]+:\/\/)?[^/?#]*\.[a-z]{2,}(?=\p{sc=Han}[^./?#]*(?:[/?#]|$))/iu

class BoundedTokenizer extends Tokenizer {
  /** An address that was written without brackets. */
  override url(text: string): Tokens.Link | undefined {
    const token = super.url(text)
    if (!token) return undefined
    const [host = token.text] = CHINESE_BEHIND_HOST.exec(token.text) ?? []
    const [address = ''] = host.split(CHINESE_MARK, 1)
    if (address === token.text) return token
    const href = token.href.slice(0, token.href.length - token.text.length) + address
    return { ...token, raw: address, text: address, href, tokens: [{ type: 'text', raw: address, text: address }] }
  }

  /** Each line in a list may begin a title, whose underline would be sought in all lines behind it. */
  override lheading(text: string): Tokens.Heading | undefined {
    return super.lheading(text.length > LONGEST_TITLE ? text.slice(0, text.lastIndexOf('\n', LONGEST_TITLE) + 1) : text)
  }

  /** Every row of a table gets as many cells as the first has. Where most of them would be empty, it stays text. */
  override table(text: string): Tokens.Table | undefined {
    const [source, header, , rows] = this.rules.block.table.exec(text) ?? []
    if (!source || !header) return undefined
    const cells = header.split('|').length * (rows?.split('\n').length ?? 1)
    return cells > Math.max(source.length, MOST_CELLS) ? undefined : super.table(text)
  }
}

/** A paragraph, or pieces of an endless one: looking for the end of emphasis takes longer than it is long. */
function linesOf(text: string): string[] {
  const lines: string[] = []
  let start = 0
  while (text.length - start > LONGEST_LINE) {
    const space = text.lastIndexOf(' ', start + LONGEST_LINE)
    const end = space > start ? space : start + LONGEST_LINE
    lines.push(text.slice(start, end))
    start = end
  }
  return [...lines, text.slice(start)]
}

/** Character references such as `&amp;`, which markdown allows in any text. */
export function decodeReferences(text: string): string {
  if (!/&[#\w]+;/.test(text)) return text
  // A text area holds text only, so nothing in it becomes an element.
  const area = document.createElement('textarea')
  area.innerHTML = text.replaceAll('<', '&lt;')
  return area.value
}

/** An address that a link in an answer may have; relative ones would lead into this page's own server. */
export function safeAddress(href: string): string | undefined {
  try {
    const { protocol, href: address } = new URL(href)
    return ['http:', 'https:', 'mailto:'].includes(protocol) ? address : undefined
  } catch {
    return undefined
  }
}
