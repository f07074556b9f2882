/*
 * Works out the number of each list paragraph in a Word document and writes it into the markup as
 * text. writeNumbers reads the lists and styles from the parts beside the letter, then goes
 * through the paragraphs and asks nextNumber about those that belong to a list. The counts are
 * shared by lists of one family and change with each call, so paragraphs must come once each and
 * in reading order.
 */
import type { Parts } from './office-markup.ts'
import { readPart, relationsOf } from './office-markup.ts'

interface Level {
  start: number
  format: string
  /** Such as "%1.%2", for the numbers of the first two levels. */
  text: string
  /** Paragraphs of this style are of this level. */
  style?: string
}

interface List {
  levels: Level[]
  /** Lists that share it go on with each other's numbers. */
  counts: number[]
  /** But where this one begins, some levels begin anew. */
  restarts: [level: number, start: number][]
}

interface Place {
  list?: string
  level?: number
}

/**
 * The second group stops before w:pPrChange, which holds the properties from before a tracked
 * change.
 */
const PARAGRAPH = /(<w:p\b[^>]*>)(\s*<w:pPr>.*?)(?=<\/w:pPr>|<w:pPrChange\b)/gs

/** Writes before each paragraph the number that it is shown with: without, nobody could look up "see 4.2". */
export function writeNumbers(text: string, parts: Parts, letter: string): string {
  const beside = new Map(relationsOf(parts, letter).map(({ type, part }) => [type, part]))
  const lists = readLists(readPart(parts, beside.get('numbering') ?? ''))
  const styles = readStyles(readPart(parts, beside.get('styles') ?? ''))
  return text.replace(PARAGRAPH, (whole, start, details) => {
    const style = valueIn(details, 'pStyle') ?? ''
    // The paragraph's own values go over those of its style. An id that no list has, such as 0 in
    // Word, thus takes the paragraph out of its style's list.
    const { list: id = '', level }: Place = { ...styles.get(style), ...placeIn(details) }
    const list = lists.get(id)
    if (!list) return whole
    // Without a level, the paragraph takes the one tied to its style, or else the first.
    const ofStyle = list.levels.findIndex((one) => one?.style === style)
    const number = nextNumber(list, level ?? Math.max(ofStyle, 0))
    return number ? `${start}<w:r><w:t xml:space="preserve">${number} </w:t></w:r>${details}` : whole
  })
}

function nextNumber({ levels, counts, restarts }: List, level: number): string {
  // `splice` empties the array, so a list restarts once, at its first paragraph. One less is
  // stored because the count goes up below.
  for (const [at, start] of restarts.splice(0)) counts[at] = start - 1
  const startOf = (at: number) => levels[at]?.start ?? 1
  counts[level] = (counts[level] ?? startOf(level) - 1) + 1
  // Drops deeper levels, so they begin anew. From [4, 1], a paragraph of level 1 makes [4, 2], and
  // "%1.%2" gives 4.2. The next of level 0 leaves [5], and one below it is 5.1.
  counts.length = level + 1
  const { format, text } = levels[level] ?? { format: 'none', text: '' }
  if (format === 'bullet' || format === 'none') return ''
  return text.replace(/%(\d)/g, (_, one) => written(counts[one - 1] ?? startOf(one - 1), levels[one - 1]?.format))
}

function readLists(xml: string): Map<string, List> {
  const families = new Map(
    blocksOf(xml, 'abstractNum', 'abstractNumId').map(([id, family]) => {
      const levels: Level[] = []
      for (const [at, level] of blocksOf(family, 'lvl', 'ilvl'))
        levels[Number(at)] = {
          start: Number(valueIn(level, 'start') ?? 1),
          format: valueIn(level, 'numFmt') ?? 'decimal',
          text: valueIn(level, 'lvlText') ?? '',
          style: valueIn(level, 'pStyle'),
        }
      return [id, { levels, counts: [] as number[] }]
    }),
  )
  const lists = blocksOf(xml, 'num', 'numId').map(([id, list]): [string, List] => {
    const restarts = blocksOf(list, 'lvlOverride', 'ilvl').flatMap(([level, override]): [number, number][] => {
      const start = valueIn(override, 'startOverride')
      return start ? [[Number(level), Number(start)]] : []
    })
    const family = families.get(valueIn(list, 'abstractNumId') ?? '') ?? { levels: [], counts: [] }
    // The copy still points to the family's counts: after 3 in one list, the next list goes on
    // with 4, unless it restarts.
    return [id, { ...family, restarts }]
  })
  return new Map(lists)
}

/** The place that each style gives its paragraphs, by itself or by what it is based on. */
function readStyles(xml: string): Map<string, Place> {
  const styles = new Map(blocksOf(xml, 'style', 'styleId'))
  const placeOf = (id: string, depth = 0): Place => {
    const style = styles.get(id)
    // The depth ends chains of styles that lead back to themselves.
    if (!style || depth > 10) return {}
    return { ...placeOf(valueIn(style, 'basedOn') ?? '', depth + 1), ...placeIn(style) }
  }
  return new Map([...styles.keys()].map((id) => [id, placeOf(id)]))
}

function placeIn(xml: string): Place {
  const list = valueIn(xml, 'numId')
  const level = valueIn(xml, 'ilvl')
  // Leaves out what is missing, as an undefined value would wipe out the inherited one when
  // spread.
  return { ...(list && { list }), ...(/^\d$/.test(level ?? '') && { level: Number(level) }) }
}

function blocksOf(xml: string, name: string, key: string): [id: string, content: string][] {
  const blocks = xml.matchAll(new RegExp(`<w:${name}\\b[^>]*\\bw:${key}="([^"]*)"[^>]*>(.*?)</w:${name}>`, 'gs'))
  return Array.from(blocks, ([, id, content]) => [id!, content!])
}

/**
 * The value stays escaped, since writeNumbers puts level texts back into markup.
 */
function valueIn(xml: string, name: string): string | undefined {
  return new RegExp(`<w:${name}\\b[^>]*\\bw:val="([^"]*)"`).exec(xml)?.[1]
}

/**
 * Must go from large to small, as `written` takes off each value as often as it fits: 1994 becomes
 * m, cm, xc, iv.
 */
const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
})

function written(number: number, format = 'decimal'): string {
  // Beyond, signs are only repeated.
  if (number < 1 || number > 3999) return String(number)
  if (format.startsWith('upper')) return written(number, format.replace('upper', 'lower')).toUpperCase()
  // After z for 26 come aa for 27 and bb for 28.
  if (format === 'lowerLetter') return String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26))
  if (format === 'lowerRoman') {
    let left = number
    return ROMAN.map(([sign, value]) => {
      const times = Math.floor(left / value)
      left %= value
      return sign.repeat(times)
    }).join('')
  }
  // As in 第十二条.
  if (/^(chinese|japanese|taiwanese)Counting/.test(format) && number < 100) {
    const tens = Math.floor(number / 10)
    const ones = number % 10
    const sign = (digit: number) => '一二三四五六七八九'.charAt(digit - 1)
    // 12 gives 十二, with no sign before a single ten, and 20 gives 二十, as `charAt(-1)` is empty.
    return (tens > 1 ? sign(tens) : '') + (tens ? '十' : '') + sign(ones)
  }
  return String(number)
}
