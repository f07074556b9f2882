/** Longest text of a card or notice that comes from elsewhere. */
const ATTENTION_BODY_LIMIT = 240

export function truncate(text: string, limit = ATTENTION_BODY_LIMIT): string {
  if (text.length <= limit) return text
  // Half of a character, such as of an emoji, is none.
  return `${text.slice(0, limit - 1).replace(/[\ud800-\udbff]$/, '')}…`
}

export function onOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}
