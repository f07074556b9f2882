import type { Token, Tokens } from 'marked'

/**
 * Formulas of a line by the marks around them, between code and escapes, which come first. A sum of
 * money is none: its sign stands before a space, or before a letter or digit where a formula would end.
 */
const SPANS = new RegExp(
  [
    /(?<!`)(`+)(?!`).{1,500}?(?<!`)\1(?!`)/,
    /\\\((?<round>.{1,500}?)\\\)/,
    /\\\[(?<square>.{1,500}?)\\\]/,
    /\\./,
    /\$\$(?<double>[^$]{1,500})\$\$/,
    /(?<![\w$])\$(?![\s$])(?<single>(?:[^$\\]|\\.){1,500})(?<!\s)\$(?![\w$])/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gs',
)
/** Brackets may be escaped for their own sake. */
const MATHEMATICAL = /[\\^_=+<>]|^\s*[a-z]\s*$/i
const EMPHASIS = /(?<!\*)(\*{1,3})[^\s*](?:[^*\n]*[^\s*])?\1(?!\*)|(?<!~)~~[^\s~](?:[^~\n]*[^\s~])?~~(?!~)/g
const SPACELESS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/u

/** Stands for a formula. No text has these characters. */
const PLACE = /\ufdd0(\d+)\ufdd1/
/** An invisible sign that markdown takes for punctuation. */
const SIGN = '\ufffc'

/**
 * Prepares a line for a reader of standard markdown: its formulas are put away, which are none of
 * it, and emphasis also works beside Chinese, Japanese and Korean text, which has no spaces: by the
 * letter of the standard, **重点：**这样 would keep its asterisks.
 */
export function shield(line: string): { text: string; restore: (tokens: Token[]) => void } | undefined {
  const formulas: string[] = []
  let text = line
  if (/\$|\\[([]/.test(text)) {
    text = text.replace(SPANS, (whole, ...found) => {
      const { round, square, double, single } = found.at(-1)
      if (!(double ?? single) && !MATHEMATICAL.test(round ?? square ?? '')) return whole
      return `\ufdd0${formulas.push(whole) - 1}\ufdd1`
    })
  }
  // Such a line has been ended already.
  text = text.replace(/(<br\s*\/?>)[\t ]*\n/gi, '$1')
  if (/\*|~~/.test(text)) {
    text = text.replace(EMPHASIS, (whole, _mark, at: number, around: string) => {
      const neighbours = around.charAt(at - 1) + around.charAt(at + whole.length)
      return SPACELESS.test(neighbours) ? SIGN + whole + SIGN : whole
    })
  }
  return text === line ? undefined : { text, restore: (tokens) => restore(tokens, formulas) }
}

function restore(tokens: Token[], formulas: readonly string[]): void {
  const original = (text: string) =>
    text
      .replaceAll(SIGN, '')
      .split(PLACE)
      .map((piece, index) => (index % 2 ? formulas[Number(piece)] : piece))
      .join('')
  for (const token of tokens.splice(0)) {
    if (token.type === 'text') {
      for (const [index, piece] of token.text.replaceAll(SIGN, '').split(PLACE).entries()) {
        if (index % 2) tokens.push(formulaOf(formulas[Number(piece)]!))
        else if (piece) tokens.push({ type: 'text', raw: piece, text: piece })
      }
      continue
    }
    if ('tokens' in token && token.tokens) restore(token.tokens, formulas)
    for (const [key, value] of Object.entries(token)) {
      if (typeof value === 'string') Object.assign(token, { [key]: original(value) })
    }
    tokens.push(token)
  }
}

function formulaOf(raw: string): Tokens.Generic {
  const marks = /^\$[^$]/.test(raw) ? 1 : 2
  return { type: 'formula', raw, text: raw.slice(marks, -marks).trim() }
}

/** A formula with lines of its own: one of them may begin like a list. */
export function formulaBlock(text: string): Tokens.Generic | undefined {
  const [start, mark] = /^ {0,3}(\$\$|\\\[)/.exec(text) ?? []
  if (!start) return undefined
  const end = text.indexOf(mark === '$$' ? '$$' : '\\]', start.length) + 2
  const [rest] = (end > 1 && /^[ \t]*(?:\n+|$)/.exec(text.slice(end))) || []
  if (rest === undefined) return undefined
  return { type: 'formula', raw: text.slice(0, end + rest.length), text: text.slice(start.length, end - 2).trim() }
}

/** For each mark that such a formula begins with in this text: where it comes next. */
export function formulaStarts(text: string): ((rest: string) => number)[] {
  return ['\n$$', '\n\\[']
    .filter((start) => `\n${text}`.includes(start))
    .map((start) => (rest) => rest.indexOf(start) + 1 || Infinity)
}
