/*
 * Turns the records of a binary presentation into one page for each listed slide, with its text
 * and speaker notes. The chain of saves comes first and gives a map from part numbers to offsets,
 * plus the number of the document part. That part yields the fonts and the lists of slides and
 * notes. An entry of a list leads through the map to its own container, whose texts are gathered
 * in stored order. Fonts must be read before the lists, since texts in the lists are already shown
 * with them.
 */
import type { CompoundFile } from './compound-file.ts'
import { UNREAD_OBJECT } from './drawn-text.ts'
import type { EnginePage } from './engine-result.ts'
import { withSlideSigns } from './old-slide-signs.ts'

/** What the records of a presentation tell, by their numbers. */
const RECORD = {
  slide: 1006,
  slidePlace: 1011,
  list: 4080,
  outline: 3998,
  textKind: 3999,
  wideText: 4000,
  text: 4008,
  /** How the text before it looks. */
  looks: 4001,
  environment: 1010,
  fonts: 2005,
  font: 4023,
  user: 4086,
  edit: 4085,
  places: 6002,
  comment: 12000,
  object: 3009,
  writtenText: 4026,
  footers: 4057,
  /** What newer versions have added. */
  added: 5003,
  locked: 0x2f14,
} as const

/** Lists of what a presentation has. */
const SLIDES = 0
const NOTES = 2

/** The slides of a presentation from before 2007, each with its notes. */
export function readOldSlides(file: CompoundFile): EnginePage[] {
  const stream = file.stream('PowerPoint Document')
  const user = file.stream('Current User')
  // Tested before the missing stream is reported, so that a file of the older kind gets the more
  // helpful message. The length check keeps the read at byte 2 within the stream.
  const isOlder = file.stream('PP40') || (user && user.length > 4 && user.readUInt16LE(2) !== RECORD.user)
  if (isOlder) {
    throw new Error(
      'The document was written by a version of PowerPoint before 97, which can’t be read. Save it anew as .pptx.',
    )
  }
  if (!stream) throw new Error('Failed to open PPT: there is no presentation in the document.')
  const { places, main } = readPlaces(stream, user)
  const all = () => [...recordsIn(stream, 0, stream.length)]
  // Without a usable entry in the map, the last top-level record of type 1000 serves, because
  // later saves are written behind earlier ones.
  const document = recordAt(stream, places.get(main)) ?? all().findLast(({ type }) => type === 1000)
  if (!document) throw new Error('Failed to open PPT: the document is damaged.')

  const talk = { stream, fonts: fontsOf(stream, document) }
  const lists = [...recordsIn(stream, document.start, document.end)].filter(({ type }) => type === RECORD.list)
  const listed = (kind: number) =>
    lists.filter(({ instance }) => instance === kind).flatMap((list) => entriesOf(talk, list))
  // Keyed by the slide's id, not by position, so a slide without notes doesn't shift the others. A
  // note that names no slide goes under -1.
  const notes = new Map(
    listed(NOTES).map((entry) => {
      const note = recordAt(stream, places.get(entry.place))
      // It says which slide it belongs to.
      const slide = note && [...recordsIn(stream, note.start, note.end)].find(({ type }) => type === 1009)
      return [slide ? stream.readUInt32LE(slide.start) : -1, note ? textsIn(talk, note, entry.texts).join('\n') : '']
    }),
  )
  const [footers] = [...recordsIn(stream, document.start, document.end)].filter(({ type }) => type === RECORD.footers)
  const everywhere = footers ? footersOf(stream, footers) : []
  return listed(SLIDES).map((entry, index) => {
    const slide = recordAt(stream, places.get(entry.place))
    const texts = slide ? textsIn(talk, slide, entry.texts) : entry.texts
    // Footers of the whole document are shown once, with the first slide, and only where that
    // slide doesn't already have the same text.
    if (index === 0) texts.push(...everywhere.filter((text) => text && !texts.includes(text)))
    const speakerNotes = notes.get(entry.id)?.trim()
    return { pageNumber: index + 1, content: texts.join('\n'), ...(speakerNotes && { speakerNotes }) }
  })
}

interface Talk {
  stream: Buffer
  /** Their names, by their numbers. */
  fonts: readonly string[]
}

interface OldRecord {
  type: number
  instance: number
  /** Whether it consists of records. */
  isContainer: boolean
  start: number
  end: number
}

/**
 * Reads the eight bytes of a record's head: the low four bits of the first word are 15 for a
 * container, the upper twelve are the instance. The end is cut to the stream, so a truncated
 * record still gives what is left of it.
 */
function recordAt(stream: Buffer, at: number | undefined): OldRecord | undefined {
  if (at === undefined || at + 8 > stream.length) return undefined
  const head = stream.readUInt16LE(at)
  const start = at + 8
  return {
    type: stream.readUInt16LE(at + 2),
    instance: head >> 4,
    isContainer: (head & 15) === 15,
    start,
    end: Math.min(start + stream.readUInt32LE(at + 4), stream.length),
  }
}

/**
 * Steps over siblings only; callers descend by calling it again with a container's bounds. Even an
 * empty record moves on by its eight-byte head, so the loop ends.
 */
function* recordsIn(stream: Buffer, start: number, end: number): Generator<OldRecord> {
  for (let at = start; at + 8 <= end; ) {
    const record = recordAt(stream, at)!
    yield record
    at = record.end
  }
}

