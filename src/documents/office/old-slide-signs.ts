import { withSignFonts } from './sign-fonts.ts'
import { placeAt, withPlace } from './word-looks.ts'

/** What can be said of a paragraph before its tabs and behind them, by its bits. Each has two bytes, a colour four. */
const BEFORE_TABS = [0xf, 0x10, 0x20, 0x20, 0x40, 0x80, 0x100, 0x400, 0x800, 0x1000, 0x2000, 0x4000, 0x8000]
const TABS = 0x100000
const BEHIND_TABS = [0x10000, 0xe0000, 0x200000]

/** The same of letters, before and behind the font that their signs have. */
const STYLE = 0x3fff
const FONT = 0x10000
const BEFORE_SIGN_FONT = [STYLE, FONT, 0x200000, 0x400000]
const SIGN_FONT = 0x800000
/** By how much letters are raised. It comes last. */
const HEIGHT = 0x80000
const BEHIND_SIGN_FONT = [0x20000, 0x40000, 0x40000, HEIGHT]

/** What a text of an old presentation shows. How it looks says which fonts its letters have. */
export function withSlideSigns(text: string, looks: Buffer, fonts: readonly string[]): string {
  let at = 0
  // The end of the last paragraph counts too.
  for (let letters = 0; letters <= text.length && at + 10 <= looks.length; ) {
    letters += looks.readUInt32LE(at)
    const said = looks.readUInt32LE(at + 6)
    at += 10 + bytesOf(said, BEFORE_TABS)
    if (said & TABS && at + 2 <= looks.length) at += 2 + looks.readUInt16LE(at) * 4
    at += bytesOf(said, BEHIND_TABS)
  }
  let shown = ''
  let start = 0
  while (start < text.length && at + 8 <= looks.length) {
    const end = start + looks.readUInt32LE(at)
    const said = looks.readUInt32LE(at + 4)
    at += 8
    const fontAt = (bit: number, place: number) =>
      said & bit && place + 2 <= looks.length ? fonts[looks.readUInt16LE(place)] : undefined
    const font = fontAt(FONT, at + bytesOf(said, [STYLE]))
    at += bytesOf(said, BEFORE_SIGN_FONT)
    const signs = withSignFonts(text.slice(start, end), font, fontAt(SIGN_FONT, at))
    at += bytesOf(said, [SIGN_FONT, ...BEHIND_SIGN_FONT])
    shown += withPlace(signs, placeAt(said & HEIGHT && at <= looks.length ? looks.readInt16LE(at - 2) : 0))
    start = end
  }
  return shown + text.slice(start)
}

function bytesOf(said: number, parts: readonly number[]): number {
  return parts.filter((bits) => said & bits).length * 2
}
