const PAGE_BYTES = 512

/** Where the list of each kind is named, how many bytes an entry of its pages has, and how many a page holds. */
const KINDS = {
  letters: { list: 0xfa, entryBytes: 1, most: 101 },
  paragraphs: { list: 0x102, entryBytes: 13, most: 29 },
}

/** What an old letter says of a run of letters or of a paragraph, by its place in the file. */
export interface Format {
  start: number
  end: number
  instructions: Iterable<Instruction>
}

export interface Instruction {
  code: number
  /** What is said begins here. */
  operand: Buffer
}

export function* formatsIn(letter: Buffer, table: Buffer, kind: keyof typeof KINDS): Generator<Format> {
  const { list: place, entryBytes, most } = KINDS[kind]
  const from = letter.readUInt32LE(place)
  const list = table.subarray(from, from + letter.readUInt32LE(place + 4))
  const pages = Math.max(0, Math.floor((list.length - 4) / 8))
  for (let index = 0; index < pages; index += 1) {
    const number = list.readUInt32LE((pages + 1) * 4 + index * 4) & 0x3fffff
    const page = letter.subarray(number * PAGE_BYTES, (number + 1) * PAGE_BYTES)
    if (page.length < PAGE_BYTES) continue
    const count = Math.min(page[PAGE_BYTES - 1]!, most)
    for (let entry = 0; entry < count; entry += 1) {
      const at = page[(count + 1) * 4 + entry * entryBytes]! * 2
      if (!at) continue
      yield {
        start: page.readUInt32LE(entry * 4),
        end: page.readUInt32LE(entry * 4 + 4),
        instructions: instructionsIn(kind === 'letters' ? ofLetters(page, at) : ofParagraph(page, at)),
      }
    }
  }
}

function ofLetters(page: Buffer, at: number): Buffer {
  return page.subarray(at + 1, at + 1 + page[at]!)
}

function ofParagraph(page: Buffer, at: number): Buffer {
  const isLong = page[at] === 0
  const length = isLong ? page[at + 1]! * 2 : page[at]! * 2 - 1
  const start = at + (isLong ? 2 : 1)
  // The number of its style comes first.
  return page.subarray(start + 2, start + length)
}

function* instructionsIn(bytes: Buffer): Generator<Instruction> {
  for (let at = 0; at + 2 < bytes.length; ) {
    const code = bytes.readUInt16LE(at)
    yield { code, operand: bytes.subarray(at + 2) }
    at += 2 + operandBytes(bytes, at, code)
  }
}

function operandBytes(bytes: Buffer, at: number, code: number): number {
  const fixed = [1, 1, 2, 4, 2, 2, 0, 3][code >> 13]!
  if (fixed) return fixed
  // The definition of a table has a longer length than all others.
  if (at + 4 > bytes.length) return 1
  return code === 0xd608 ? bytes.readUInt16LE(at + 2) + 1 : bytes[at + 2]! + 1
}

/** The last of a sorted list that begins there or before. */
export function lastBefore<Item extends { start: number }>(items: readonly Item[], at: number): Item | undefined {
  let low = 0
  let high = items.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (items[middle]!.start <= at) low = middle + 1
    else high = middle
  }
  return items[low - 1]
}