/** Where each part lies now: every time the presentation was saved, some of them were written anew behind the others. */
function readPlaces(stream: Buffer, user: Buffer | undefined): { places: Map<number, number>; main: number } {
  const places = new Map<number, number>()
  let main = 0
  const seen = new Set<number>()
  // Goes from the newest save back to the oldest, each naming the offset of the one before; zero
  // ends the chain. The set stops a damaged chain that leads back to itself. Without a user stream
  // the map stays empty.
  for (let at = user && user.length >= 20 ? user.readUInt32LE(16) : 0; at && !seen.has(at); ) {
    seen.add(at)
    const edit = recordAt(stream, at)
    if (edit?.type !== RECORD.edit) break
    if (edit.end - edit.start >= 32) throw new Error('The document is protected by a password.')
    // Keeps the first number that isn't zero, which is that of the newest save that has one.
    main ||= stream.readUInt32LE(edit.start + 16)
    const directory = recordAt(stream, stream.readUInt32LE(edit.start + 12))
    for (let place = directory?.start ?? 0; directory && place + 4 <= directory.end; ) {
      const head = stream.readUInt32LE(place)
      // The upper twelve bits count the offsets that follow, the lower twenty are the first id. A
      // head of 0x00300005 gives ids 5, 6 and 7, with offsets at place + 4, + 8 and + 12, and the
      // next head at place + 16.
      const count = head >>> 20
      for (let index = 0; index < count && place + 8 + index * 4 <= directory.end; index += 1) {
        const id = (head & 0xfffff) + index
        // The newest comes first.
        if (!places.has(id)) places.set(id, stream.readUInt32LE(place + 4 + index * 4))
      }
      place += 4 + count * 4
    }
    at = stream.readUInt32LE(edit.start + 8)
  }
  return { places, main }
}

function fontsOf(stream: Buffer, document: OldRecord): string[] {
  const inside = (container: OldRecord, wanted: number) =>
    [...recordsIn(stream, container.start, container.end)].filter(({ type }) => type === wanted)
  const found = inside(document, RECORD.environment)
    .flatMap((environment) => inside(environment, RECORD.fonts))
    .flatMap((list) => inside(list, RECORD.font))
  // The order must stay as found, since letters name their font by its index here. A name takes at
  // most 64 bytes, or 32 UTF-16 units, and ends at the first null.
  return found.map(({ start }) => stream.toString('utf16le', start, start + 64).replace(/\0.*$/s, ''))
}

interface ListEntry {
  /** Under which the slide's part is found. */
  place: number
  id: number
  /** What stands in the places that its layout gives it. */
  texts: string[]
}

/**
 * Depends on the order of records: a place opens an entry, a kind opens an empty text, and the
 * text after it fills that one. Two kinds followed by one text give an empty string and then the
 * text, so the indexes that slides refer to stay right.
 */
function entriesOf(talk: Talk, list: OldRecord): ListEntry[] {
  const { stream } = talk
  const entries: ListEntry[] = []
  for (const record of recordsIn(stream, list.start, list.end)) {
    if (record.type === RECORD.slidePlace)
      entries.push({ place: stream.readUInt32LE(record.start), id: stream.readUInt32LE(record.start + 12), texts: [] })
    else if (record.type === RECORD.textKind) entries.at(-1)?.texts.push('')
    else if (record.type === RECORD.wideText || record.type === RECORD.text) {
      const texts = entries.at(-1)?.texts
      if (texts?.length) texts[texts.length - 1] = textOf(talk, record)
    }
  }
  return entries
}

/** The text of each shape, which may stand in the list of slides. */
function textsIn(talk: Talk, container: OldRecord, listed: readonly string[]): string[] {
  const { stream } = talk
  const texts: string[] = []
  const look = ({ start, end }: OldRecord) => {
    // Comments and footers are matched before the general descent, which would otherwise take them
    // apart as plain containers.
    for (const record of recordsIn(stream, start, end)) {
      if (record.type === RECORD.comment) texts.push(commentOf(stream, record))
      else if (record.type === RECORD.object) texts.push(UNREAD_OBJECT)
      else if (record.type === RECORD.footers) texts.push(...footersOf(stream, record))
      else if (record.isContainer || record.type === RECORD.added) look(record)
      else if (record.type === RECORD.outline) texts.push(listed[stream.readUInt32LE(record.start)] ?? '')
      else if (record.type === RECORD.wideText || record.type === RECORD.text) texts.push(textOf(talk, record))
    }
  }
  look(container)
  // Drops blanks only now, after outline references have been looked up by index.
  return texts.filter((text) => text.trim())
}

/** A date that was typed in, and what stands at the edges. */
function footersOf(stream: Buffer, footers: OldRecord): string[] {
  const texts = [...recordsIn(stream, footers.start, footers.end)].filter(({ type }) => type === RECORD.writtenText)
  return texts.map(({ start, end }) => stream.toString('utf16le', start, end).trim())
}

/** Its author stands before it. */
function commentOf(stream: Buffer, comment: OldRecord): string {
  const texts = [...recordsIn(stream, comment.start, comment.end)].filter(({ type }) => type === RECORD.writtenText)
  const said = texts.find(({ instance }) => instance === 1)
  return said ? `[comment: ${stream.toString('utf16le', said.start, said.end).trim()}]` : ''
}

function textOf({ stream, fonts }: Talk, { type, start, end }: OldRecord): string {
  const text = stream.toString(type === RECORD.wideText ? 'utf16le' : 'latin1', start, end)
  // The looks, if there are any, are expected directly behind the text, so its end is where their
  // head is read.
  const looks = recordAt(stream, end)
  const shown =
    looks?.type === RECORD.looks ? withSlideSigns(text, stream.subarray(looks.start, looks.end), fonts) : text
  // Line and paragraph ends; a star stands for a number or a date.
  return shown
    .replace(/[\r\v]/g, '\n')
    .replace(/^\*$/gm, '')
    .trim()
}
