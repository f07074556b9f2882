import type { Instruction } from './old-letter-formats.ts'
import { formatsIn } from './old-letter-formats.ts'
import { isSignFont, signOf } from './sign-fonts.ts'

/** These say of letters that they stand for a sign of a font, and which font they have. */
const SIGN = 0x6a09
const FONT = 0x4a4f

interface Run {
  start: number
  end: number
  sign?: string
  font?: string
}

/** Answers for a place in the file what shows there, when that is a sign of a font with others than letters. */
export function readSigns(letter: Buffer, table: Buffer): (sign: string, place: () => number) => string {
  const fonts = readFonts(letter, table)
  const runs: Run[] = []
  for (const { start, end, instructions } of formatsIn(letter, table, 'letters')) {
    const said = readRun(instructions, fonts)
    if (said.sign !== undefined || said.font !== undefined) runs.push({ start, end, ...said })
  }
  const runAt = (place: number) => runs.find(({ start, end }) => start <= place && place < end)
  return (sign, place) => {
    // Programs that know nothing of such a sign show a bracket.
    if (sign === '(') return runAt(place())?.sign ?? sign
    if (sign < '\uf000' || sign > '\uf0ff') return sign
    return signOf(runAt(place())?.font ?? '', sign.charCodeAt(0))
  }
}

function readRun(instructions: Iterable<Instruction>, fonts: readonly string[]): Pick<Run, 'sign' | 'font'> {
  const run: Pick<Run, 'sign' | 'font'> = {}
  for (const { code, operand } of instructions) {
    if (code === SIGN && operand.length >= 4) {
      run.sign = signOf(fonts[operand.readUInt16LE(0)] ?? '', operand.readUInt16LE(2))
    }
    const font = code === FONT && operand.length >= 2 ? fonts[operand.readUInt16LE(0)] : undefined
    if (isSignFont(font)) run.font = font
  }
  return run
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
