/** What Windows calls its older encodings. */
const ENCODINGS: Readonly<Record<number, string>> = {
  874: 'windows-874',
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
  1200: 'utf-16le',
  10000: 'macintosh',
  10007: 'x-mac-cyrillic',
  20866: 'koi8-r',
  21866: 'koi8-u',
  65001: 'utf-8',
}

/** The alphabets of languages, by the numbers that Windows has for these. */
const BY_LANGUAGE: readonly [codePage: number, languages: readonly number[]][] = [
  [874, [0x1e]],
  [932, [0x11]],
  [936, [0x04]],
  [949, [0x12]],
  [1250, [0x05, 0x0e, 0x15, 0x18, 0x1a, 0x1b, 0x1c, 0x24]],
  [1251, [0x02, 0x19, 0x22, 0x23, 0x2f]],
  [1253, [0x08]],
  [1254, [0x1f]],
  [1255, [0x0d]],
  [1256, [0x01, 0x20, 0x29]],
  [1257, [0x25, 0x26, 0x27]],
  [1258, [0x2a]],
]

export function codePageOfLanguage(language: number): number {
  return BY_LANGUAGE.find(([, languages]) => languages.includes(language & 0x3ff))?.[0] ?? 1252
}

const known = new Map<number, TextDecoder>()

/** Text of a program that knew one alphabet at a time. */
export function decodeText(bytes: Uint8Array, codePage = 1252): string {
  let decoder = known.get(codePage)
  if (!decoder) {
    const name = ENCODINGS[codePage] ?? (codePage >= 1250 && codePage <= 1258 ? `windows-${codePage}` : 'windows-1252')
    decoder = new TextDecoder(name)
    known.set(codePage, decoder)
  }
  return decoder.decode(bytes)
}
