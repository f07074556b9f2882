/** What fonts show that have signs in the places of letters. Letters of other fonts stand for themselves. */
export function signOf(font: string, code: number): string {
  const place = code & 0xff
  // Word moves their signs to a place that no other letters have.
  const isMoved = code >= 0xf000 && code <= 0xf0ff
  if (/^symbol(mt|ps)?\b/i.test(font) && (isMoved || code <= 0xff)) return SYMBOL[place - 0x20] ?? UNKNOWN
  if (isMoved && place === 0x20) return ' '
  const signs = WINGDINGS[/^wingdings ?([23]?)\b/i.exec(font)?.[1] ?? 'none']
  if (signs && (isMoved || code <= 0xff)) return signs[place] ?? UNKNOWN
  return isMoved ? UNKNOWN : String.fromCodePoint(code)
}

export function isSignFont(font = ''): boolean {
  return /^(symbol(mt|ps)?|wingdings ?[23]?)\b/i.test(font)
}

/** Text that begins in one font, with what it shows. */
export function withSigns(text: string, font: string | undefined, length = text.length): string {
  if (!font || !isSignFont(font)) return text
  // A space that keeps words together is one in these fonts too.
  const signs = text
    .slice(0, length)
    .replace(/[!-\x9f\xa1-\xff\uf020-\uf0ff]/g, (sign) => signOf(font, sign.charCodeAt(0)))
  return signs + text.slice(length)
}

/** The second font is that of signs alone, in their own places. Words beside them have the first. */
export function withSignFonts(text: string, font: string | undefined, signFont: string | undefined): string {
  return withSigns(text, font).replace(/[\uf020-\uf0ff]+/g, (signs) => withSigns(signs, signFont))
}

/** Says that there is one, which the page shows. */
const UNKNOWN = '\ufffd'

/** From the space on. */
const SYMBOL = [
  ' !∀#∃%&∋()∗+,−./0123456789:;<=>?',
  '≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_',
  '‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼\ufffd',
  '\ufffd'.repeat(32),
  '€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…⏐⎯↵',
  'ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓',
  '◊〈®©™∑⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪\ufffd〉∫⌠⎮⌡⎞⎟⎠⎤⎥⎦⎫⎬⎭\ufffd',
].join('')

/** Those that say something: ticks, boxes and arrows. */
const WINGDINGS: Readonly<Record<string, Readonly<Record<number, string>>>> = {
  '': {
    40: '☎',
    42: '✉',
    74: '☺',
    108: '●',
    110: '■',
    111: '☐',
    112: '☐',
    113: '☐',
    114: '☐',
    117: '◆',
    118: '❖',
    120: '☒',
    167: '▪',
    168: '☐',
    216: '➢',
    223: '←',
    224: '→',
    225: '↑',
    226: '↓',
    232: '➔',
    251: '✗',
    252: '✓',
    253: '☒',
    254: '☑',
  },
  2: {
    79: '✗',
    80: '✓',
    81: '☒',
    82: '☑',
    83: '☒',
    84: '☒',
    163: '☐',
  },
  3: {},
}
