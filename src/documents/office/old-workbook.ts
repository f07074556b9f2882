import { decodeText } from './code-pages.ts'
import type { CompoundFile } from './compound-file.ts'
import { UNREAD_OBJECT } from './drawn-text.ts'
import { openOldWorkbook } from './excel-password.ts'
import { Grid } from './grid.ts'
import { NumberFormats } from './shown-number.ts'
import { withSigns } from './sign-fonts.ts'
import type { Place } from './word-looks.ts'
import { withPlace } from './word-looks.ts'
import type { Sheet } from './workbook.ts'

/** What the records of a workbook tell, by their numbers. */
const RECORD = {
  begin: 0x809,
  beginOlder: [0x009, 0x209, 0x409],
  end: 0x0a,
  continued: 0x3c,
  codePage: 0x42,
  from1904: 0x22,
  locked: 0x2f,
  sheet: 0x85,
  texts: 0xfc,
  format: 0x41e,
  olderFormat: 0x1e,
  font: 0x31,
  style: 0xe0,
  olderStyles: [0x43, 0x243, 0x443],
  sharedText: 0xfd,
  text: 0x204,
  olderText: 0x04,
  markedText: 0xd6,
  number: 0x203,
  olderNumber: 0x03,
  olderWhole: 0x02,
  short: 0x27e,
  shorts: 0xbd,
  formula: 0x06,
  olderFormulas: [0x206, 0x406],
  result: 0x207,
  olderResult: 0x07,
  truth: 0x205,
  note: 0x1c,
  object: 0x5d,
  objectText: 0x1b6,
} as const

const ERRORS: Readonly<Record<number, string>> = {
  0: '#NULL!',
  7: '#DIV/0!',
  15: '#VALUE!',
  23: '#REF!',
  29: '#NAME?',
  36: '#NUM!',
  42: '#N/A',
}

/** The kind of a part that begins, where that is a chart. */
const CHART = 0x20
/** Where the letters of a font stand. */
const PLACES: readonly (Place | undefined)[] = [undefined, 'above', 'below']

/** All sheets of a workbook from before 2007, each as it shows its cells. */
export function readOldWorkbook(file: CompoundFile | Uint8Array): Sheet[] {
  const stream = file instanceof Uint8Array ? Buffer.from(file) : file.stream('Workbook', 'Book', 'WORKBOOK', 'BOOK')
  if (!stream) throw new Error('Failed to parse XLS: there is no workbook in the document.')
  return new OldWorkbook(stream).read()
}

interface OldRecord {
  type: number
  data: Buffer
  /** Of long ones, where each of the further pieces begins. */
  seams: number[]
}

class OldWorkbook {
  #stream: Buffer
  readonly #numbers = new NumberFormats()
  /** The number format of each style of cells. */
  readonly #styles: number[] = []
  readonly #fonts: { name: string; place?: Place }[] = []
  /** The number of the font of each style of cells. */
  readonly #styleFonts: number[] = []
  #texts: MarkedText[] = []
  #codePage = 1252
  /** Whether texts say themselves how they are written, as they do since 1997. */
  #isUnicode = false
  #isCounting = false
  #formats = 0

  constructor(stream: Buffer) {
    this.#stream = stream
  }

