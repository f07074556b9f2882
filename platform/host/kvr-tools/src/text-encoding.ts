import { isUtf8 } from 'node:buffer'

type Legacy = 'gbk' | 'big5' | 'euc-kr'

/** How a text is written in its file. Nothing stands for an encoding that nobody here knows. */
export interface TextEncoding {
  name: 'utf-8' | 'utf-16le' | 'utf-16be' | Legacy | undefined
  /** What stands before the text, for programs that tell encodings by it. */
  mark: Buffer
}

const MARKS = [
  { name: 'utf-8', mark: Buffer.from('efbbbf', 'hex') },
  { name: 'utf-16le', mark: Buffer.from('fffe', 'hex') },
  { name: 'utf-16be', mark: Buffer.from('feff', 'hex') },
] as const

const NO_MARK = Buffer.alloc(0)

/** The encoding of a text file; nothing when the bytes are no text at all. */
export function encodingOf(bytes: Buffer): TextEncoding | undefined {
  const marked = MARKS.find(({ mark }) => bytes.subarray(0, mark.length).equals(mark))
  if (marked) return marked
  if (bytes.includes(0)) return undefined
  return { name: isUtf8(bytes) ? 'utf-8' : legacyEncodingOf(bytes), mark: NO_MARK }
}

export function decode(bytes: Buffer, { name = 'utf-8', mark }: TextEncoding): string {
  const text = bytes.subarray(mark.length)
  return name === 'utf-8' ? text.toString() : new TextDecoder(name, { ignoreBOM: true }).decode(text)
}

/** A text that comes without a word about its encoding. */
export function decodeUndeclared(bytes: Buffer): string {
  const encoding = encodingOf(bytes)
  return encoding ? decode(bytes, encoding) : bytes.toString()
}

const PLAIN: TextEncoding = { name: 'utf-8', mark: NO_MARK }

/** The text in the encoding of what has been there before, which it keeps. Fails when that lacks a character. */
export function encode(text: string, { name, mark } = PLAIN, before: Buffer = NO_MARK): Buffer {
  if (name === 'gbk' || name === 'big5' || name === 'euc-kr') return encodeLegacy(text, name, before)
  if (name === undefined || name === 'utf-8') return Buffer.concat([mark, Buffer.from(text)])
  const bytes = Buffer.from(text, 'utf16le')
  return Buffer.concat([mark, name === 'utf-16be' ? bytes.swap16() : bytes])
}

/** So many different characters of a Chinese text never lie all in the part of their range that Korean has. */
const CERTAINLY_KOREAN = 20

/**
 * Programs write GBK, Big5 and Korean without a word about it, in pairs of bytes. Each has its everyday characters in a
 * range of its own, and texts are made of these.
 */
function legacyEncodingOf(bytes: Buffer): Legacy | undefined {
  let pairs = 0
  // In "20 °C" and "Änderung" one byte of a western encoding and the letter behind it look like Big5 too.
  let alone = 0
  // Arabic words look like pairs too, until a blank stands in the place of a second byte.
  let broken = 0
  let before = 0
  const usual = { gbk: 0, big5: 0 }
  const syllables = new Set<number>()
  let isKorean = true
  for (const code of codesOf(bytes)) {
    const isFirst = before < 0x80
    before = code
    if (code < 0x80) continue
    const lead = code >> 8
    const trail = code & 0xff
    pairs += 1
    if (isFirst && trail < 0x80) alone += 1
    if (code < 0x10000 && trail < 0x40) broken += 1
    if (trail > 0xa0 && ((lead > 0xaf && lead < 0xd8) || (lead > 0xa0 && lead < 0xa4))) usual.gbk += 1
    if (lead > 0xaf && lead < 0xc9 && trail > 0xa0) syllables.add(code)
    else if (lead > 0xac || trail < 0xa1) isKorean = false
    if ((trail > 0xa0 || (trail > 0x3f && trail < 0x7f)) && lead > 0xa0 && lead < 0xc7) usual.big5 += 1
  }
  // Big5 has next to nothing outside of its range; in GBK the traditional characters lie there.
  if (usual.big5 > usual.gbk && usual.big5 > pairs * 0.9 && alone < pairs * 0.7) return 'big5'
  if (isKorean && syllables.size >= CERTAINLY_KOREAN) return 'euc-kr'
  return usual.gbk > pairs / 3 && broken < pairs / 20 ? 'gbk' : undefined
}

/** The characters as numbers: one byte, or two, or four of which the second is a digit. */
function* codesOf(bytes: Buffer): Generator<number> {
  for (let at = 0; at < bytes.length; ) {
    const isSingle = bytes[at]! <= 0x80 || at + 1 === bytes.length
    const isLong = !isSingle && bytes[at + 1]! >= 0x30 && bytes[at + 1]! <= 0x39 && at + 3 < bytes.length
    const length = isSingle ? 1 : isLong ? 4 : 2
    yield bytes.readUIntBE(at, length)
    at += length
  }
}

function encodeLegacy(text: string, name: Legacy, before: Buffer): Buffer {
  const decoder = new TextDecoder(name)
  const codes = new Map<string, number>()
  const add = (code: number) => {
    const bytes = Buffer.alloc(lengthOf(code))
    bytes.writeUIntBE(code, 0, bytes.length)
    const character = decoder.decode(bytes)
    if ([...character].length === 1) codes.set(character, code)
  }
  for (let lead = 0x81; lead < 0xff; lead += 1) {
    for (let trail = 0x40; trail < 0xff; trail += 1) add(lead * 0x100 + trail)
  }
  // Some characters have two codes, such as "€". What the file does not change stays as it was.
  for (const code of new Set(codesOf(before))) add(code)
  const bytes = Buffer.allocUnsafe(text.length * 4)
  let end = 0
  for (const character of text) {
    const code = character < '\x80' ? character.charCodeAt(0) : codes.get(character)
    if (code === undefined)
      throw new Error(
        `The file is in ${name.toUpperCase()}, which has no "${character}". Write something else, or convert the file in the shell first.`,
      )
    end = bytes.writeUIntBE(code, end, lengthOf(code))
  }
  return bytes.subarray(0, end)
}

function lengthOf(code: number): number {
  return code < 0x100 ? 1 : code < 0x10000 ? 2 : 4
}
