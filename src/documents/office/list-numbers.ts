import type { XmlNode } from './xml.ts'
import { attributeOf, childOf, childrenOf } from './xml.ts'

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

/** The numbers that paragraphs are shown with: without, nobody could look up "see 4.2". */
export class ListNumbers {
  readonly #lists: Map<string, List>
  readonly #styles: Map<string, Place>

  constructor(numbering: XmlNode, styles: XmlNode) {
    this.#lists = readLists(childOf(numbering, 'numbering'))
    this.#styles = readStyles(childOf(styles, 'styles'))
  }

  /** Of the next paragraph, by what is said of it; empty where it has none. */
  next(properties: XmlNode | undefined): string {
    const style = valueIn(properties, 'pStyle') ?? ''
    const { list: id = '', level }: Place = { ...this.#styles.get(style), ...placeIn(properties) }
    const list = this.#lists.get(id)
    if (!list) return ''
    const ofStyle = list.levels.findIndex((one) => one?.style === style)
    return nextNumber(list, level ?? Math.max(ofStyle, 0))
  }
}

function nextNumber({ levels, counts, restarts }: List, level: number): string {
  for (const [at, start] of restarts.splice(0)) counts[at] = start - 1
  const startOf = (at: number) => levels[at]?.start ?? 1
  counts[level] = (counts[level] ?? startOf(level) - 1) + 1
  counts.length = level + 1
  const { format, text } = levels[level] ?? { format: 'none', text: '' }
  if (format === 'bullet' || format === 'none') return ''
  return text.replace(/%(\d)/g, (_, one) => written(counts[one - 1] ?? startOf(one - 1), levels[one - 1]?.format))
}

function readLists(numbering: XmlNode | undefined): Map<string, List> {
  const families = new Map<string, Pick<List, 'levels' | 'counts'>>()
  const byStyle = new Map<string, Pick<List, 'levels' | 'counts'>>()
  const definitions = childrenOf(numbering, 'abstractNum')
  for (const definition of definitions) {
    const levels: Level[] = []
    for (const level of childrenOf(definition, 'lvl')) {
      const at = levelNamed(attributeOf(level, 'ilvl'))
      if (at !== undefined) levels[at] = readLevel(level)
    }
    const family = { levels, counts: [] }
    families.set(attributeOf(definition, 'abstractNumId') ?? '', family)
    const style = valueIn(definition, 'styleLink')
    if (style) byStyle.set(style, family)
  }
  // Others only name the style of a list, whose levels stand elsewhere.
  for (const definition of definitions) {
    const family = byStyle.get(valueIn(definition, 'numStyleLink') ?? '')
    if (family) families.set(attributeOf(definition, 'abstractNumId') ?? '', family)
  }
  const lists = childrenOf(numbering, 'num').map((list): [string, List] => {
    const { levels, counts } = families.get(valueIn(list, 'abstractNumId') ?? '') ?? { levels: [], counts: [] }
    const restarts: List['restarts'] = []
    const own = [...levels]
    for (const override of childrenOf(list, 'lvlOverride')) {
      const at = levelNamed(attributeOf(override, 'ilvl'))
      if (at === undefined) continue
      const start = valueIn(override, 'startOverride')
      const level = childOf(override, 'lvl')
      if (start) restarts.push([at, Number(start)])
      if (level) own[at] = readLevel(level)
    }
    return [attributeOf(list, 'numId') ?? '', { levels: own, counts, restarts }]
  })
  return new Map(lists)
}

function readLevel(level: XmlNode): Level {
  return {
    start: Number(valueIn(level, 'start') ?? 1),
    format: valueIn(level, 'numFmt') ?? 'decimal',
    text: valueIn(level, 'lvlText') ?? '',
    style: valueIn(level, 'pStyle'),
  }
}

/** The place that each style gives its paragraphs, by itself or by what it is based on. */
function readStyles(sheet: XmlNode | undefined): Map<string, Place> {
  const styles = new Map(childrenOf(sheet, 'style').map((style) => [attributeOf(style, 'styleId') ?? '', style]))
  const placeOf = (id: string, depth = 0): Place => {
    const style = styles.get(id)
    if (!style || depth > 10) return {}
    return { ...placeOf(valueIn(style, 'basedOn') ?? '', depth + 1), ...placeIn(childOf(style, 'pPr')) }
  }
  return new Map([...styles.keys()].map((id) => [id, placeOf(id)]))
}

function placeIn(properties: XmlNode | undefined): Place {
  const numbers = childOf(properties, 'numPr')
  const list = valueIn(numbers, 'numId')
  const level = levelNamed(valueIn(numbers, 'ilvl'))
  return { ...(list && { list }), ...(level !== undefined && { level }) }
}

/** There are nine. A damaged document may name a level beyond all reason, and would cost as much. */
function levelNamed(level: string | undefined): number | undefined {
  return level && /^\d$/.test(level) ? Number(level) : undefined
}

function valueIn(node: XmlNode | undefined, name: string): string | undefined {
  const found = childOf(node, name)
  return found && attributeOf(found, 'val')
}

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
    return (tens > 1 ? sign(tens) : '') + (tens ? '十' : '') + sign(ones)
  }
  return String(number)
}
