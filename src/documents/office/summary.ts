import { decodeText } from './code-pages.ts'
import type { CompoundFile } from './compound-file.ts'
import type { Parts } from './parts.ts'
import { parsePart } from './parts.ts'
import { textOf } from './xml.ts'

/** What a document says of itself: its title, its author, when it was made. */
export type Summary = Record<string, string>

const TOLD = [
  'title',
  'subject',
  'creator',
  'keywords',
  'description',
  'category',
  'lastModifiedBy',
  'created',
  'modified',
]

export function summaryOf(parts: Parts): Summary {
  const [properties] = parsePart(parts, 'docProps/core.xml').children.filter((node) => typeof node === 'object')
  const found = (properties?.children ?? []).flatMap((node) => {
    if (typeof node === 'string' || !TOLD.includes(node.name)) return []
    const text = textOf(node).trim()
    return text ? [[node.name, text]] : []
  })
  return Object.fromEntries(found)
}

/** By the numbers that older documents have for them. */
const NUMBERED: Readonly<Record<number, string>> = {
  2: 'title',
  3: 'subject',
  4: 'creator',
  5: 'keywords',
  6: 'description',
  8: 'lastModifiedBy',
  12: 'created',
  13: 'modified',
}
const CODE_PAGE = 1
/** Milliseconds from 1601, from which Windows counts, to 1970. */
const EPOCH_MS = 11_644_473_600_000

export function oldSummaryOf(file: CompoundFile): Summary {
  const stream = file.stream('\u0005SummaryInformation')
  try {
    return stream ? readProperties(stream.subarray(stream.readUInt32LE(44))) : {}
  } catch {
    // The document can be read all the same.
    return {}
  }
}

function readProperties(set: Buffer): Summary {
  const places = new Map<number, number>()
  const count = Math.min(set.readUInt32LE(4), 100)
  for (let index = 0; index < count; index += 1)
    places.set(set.readUInt32LE(8 + index * 8), set.readUInt32LE(12 + index * 8))
  const codePage = places.has(CODE_PAGE) ? set.readUInt16LE(places.get(CODE_PAGE)! + 4) : undefined
  const summary: Summary = {}
  for (const [number, name] of Object.entries(NUMBERED)) {
    const place = places.get(Number(number))
    const value = place === undefined ? '' : readValue(set.subarray(place), codePage)
    if (value) summary[name] = value
  }
  return summary
}

function readValue(value: Buffer, codePage: number | undefined): string {
  const type = value.readUInt16LE(0)
  if (type === 64) {
    const ms = Number(value.readBigUInt64LE(4) / 10_000n) - EPOCH_MS
    return ms > 0 ? new Date(ms).toISOString() : ''
  }
  const length = value.readUInt32LE(4)
  const text =
    type === 31
      ? value.toString('utf16le', 8, 8 + length * 2)
      : type === 30
        ? decodeText(value.subarray(8, 8 + length), codePage)
        : ''
  return text.replace(/\0.*/s, '').trim()
}
