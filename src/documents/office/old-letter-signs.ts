import type { Instruction } from './old-letter-formats.ts'
import { formatsIn, lastBefore } from './old-letter-formats.ts'
import { isSignFont, signOf } from './sign-fonts.ts'
import type { Place } from './word-looks.ts'
import { RAISED, withPlace } from './word-looks.ts'

/** These say of letters that they stand for a sign of a font, and which font they have. */
const SIGN = 0x6a09
const FONT = 0x4a4f
/** Letters that were deleted while changes were tracked. */
const DELETED = 0x0800
/** Letters above or below the line. */
const PLACE = 0x2a48
const HEIGHT = 0x4845
/** Where more is told of the letter: a picture, or a box of a form. */
const MORE = 0x6a03
/** Stands for such a thing. */
export const OBJECT = '\u0001'

interface Run {
  start: number
  end: number
  sign?: string
  font?: string
  more?: number
  isDeleted?: boolean
  place?: Place
}

/** Answers what shows at a place of the file whose letters are not the text that people see. */
export function readSigns(
  letter: Buffer,
  table: Buffer,
  more: Buffer = Buffer.alloc(0),
): (sign: string, place: () => number) => string {
  const fonts = readFonts(letter, table)
  const runs: Run[] = []
  for (const { start, end, instructions } of formatsIn(letter, table, 'letters')) {
    const said = readRun(instructions, fonts)
    if (Object.keys(said).length) runs.push({ start, end, ...said })
  }
  runs.sort((one, other) => one.start - other.start)
  return (sign, placeOf) => {
    const place = runs.length ? placeOf() : -1
    const found = lastBefore(runs, place)
    const run = found && place < found.end ? found : undefined
    if (run?.isDeleted) return ''
    if (sign === OBJECT) return formField(more, run?.more)
    // Programs that know nothing of such a sign show a bracket.
    if (sign === '(' && run?.sign) return run.sign
    if (sign < '\uf000' || sign > '\uf0ff') return withPlace(sign, run?.place)
    return signOf(run?.font ?? '', sign.charCodeAt(0))
  }
}

function readRun(instructions: Iterable<Instruction>, fonts: readonly string[]): Omit<Run, 'start' | 'end'> {
  const run: Omit<Run, 'start' | 'end'> = {}
  for (const { code, operand } of instructions) {
    if (code === SIGN && operand.length >= 4) {
      run.sign = signOf(fonts[operand.readUInt16LE(0)] ?? '', operand.readUInt16LE(2))
    }
    if (code === MORE && operand.length >= 4) run.more = operand.readUInt32LE(0)
    if (code === DELETED && operand[0] === 1) run.isDeleted = true
    if (code === PLACE && operand[0]) run.place = operand[0] === 1 ? 'above' : 'below'
    if (code === HEIGHT && operand.length >= 2 && operand.readInt16LE(0) >= RAISED) run.place = 'above'
    const font = code === FONT && operand.length >= 2 ? fonts[operand.readUInt16LE(0)] : undefined
    if (isSignFont(font)) run.font = font
  }
  return run
}

/** What shows of a form's box or list: the user's choice, or else the one that it was made with. */
function formField(more: Buffer, place = more.length): string {
  if (place + 16 > more.length) return ''
  const form = more.subarray(place + more.readUInt16LE(place + 4))
  if (form.length < 16) return ''
  const flags = form.readUInt16LE(4)
  const left = (flags >> 2) & 0x1f
  const made = 14 + form.readUInt16LE(10) * 2
  const state = left === 25 ? (form[made] ?? 0) : left
  return (flags & 3) === LIST ? (entriesAt(form, made + 2)[state] ?? '') : state === 1 ? '☒' : '☐'
}

const LIST = 2

/** Between what was chosen first and the entries of the list stand five texts, such as its help. */
function entriesAt(form: Buffer, start: number): string[] {
  let at = start
  const readText = (more: number) => {
    const end = at + 2 + (at + 2 <= form.length ? form.readUInt16LE(at) : 0) * 2
    const text = form.toString('utf16le', at + 2, end)
    at = end + more
    return text
  }
  for (let text = 0; text < 5; text += 1) readText(2)
  const count = at + 6 <= form.length ? form.readUInt16LE(at + 2) : 0
  at += 6
  return Array.from({ length: Math.min(count, 25) }, () => readText(0))
}

function readFonts(letter: Buffer, table: Buffer): string[] {
  const from = letter.readUInt32LE(0x112)
  const list = table.subarray(from, from + letter.readUInt32LE(0x116))
  const names: string[] = []
  for (let at = 4; at < list.length; at += list[at]! + 1) {
    const name = list.subarray(at + 40, at + list[at]! + 1).toString('utf16le')
    names.push(name.split('\0')[0]!)
  }
  return names
}
