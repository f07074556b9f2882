import type { Instruction } from './old-letter-formats.ts'
import { formatsIn } from './old-letter-formats.ts'
import { isSignFont, signOf } from './sign-fonts.ts'

/** These say of letters that they stand for a sign of a font, and which font they have. */
const SIGN = 0x6a09
const FONT = 0x4a4f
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
}

/** Answers for a place in the file what shows there, when that is a sign of a font with others than letters. */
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
  const runAt = (place: number) => runs.find(({ start, end }) => start <= place && place < end)
  return (sign, place) => {
    if (sign === OBJECT) return checkBox(more, runAt(place())?.more)
    // Programs that know nothing of such a sign show a bracket.
    if (sign === '(') return runAt(place())?.sign ?? sign
    if (sign < '\uf000' || sign > '\uf0ff') return sign
    return signOf(runAt(place())?.font ?? '', sign.charCodeAt(0))
  }
}

function readRun(instructions: Iterable<Instruction>, fonts: readonly string[]): Omit<Run, 'start' | 'end'> {
  const run: Omit<Run, 'start' | 'end'> = {}
  for (const { code, operand } of instructions) {
    if (code === SIGN && operand.length >= 4) {
      run.sign = signOf(fonts[operand.readUInt16LE(0)] ?? '', operand.readUInt16LE(2))
    }
    if (code === MORE && operand.length >= 4) run.more = operand.readUInt32LE(0)
    const font = code === FONT && operand.length >= 2 ? fonts[operand.readUInt16LE(0)] : undefined
    if (isSignFont(font)) run.font = font
  }
  return run
}

/** A box of a form is as its user has left it, or as it was made. */
function checkBox(more: Buffer, place = more.length): string {
  if (place + 16 > more.length) return ''
  const form = more.subarray(place + more.readUInt16LE(place + 4))
  if (form.length < 14) return ''
  const left = (form.readUInt16LE(4) >> 2) & 0x1f
  const made = 14 + form.readUInt16LE(10) * 2
  const isChecked = left === 25 ? form[made] === 1 : left === 1
  return isChecked ? '☒' : '☐'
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
