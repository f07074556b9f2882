import type { Node } from 'yaml'
import { Document, isSeq, YAMLMap, YAMLSeq } from 'yaml'
import type { ListPlace, PlainList, Span } from './plain-list.ts'

/** One list that is to hold other values. */
export interface ListChange {
  /** The keys that lead to it, from an entry of the outermost list. */
  path: string[]
  present: readonly unknown[]
  next: readonly unknown[]
}

/** The only thing that differs between two values, when that is a list. */
export function changedList(present: unknown, next: unknown, path: string[]): ListChange | undefined {
  if (Array.isArray(present) && Array.isArray(next)) return { path, present, next }
  if (!isRecord(present) || !isRecord(next)) return undefined
  const keys = Object.keys(next)
  if (keys.join('\n') !== Object.keys(present).join('\n')) return undefined
  const [key, ...others] = keys.filter((one) => !isSame(present[one], next[one]))
  if (key === undefined || others.length) return undefined
  const lists = { present: present[key], next: next[key] }
  return Array.isArray(lists.present) && Array.isArray(lists.next)
    ? { path: [...path, key], present: lists.present, next: lists.next }
    : undefined
}

/**
 * The text with only those entries written anew that have changed: the library would take longest for the hundreds that
 * stay. Answers nothing where this can't be done.
 */
export function writeListChange(
  text: string,
  places: PlainList['places'],
  { path, present, next }: ListChange,
): { text: string; place: ListPlace } | undefined {
  const place = places.get(present)
  if (!place || !next.length) return undefined
  const shorter = Math.min(present.length, next.length)
  let kept = 0
  while (kept < shorter && isSame(present[kept], next[kept])) kept += 1
  let end = 0
  while (end < shorter - kept && isSame(present.at(-1 - end), next.at(-1 - end))) end += 1

  const { entries } = place
  const removed = entries.slice(kept, entries.length - end)
  const from = removed[0]?.start ?? entries[kept - 1]?.end ?? place.start
  const to = removed.at(-1)?.end ?? from
  const added: Span[] = []
  let written = ''
  for (const value of next.slice(kept, next.length - end)) {
    const start = from + written.length
    written += textOf(value, path)
    added.push({ start, end: from + written.length })
  }
  const shift = written.length - (to - from)
  const after = entries
    .slice(entries.length - end)
    .map((span) => ({ start: span.start + shift, end: span.end + shift }))
  return {
    text: text.slice(0, from) + written + text.slice(to),
    place: { start: place.start, entries: [...entries.slice(0, kept), ...added, ...after] },
  }
}

/** A list with these values. Entries that were there already stay as somebody has written them, with their comments. */
export function listNode(document: Document, present: unknown, values: readonly unknown[]): Node {
  const known = new Map(isSeq<Node>(present) ? present.items.map((item) => [JSON.stringify(item), item]) : [])
  const list = new YAMLSeq<Node>()
  list.items = values.map((value) => known.get(JSON.stringify(value)) ?? newNode(document, value))
  list.flow = values.length === 0
  return list
}

/** The parser refuses files with many aliases, and values that share something would have them. */
export function newNode(document: Document, value: unknown): Node {
  return document.createNode(value, { aliasDuplicateObjects: false }) as Node
}

/** An entry as it stands in the whole text. */
function textOf(value: unknown, path: string[]): string {
  const document = new Document()
  const entry = new YAMLSeq<Node>()
  entry.items = [newNode(document, value)]
  const outer = new YAMLSeq<Node>()
  outer.items = [
    path.toReversed().reduce<Node>((inner, key) => {
      const map = new YAMLMap()
      map.set(key, inner)
      return map
    }, entry),
  ]
  document.contents = outer as never
  return document.toString({ lineWidth: 0 }).split('\n').slice(path.length).join('\n')
}

function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return true
  // Most entries of a long list are the same objects.
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((value, index) => isSame(value, other[index]))
  return JSON.stringify(one) === JSON.stringify(other)
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
