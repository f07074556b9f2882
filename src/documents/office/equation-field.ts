import { withPlace } from './word-looks.ts'

/** Nobody writes a longer equation; one could only be made to nest so deep that reading it fails. */
const LONGEST = 2000

/**
 * What an old equation of Word shows: a field whose instruction is all there is, such as `EQ \f(1,2)`. Signs with a
 * reading aid above them are written so, too: `EQ \o\ad(\s\up 9(とうきょう),東京)`.
 */
export function equationFieldText(instruction: string): string {
  const [, equation] = /^\s*EQ\s(.*)/is.exec(instruction) ?? []
  return equation === undefined || equation.length > LONGEST ? '' : new EquationField(equation).read().join('').trim()
}

class EquationField {
  readonly #text: string
  #at = 0

  constructor(text: string) {
    this.#text = text
  }

  /** The parts between commas, up to the bracket that closes them. */
  read(isOverlay = false): string[] {
    const parts = ['']
    while (this.#at < this.#text.length) {
      const sign = this.#text[this.#at]!
      this.#at += 1
      if (sign === ')') break
      if (sign === ',' || sign === ';') parts.push('')
      else parts[parts.length - 1] += sign === '\\' ? this.#command(isOverlay) : sign === '(' ? this.#group() : sign
    }
    return parts
  }

  #group(): string {
    return `(${this.read().join(',')})`
  }

  #command(isOverlay: boolean): string {
    const rest = this.#text.slice(this.#at)
    // How the field as a whole looks.
    const look = /^\*\s*(?:"[^"]*"|\S+)\s*/.exec(rest)
    const [words, kind = ''] = look ?? /^([a-z]+)(?:\s*\\[a-z]+\s*\d*)*\s*(?=\()/i.exec(rest) ?? []
    // Anything else is a sign that would have a meaning otherwise.
    this.#at += words?.length ?? 1
    if (look) return ''
    if (!words) return rest[0] ?? ''
    this.#at += 1
    const parts = this.read(kind.toLowerCase() === 'o')
    switch (kind.toLowerCase()) {
      case 'f':
        return `(${parts.join('/')})`
      case 'r':
        return `${parts.length > 1 ? parts[0] : ''}√(${parts.at(-1)})`
      case 'b':
        return `(${parts.join(',')})`
      case 'o':
        return parts.at(-1)!
      case 's':
        // Above other signs it only says how they are read.
        return isOverlay ? '' : withPlace(parts.join(''), /\\do/i.test(words) ? 'below' : 'above')
      default:
        return parts.join(' ')
    }
  }
}
