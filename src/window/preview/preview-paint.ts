import type { PreviewRectangle } from './preview-capture-contract.ts'

/** As the picture's bytes are ordered: blue, green, red, opacity. */
const MASK = Buffer.from([0x80, 0x80, 0x80, 0xff])
const OUTLINE = Buffer.from([0xd6, 0x59, 0x31, 0xff])

/** Covers what must not be seen, and draws a line around the selection. Changes the picture itself. */
export function paintPreviewBitmap(
  bitmap: Buffer,
  width: number,
  height: number,
  masks: readonly PreviewRectangle[],
  selected: PreviewRectangle,
): void {
  const fill = (left: number, top: number, right: number, bottom: number, colour: Buffer) => {
    const [from, to] = [Math.max(0, left), Math.min(width, right)]
    if (from >= to) return
    for (let y = Math.max(0, top); y < Math.min(height, bottom); y += 1)
      bitmap.fill(colour, (y * width + from) * 4, (y * width + to) * 4)
  }
  // A pixel that a mask covers in part is covered whole.
  for (const mask of masks) fill(...edgesOf(mask), MASK)

  const line = Math.max(2, Math.round(Math.max(width, height) / 400))
  const [left, top, right, bottom] = edgesOf(selected)
  fill(left - line, top - line, right + line, top, OUTLINE)
  fill(left - line, bottom, right + line, bottom + line, OUTLINE)
  fill(left - line, top, left, bottom, OUTLINE)
  fill(right, top, right + line, bottom, OUTLINE)
}

function edgesOf({ x, y, width, height }: PreviewRectangle): [number, number, number, number] {
  return [Math.floor(x), Math.floor(y), Math.ceil(x + width), Math.ceil(y + height)]
}
