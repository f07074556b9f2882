import { codePageOfLanguage, decodeText } from './code-pages.ts'
import type { CompoundFile } from './compound-file.ts'
import { UNREAD_OBJECT } from './drawn-text.ts'
import type { EngineResult } from './engine-result.ts'
import { equationFieldText } from './equation-field.ts'
import type { Format, Instruction } from './old-letter-formats.ts'
import { formatsIn, lastBefore } from './old-letter-formats.ts'
import { OBJECT, readSigns } from './old-letter-signs.ts'

/** The first version that keeps its text in pieces, as all later ones do. */
const WORD_97 = 0xc1
/** These say of a paragraph that it stands in a table, and that it ends a row there. */
const IN_TABLE = 0x2416
const ENDS_ROW = 0x2417
/** Of the end of a row with many columns, that is said elsewhere. */
const SAID_ELSEWHERE = [0x6645, 0x6646, 0x646b]

/** The text of a letter from before 2007, in the order in which it is read. */
export function readOldLetter(file: CompoundFile): Pick<EngineResult, 'content' | 'tables'> {
  const letter = file.stream('WordDocument')
  if (!letter || letter.length < 0x200) throw new Error('The document is damaged.')
  if (letter.readUInt16LE(2) < WORD_97) {
    throw new Error(
      'The document was written by a version of Word before 97, which can’t be read. Save it anew as .docx.',
    )
  }
  const flags = letter.readUInt16LE(10)
  if (flags & 0x100) throw new Error('The document is protected by a password.')
  const table = file.stream(flags & 0x200 ? '1Table' : '0Table', '1Table', '0Table')
  if (!table) throw new Error('The document is damaged.')

  const pieces = readPieces(letter, table)
  const text = pieces.map((piece) => piece.text).join('')
  const placeOf = (at: number) => {
    const piece = lastBefore(pieces, at)
    return piece ? piece.place + (at - piece.start) * piece.characterBytes : -1
  }
  const roles = readRoles(letter, table)
  const roleOf = (at: number) => roles(placeOf(at))
  const signs = readSigns(letter, table, file.stream('Data'))
  const signOf = (at: number, sign: string) => signs(sign, () => placeOf(at))

  // One text after the other, by the number of their characters.
  const lengths = [0x4c, 0x50, 0x54, 0x5c, 0x60, 0x64, 0x68].map((at) => letter.readUInt32LE(at))
  // Between the headers and the remarks there was once room for macros.
  lengths.splice(3, 0, letter.readUInt32LE(0x58))
  const names = ['', 'Footnotes', 'Headers and footers', '', 'Comments', 'Endnotes', 'Text boxes', 'Text boxes']
  const tables: string[][][] = []
  const sections: string[] = []
  let start = 0
  for (const [index, length] of lengths.entries()) {
    const read = readText(text, { start, end: start + length, roleOf, signOf })
    start += length
    const lines = read.lines.join('\n').trim()
    if (!lines || index === 3) continue
    tables.push(...read.tables)
    sections.push(names[index] ? `${names[index]}:\n${lines}` : lines)
  }
  return { content: sections.join('\n\n'), tables: tables.map((cells) => ({ cells })) }
}

interface Piece {
  /** The number of its first character in the text. */
  start: number
  /** Where it lies in the file. */
  place: number
  characterBytes: 1 | 2
  text: string
}

/** A letter that was changed often has its text in many places of the file. */
function readPieces(letter: Buffer, table: Buffer): Piece[] {
  let at = letter.readUInt32LE(0x1a2)
  const end = at + letter.readUInt32LE(0x1a6)
  while (at < end && table[at] === 1) at += 3 + table.readUInt16LE(at + 1)
  if (table[at] !== 2) throw new Error('The document is damaged.')
  const bytes = table.readUInt32LE(at + 1)
  const list = table.subarray(at + 5, at + 5 + bytes)
  const codePage = codePageOfLanguage(letter.readUInt16LE(6))
  const count = Math.floor((list.length - 4) / 12)
  return Array.from({ length: count }, (_, index) => {
    const start = list.readUInt32LE(index * 4)
    const length = Math.max(0, list.readUInt32LE(index * 4 + 4) - start)
    const where = list.readUInt32LE((count + 1) * 4 + index * 8 + 2)
    const isNarrow = (where & 0x40000000) !== 0
    const place = isNarrow ? (where & 0x3fffffff) / 2 : where
    const characterBytes = isNarrow ? 1 : 2
    const raw = letter.subarray(place, place + length * characterBytes)
    const text = isNarrow ? decodeText(raw, isForeign(raw) ? codePage : undefined) : raw.toString('utf16le')
    // A file that was cut would shift all that follows.
    return { start, place, characterBytes, text: text.padEnd(length, ' ') }
  })
}