  read(): Sheet[] {
    const sheets: { name: string; place: number }[] = []
    for (const { type, data, seams } of this.#recordsFrom(0)) {
      if (type === RECORD.locked) this.#open(data)
      if (type === RECORD.sheet) sheets.push({ name: this.#shortText(data, 6), place: data.readUInt32LE(0) })
      else if (type === RECORD.texts) this.#texts = readSharedTexts(data, seams)
      else this.#learn(type, data)
    }
    // The oldest workbooks are one sheet and no more.
    const found = sheets.length ? sheets : [{ name: '', place: 0 }]
    return found.map(({ name, place }, index) => {
      const { cells, beside } = this.#sheetAt(place)
      const lines = [...cells.map((row) => row.join('\t')), ...beside]
      return { pageNumber: index + 1, sheetName: name, content: lines.join('\n'), cells, formulas: '' }
    })
  }

  #open(lock: Buffer): void {
    const open = openOldWorkbook(this.#stream, lock)
    if (!open) throw new Error('The document is protected by a password.')
    this.#stream = open
  }

  /** What counts for all sheets. */
  #learn(type: number, data: Buffer): void {
    if (type === RECORD.codePage) this.#codePage = data.readUInt16LE(0)
    else if (type === RECORD.from1904) this.#numbers.isFrom1904 = data[0] === 1
    else if (type === RECORD.format)
      this.#numbers.define(this.#formatId(data.readUInt16LE(0)), this.#longText(data, 2, !this.#isUnicode))
    else if (type === RECORD.olderFormat) this.#numbers.define(this.#formatId(), this.#longText(data, 0, true))
    else if (type === RECORD.font) this.#fonts.push({ name: this.#shortText(data, 14), place: PLACES[data[8]!] })
    else if (type === RECORD.style) {
      this.#styles.push(data.readUInt16LE(2))
      this.#styleFonts.push(data.readUInt16LE(0))
    } else if (type === 0x443) this.#styles.push(data[1]!)
    else if (type === 0x243) this.#styles.push(data[1]!)
  }

  /** Before 1993 the formats have no numbers, and count in their order. */
  #formatId(own?: number): number {
    if (own !== undefined && !this.#isCounting) return own
    this.#formats += 1
    return this.#formats - 1
  }

  #sheetAt(place: number): { cells: string[][]; beside: string[] } {
    const grid = new Grid()
    const beside: string[] = []
    let awaited: { row: number; column: number; style: number } | undefined
    for (const { type, data, seams } of this.#recordsFrom(place)) {
      if (type === RECORD.begin) {
        beside.push(UNREAD_OBJECT)
        continue
      }
      if (type === RECORD.objectText) {
        const text = objectText(data, seams)
        if (text.trim()) beside.push(`[text box: ${text.trim()}]`)
        continue
      }
      if (type === RECORD.result || type === RECORD.olderResult) {
        if (awaited) grid.add(awaited.row, awaited.column, this.#shownText(this.#longText(data, 0), awaited.style))
        awaited = undefined
        continue
      }
      if (data.length < 6) {
        this.#learn(type, data)
        continue
      }
      const row = data.readUInt16LE(0)
      const column = data.readUInt16LE(2)
      const add = (text: string) => grid.add(row, column, text)
      const shown = (value: number, style = data.readUInt16LE(4)) => this.#numbers.show(value, this.#styles[style])
      const addText = (text: string) => add(this.#shownText(text, data.readUInt16LE(4)))
      if (type === RECORD.sharedText) addText(this.#signsIn(this.#texts[data.readUInt32LE(6)], data.readUInt16LE(4)))
      else if (type === RECORD.text || type === RECORD.markedText) addText(this.#longText(data, 6))
      else if (type === RECORD.olderText) add(decodeText(data.subarray(8, 8 + data[7]!), this.#codePage))
      else if (type === RECORD.number) add(shown(data.readDoubleLE(6)))
      else if (type === RECORD.olderNumber) add(shown(data.readDoubleLE(7), 0))
      else if (type === RECORD.olderWhole) add(shown(data.readUInt16LE(7), 0))
      else if (type === RECORD.short) add(shown(shortNumber(data, 6)))
      else if (type === RECORD.truth) add(data[7] ? (ERRORS[data[6]!] ?? '#N/A') : data[6] ? 'TRUE' : 'FALSE')
      else if (type === RECORD.shorts) {
        for (let at = 4, next = column; at + 8 <= data.length; at += 6, next += 1)
          grid.add(row, next, shown(shortNumber(data, at + 2), data.readUInt16LE(at)))
      } else if (type === RECORD.formula || (RECORD.olderFormulas as readonly number[]).includes(type)) {
        const value = data.subarray(6, 14)
        if (value.readUInt16LE(6) !== 0xffff) add(shown(value.readDoubleLE(0)))
        else if (value[0] === 0) awaited = { row, column, style: data.readUInt16LE(4) }
        else if (value[0] === 1) add(value[2] ? 'TRUE' : 'FALSE')
        else if (value[0] === 2) add(ERRORS[value[2]!] ?? '#N/A')
      } else this.#learn(type, data)
    }
    return { cells: grid.rows(), beside }
  }

  #shownText(text: string, style: number): string {
    return this.#numbers.showText(text, this.#styles[style])
  }

  /** What a text shows in a cell of this style. */
  #signsIn({ text, marks }: MarkedText = { text: '', marks: [] }, style: number): string {
    const runs = [{ start: 0, font: this.#styleFonts[style] ?? 0 }, ...marks]
    const shown = runs.map(({ start, font }, index) => {
      // There is no font with the number 4.
      const { name, place } = this.#fonts[font > 4 ? font - 1 : font] ?? {}
      return withPlace(withSigns(text.slice(start, runs[index + 1]?.start), name), place)
    })
    return shown.join('')
  }

  /**
   * The records from a place to the end of what begins there. What begins and ends in between has numbers of its own;
   * of charts, also where one fills the sheet, there is nothing but their beginning.
   */
  *#recordsFrom(place: number): Generator<OldRecord> {
    let depth = 0
    for (let at = place; at + 4 <= this.#stream.length; ) {
      const type = this.#stream.readUInt16LE(at)
      let end = at + 4 + this.#stream.readUInt16LE(at + 2)
      const pieces = [this.#stream.subarray(at + 4, end)]
      const seams: number[] = []
      let length = pieces[0]!.length
      while (end + 4 <= this.#stream.length && this.#stream.readUInt16LE(end) === RECORD.continued) {
        const next = end + 4 + this.#stream.readUInt16LE(end + 2)
        pieces.push(this.#stream.subarray(end + 4, next))
        seams.push(length)
        length += pieces.at(-1)!.length
        end = next
      }
      at = end
      if (type === RECORD.begin || (RECORD.beginOlder as readonly number[]).includes(type)) {
        depth += 1
        // Sheets may claim to be newer than the workbook that they lie in.
        if (depth === 1 && place === 0) {
          this.#isUnicode = type === RECORD.begin && pieces[0]!.readUInt16LE(0) >= 0x600
          this.#isCounting = type !== RECORD.begin
        }
        if (type === RECORD.begin && pieces[0]!.readUInt16LE(2) === CHART) {
          yield { type, data: pieces[0]!, seams }
          if (depth === 1) return
        }
      } else if (type === RECORD.end) {
        depth -= 1
        if (depth <= 0) return
      } else if (depth === 1) yield { type, data: pieces.length > 1 ? Buffer.concat(pieces) : pieces[0]!, seams }
      else if (depth === 0) throw new Error('Failed to parse XLS: the document is damaged.')
    }
  }

  #longText(data: Buffer, at: number, isShort = false): string {
    const length = isShort ? data[at]! : data.readUInt16LE(at)
    return this.#textAt(data, at + (isShort ? 1 : 2), length)
  }

  #shortText(data: Buffer, at: number): string {
    return this.#textAt(data, at + 1, data[at]!)
  }

  #textAt(data: Buffer, at: number, length: number): string {
    if (!this.#isUnicode) return decodeText(data.subarray(at, at + length), this.#codePage)
    const isWide = (data[at]! & 1) === 1
    const bytes = data.subarray(at + 1, at + 1 + length * (isWide ? 2 : 1))
    return isWide ? bytes.toString('utf16le') : bytes.toString('latin1')
  }
}

/** A number in four bytes: a whole one, or the beginning of a fraction, perhaps a hundredth of it. */
function shortNumber(data: Buffer, at: number): number {
  const bits = data.readInt32LE(at)
  const wide = Buffer.alloc(8)
  wide.writeInt32LE(bits & ~3, 4)
  const value = bits & 2 ? bits >> 2 : wide.readDoubleLE(0)
  return bits & 1 ? value / 100 : value
}

interface MarkedText {
  text: string
  /** Where other fonts than the cell's begin. */
  marks: { start: number; font: number }[]
}

/** Texts that many cells share. One that goes on in the next piece says there anew how it is written. */
function readSharedTexts(data: Buffer, seams: readonly number[]): MarkedText[] {
  const texts: MarkedText[] = []
  const count = data.readUInt32LE(4)
  let at = 8
  let seam = 0
  while (texts.length < count && at + 3 <= data.length) {
    const length = data.readUInt16LE(at)
    let flags = data[at + 2]!
    at += 3
    const marks = flags & 8 ? data.readUInt16LE(at) * 4 : 0
    if (flags & 8) at += 2
    const reading = flags & 4 ? data.readUInt32LE(at) : 0
    if (flags & 4) at += 4
    let text = ''
    while (text.length < length && at < data.length) {
      while (seams[seam] !== undefined && seams[seam]! < at) seam += 1
      if (seams[seam] === at) {
        flags = data[at]!
        at += 1
        seam += 1
      }
      const isWide = (flags & 1) === 1
      const limit = seams[seam] ?? data.length
      const bytes = Math.min((length - text.length) * (isWide ? 2 : 1), limit - at)
      if (bytes <= 0) break
      text += data.toString(isWide ? 'utf16le' : 'latin1', at, at + bytes)
      at += bytes
    }
    const fonts = Array.from({ length: marks / 4 }, (_, index) => data.subarray(at + index * 4, at + index * 4 + 4))
    texts.push({
      text,
      marks: fonts
        .filter((mark) => mark.length === 4)
        .map((mark) => ({ start: mark.readUInt16LE(0), font: mark.readUInt16LE(2) })),
    })
    at += marks + reading
  }
  return texts
}

/** A text box or a remark. Its text begins in the second piece. */
function objectText(data: Buffer, [start, end = data.length]: readonly number[]): string {
  if (start === undefined) return ''
  const isWide = (data[start]! & 1) === 1
  return data.toString(isWide ? 'utf16le' : 'latin1', start + 1, end)
}
