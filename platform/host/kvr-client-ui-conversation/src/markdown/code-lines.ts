/** Lines that are drawn and laid out together. */
const PART_LINES = 60
/** Shorter code gets its colours with every letter. */
const SHORT = 4000

/**
 * How much of a growing code is coloured: whole lines, and of a long one in steps that grow with it, so
 * that colouring it again and again takes no more than a few times as long as colouring it once.
 */
export function colouredLength(code: string): number {
  if (code.length < SHORT) return code.length
  const step = 2 ** Math.floor(Math.log2(code.length) - 3)
  return code.lastIndexOf('\n', Math.floor(code.length / step) * step - 1) + 1
}

export function escapeMarkup(code: string): string {
  return code.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}

/** Markup in parts of whole lines. What spans two of them is closed in the first and opened again in the next. */
export function partsOf(markup: string): string[] {
  const parts: string[] = []
  const open: string[] = []
  let part = ''
  let lines = 0
  for (const [piece] of markup.matchAll(/<\/span>|<span[^>]*>|[^<\n]*\n|[^<\n]+/g)) {
    part += piece
    if (piece === '</span>') open.pop()
    else if (piece.startsWith('<')) open.push(piece)
    else if (piece.endsWith('\n') && ++lines % PART_LINES === 0) {
      parts.push(part + '</span>'.repeat(open.length))
      part = open.join('')
    }
  }
  return part ? [...parts, part] : parts
}