/** Narrow text should be Western, and some programs write their own alphabet: more than accents among plain letters. */
function isForeign(text: Uint8Array): boolean {
  let plain = 0
  let others = 0
  for (const sign of text) {
    if (sign >= 0xc0) others += 1
    else if (sign >= 0x41) plain += 1
  }
  return others > plain
}

/** What a paragraph is to a table. */
type Role = 'cell' | 'row-end' | undefined

/** Answers for a place in the file what the paragraph there is to a table. */
function readRoles(letter: Buffer, table: Buffer): (place: number) => Role {
  const found: (Pick<Format, 'start' | 'end'> & { role: Role })[] = []
  for (const { start, end, instructions } of formatsIn(letter, table, 'paragraphs')) {
    const role = roleIn(instructions)
    if (role) found.push({ start, end, role })
  }
  found.sort((one, other) => one.start - other.start)
  return (place) => {
    const paragraph = lastBefore(found, place)
    return paragraph && place < paragraph.end ? paragraph.role : undefined
  }
}

function roleIn(instructions: Iterable<Instruction>): Role {
  let role: Role
  for (const { code, operand } of instructions) {
    const isSaid = operand[0] === 1
    if ((code === ENDS_ROW && isSaid) || SAID_ELSEWHERE.includes(code)) return 'row-end'
    if (code === IN_TABLE && isSaid) role = 'cell'
  }
  return role
}

interface Stretch {
  start: number
  end: number
  roleOf: (at: number) => Role
  /** What shows there; nothing for what was taken out. */
  signOf: (at: number, sign: string) => string
}

const CELL_END = '\u0007'
const FIELD_BEGIN = '\u0013'
const FIELD_RESULT = '\u0014'
const FIELD_END = '\u0015'

function readText(text: string, { start, end, roleOf, signOf }: Stretch) {
  const lines: string[] = []
  const tables: string[][][] = []
  let line = ''
  let cells: string[] = []
  let rows: string[][] | undefined
  /** Of each field that has begun, whether its result has. What comes before that is an instruction. */
  const fields: boolean[] = []
  const endRow = () => {
    if (!rows) {
      rows = []
      tables.push(rows)
    }
    rows.push(cells)
    lines.push(cells.map((cell) => cell.replace(/\s*\n\s*/g, ' ')).join('\t'))
    cells = []
  }
  for (let at = start; at < Math.min(end, text.length); at += 1) {
    const sign = text[at]!
    if (sign === FIELD_BEGIN) fields.push(false)
    else if (sign === FIELD_RESULT && fields.length) {
      fields[fields.length - 1] = true
      const instruction = text.slice(text.lastIndexOf(FIELD_BEGIN, at) + 1, at)
      if (/^\s*EMBED\b/.test(instruction) && !fields.includes(false)) line += UNREAD_OBJECT
    } else if (sign === FIELD_END) {
      const hasResult = fields.pop()
      const isShown = hasResult === false && !fields.includes(false)
      if (isShown) line += equationFieldText(text.slice(text.lastIndexOf(FIELD_BEGIN, at) + 1, at))
    } else if (sign === OBJECT && /FORM(CHECKBOX|DROPDOWN)\s*$/.test(text.slice(Math.max(0, at - 20), at)))
      line += signOf(at, OBJECT)
    else if (fields.includes(false)) continue
    else if (sign === CELL_END && roleOf(at) === 'row-end') endRow()
    else if (sign === CELL_END) {
      cells.push(line.trim())
      line = ''
    } else if (sign === '\r' && roleOf(at) !== 'cell') {
      if (cells.length) endRow()
      rows = undefined
      lines.push(line)
      line = ''
    } else if (sign >= ' ' || SIGNS[sign]) {
      const shown = signOf(at, sign)
      line += SIGNS[shown] ?? shown
    }
  }
  if (cells.length) endRow()
  if (line) lines.push(line)
  return { lines, tables }
}

/** Line and page breaks, and hyphens that always or only sometimes show. Other signs stand for pictures and notes. */
const SIGNS: Readonly<Record<string, string>> = {
  '\t': '\t',
  '\r': '\n',
  '\v': '\n',
  '\f': '\n',
  '\u001e': '-',
  '\u00ad': '',
}
