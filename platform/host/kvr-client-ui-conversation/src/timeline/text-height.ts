/** Where Chinese, Japanese and Korean begin; their letters are twice as wide. */
const WIDE = 0x2e80
const LINE_WIDTH = 92
const LINE_HEIGHT = 26
const GAP_HEIGHT = 14

/** About how many pixels high a text is when it is drawn. */
export function heightOf(text: string): number {
  let height = 0
  for (let start = 0, end = 0; end >= 0; start = end + 1) {
    end = text.indexOf('\n', start)
    const length = (end < 0 ? text.length : end) - start
    const width = text.charCodeAt(start + (length >> 1)) >= WIDE ? 2 * length : length
    height += length ? LINE_HEIGHT * Math.ceil(width / LINE_WIDTH) : GAP_HEIGHT
  }
  return height
}
