import { getDefaults, Lexer, type Token, Tokenizer, type Tokens } from 'marked'

/**
 * Reads markdown. Emphasis also works beside Chinese, Japanese and Korean text, which has no spaces: by the letter of
 * the standard, **重点：**这样 would keep its asterisks.
 */
export function readMarkdown(text: string): Token[] {
  return new Lexer({ ...getDefaults(), tokenizer: new SpacelessTokenizer() }).lex(text)
}

const CJK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/u
const STRONG = /^\*\*([^\s*](?:[^*\n]*[^\s*])?)\*\*(?!\*)/

class SpacelessTokenizer extends Tokenizer {
  override emStrong(src: string, masked: string, before = ''): Tokens.Em | Tokens.Strong | undefined {
    const standard = super.emStrong(src, masked, before)
    if (standard) return standard
    const [raw, text] = STRONG.exec(src) ?? []
    if (!raw || !text || !CJK.test(before + src.charAt(raw.length))) return undefined
    return { type: 'strong', raw, text, tokens: this.lexer.inlineTokens(text) }
  }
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
