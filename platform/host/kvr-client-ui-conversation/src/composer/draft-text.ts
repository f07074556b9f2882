import { mentionOf } from '@kestrove-ai/kvr-api-remotes'
import type { InputReference, InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'

/**
 * The text of a draft as it stands in its field. A reference is its label between two marks that
 * nobody types, behind room for an icon: so the browser's own editing, undoing and reading aloud work
 * on references too. Equal labels of different references differ in the number of invisible joiners.
 */
export type References = Readonly<Record<string, InputReference>>

// In this order of spaces no line ends between the icon and the label.
const OPEN = '\u2068'
const ROOM = '\u202f\u2003'
const JOINER = '\u2060'
const CLOSE = '\u2069'
const SIGN = new RegExp(`${OPEN}${ROOM}${JOINER}+[^${OPEN}${CLOSE}]*${CLOSE}`, 'g')
const LONGEST_LABEL = 48

/** What stands for the reference in the field. */
export function signOf(reference: InputReference, references: References): string {
  const plain = reference.label.replace(/[\p{Cc}\p{Cf}]+/gu, ' ')
  const label = plain.length > LONGEST_LABEL ? `${plain.slice(0, 30).trimEnd()}…${plain.slice(-16).trimStart()}` : plain
  for (let joiners = JOINER; ; joiners += JOINER) {
    const sign = `${OPEN}${ROOM}${joiners}${label}${CLOSE}`
    const known = references[sign]
    if (!known || (known.source === reference.source && known.ref === reference.ref)) return sign
  }
}

/** Files that lie in the folder of a conversation, named so that another one finds them. */
export function seenFrom(folder: string, references: References): References {
  const named = (reference: InputReference): InputReference => {
    const path = /^@"?((?![\\/]|[a-z]:)[^"]+)"?$/i.exec(reference.ref)?.[1]
    if (!path) return reference
    const whole = `${folder}/${path}`
    const words = mentionOf(whole)
    const attachedPath = reference.attachedPath && whole
    return { ...reference, ref: words, clipboardText: words, attachedPath }
  }
  return Object.fromEntries(Object.entries(references).map(([sign, reference]) => [sign, named(reference)]))
}

export interface Piece {
  text: string
  /** Where it begins in the field. */
  start: number
  end: number
  reference?: InputReference
}

export function piecesOf(text: string, references: References): Piece[] {
  const signs = text.includes(OPEN) ? [...text.matchAll(SIGN)] : []
  return cut(
    text,
    signs.flatMap(({ 0: words, index: start }) => {
      const reference = references[words]
      return reference ? { start, words, reference } : []
    }),
  )
}

/** The same of a text that was sent, where references are mere words. */
export function sentPieces(text: string, sources: readonly InputSource[]): Piece[] {
  const found = sources.flatMap(({ name: source, codec }) =>
    (codec?.find?.(text) ?? []).map(({ start, words, ...rest }) => ({
      start,
      words,
      reference: { source, clipboardText: words, ...rest },
    })),
  )
  return cut(
    text,
    found.sort((left, right) => left.start - right.start),
  )
}

function cut(text: string, found: readonly { start: number; words: string; reference: InputReference }[]): Piece[] {
  const pieces: Piece[] = []
  let end = 0
  const add = (until: number, reference?: InputReference) => {
    if (until > end) pieces.push({ text: text.slice(end, until), start: end, end: until, reference })
    end = until
  }
  for (const { start, words, reference } of found) {
    // The path of a folder may hold what looks like a file.
    if (start < end) continue
    add(start)
    add(start + words.length, reference)
  }
  add(text.length)
  return pieces
}

/** The draft in words, each reference as the text that `write` gives it. */
export function wordsOf(pieces: readonly Piece[], write: (reference: InputReference) => string): string {
  return pieces.map(({ text, reference }) => (reference ? write(reference) : text)).join('')
}

/** A place in the field as others count it, with each reference as one character. */
export function countedPlace(pieces: readonly Piece[], place: number): number {
  return pieces.reduce((count, { start, end, reference }) => {
    if (place <= start) return count
    return count + (reference ? 1 : Math.min(place, end) - start)
  }, 0)
}

export function fieldPlace(pieces: readonly Piece[], counted: number): number {
  let rest = counted
  for (const { start, end, reference } of pieces) {
    const length = reference ? 1 : end - start
    if (rest < length) return start + rest
    rest -= length
  }
  return pieces.at(-1)?.end ?? 0
}

/** A place within a reference moves to one of its ends, onwards from where it was before. */
export function outsideReferences(pieces: readonly Piece[], place: number, before: number): number {
  const inside = pieces.find(({ start, end, reference }) => reference && start < place && place < end)
  if (!inside) return place
  return place < before ? inside.start : inside.end
}

/** The text after an edit. A reference that was changed or deleted in part goes as a whole. */
export function withoutBrokenReferences(before: readonly Piece[], after: string, references: References): string {
  const rest = after.replace(SIGN, (sign) => (references[sign] ? '' : sign))
  const isWhole = !rest.includes(OPEN + ROOM + JOINER) && rest.split(OPEN).length === rest.split(CLOSE).length
  if (isWhole) return after
  const text = before.map((piece) => piece.text).join('')
  let start = 0
  while (start < after.length && text[start] === after[start]) start += 1
  let tail = 0
  while (tail < after.length - start && tail < text.length - start && text.at(-1 - tail) === after.at(-1 - tail))
    tail += 1
  const edited = after.slice(start, after.length - tail)
  const cut = before.filter((piece) => piece.reference && piece.start < text.length - tail && piece.end > start)
  const from = Math.min(start, ...cut.map((piece) => piece.start))
  const until = Math.max(text.length - tail, ...cut.map((piece) => piece.end))
  return text.slice(0, from) + edited + text.slice(until)
}
