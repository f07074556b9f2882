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
