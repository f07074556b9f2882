import type { Node } from 'yaml'
import { Document, isMap, isSeq, YAMLMap, YAMLSeq } from 'yaml'

/** One list of a document that is to hold other values. */
export interface ListChange {
  /** The keys that lead to it, from an entry of the document's own list. */
  path: string[]
  list: YAMLSeq<Node>
  values: readonly unknown[]
}

/** The only thing that differs between a node and the value that is to take its place, when that is a list. */
export function changedList(node: unknown, value: unknown, path: string[]): ListChange | undefined {
  if (isSeq<Node>(node) && Array.isArray(value)) return { path, list: node, values: value }
  if (!isMap(node) || !isRecord(value)) return undefined
  const keys = Object.keys(value)
  if (node.items.length !== keys.length) return undefined
  const changed = keys.filter((key) => JSON.stringify(value[key]) !== jsonOfChild(node.get(key, true)))
  const [key] = changed
  const list = changed.length === 1 && node.get(key!, true)
  const values = value[key!]
  return isSeq<Node>(list) && Array.isArray(values) ? { path: [...path, key!], list, values } : undefined
}

/**
 * Puts the values into the list, and answers the document's text with nothing else written anew: the library would take
 * longest for the hundreds of entries that stay. Answers nothing, and changes nothing, where this can't be done.
 */
export function writeListChange(text: string, { path, list, values }: ListChange): string | undefined {
  const { items } = list
  const former = items.map(jsonOf)
  const next = values.map((value) => JSON.stringify(value))
  const shorter = Math.min(former.length, next.length)
  let start = 0
  while (start < shorter && former[start] === next[start]) start += 1
  let end = 0
  while (end < shorter - start && former.at(-1 - end) === next.at(-1 - end)) end += 1

  const removed = items.slice(start, items.length - end)
  const document = new Document()
  const added = values.slice(start, values.length - end).map((value) => newNode(document, value))
  // What is only added needs an entry beside it to be found.
  const beside = removed.length ? [] : items.slice(start, start + 1)
  const written = textOf([...removed, ...beside], path)
  const at = written ? text.indexOf(written) : -1
  const isOnlyOne = at > 0 && text[at - 1] === '\n' && text.indexOf(written, at + 1) < 0
  if (!isOnlyOne || !values.length) return undefined
  const replacement = textOf([...added, ...beside], path)
  items.splice(start, removed.length, ...added)
  return text.slice(0, at) + replacement + text.slice(at + written.length)
}

/** A list with these values. Entries that were there already stay as somebody has written them, with their comments. */
export function listNode(document: Document, present: unknown, values: readonly unknown[]): Node {
  const known = new Map(isSeq<Node>(present) ? present.items.map((item) => [jsonOf(item), item]) : [])
  const list = new YAMLSeq<Node>()
  list.items = values.map((value) => known.get(JSON.stringify(value)) ?? newNode(document, value))
  list.flow = values.length === 0
  return list
}

/** The parser refuses files with many aliases, and values that share something would have them. */
export function newNode(document: Document, value: unknown): Node {
  return document.createNode(value, { aliasDuplicateObjects: false }) as Node
}

/** Entries as they stand in the document's text. */
function textOf(entries: Node[], path: string[]): string {
  if (!entries.length) return ''
  const list = new YAMLSeq()
  list.items = entries
  const place = path.toReversed().reduce<Node>((inner, key) => {
    const map = new YAMLMap()
    map.set(key, inner)
    return map
  }, list)
  const document = new Document()
  const root = new YAMLSeq()
  root.add(place)
  document.contents = root as never
  const lines = document.toString({ lineWidth: 0 }).split('\n')
  return lines.slice(path.length).join('\n')
}

/** An entry is compared again and again, and never changed. */
const known = new WeakMap<Node, string>()

function jsonOf(node: Node): string {
  const json = known.get(node) ?? JSON.stringify(node)
  known.set(node, json)
  return json
}

function jsonOfChild(node: unknown): string | undefined {
  return isSeq<Node>(node) ? `[${node.items.map(jsonOf).join()}]` : JSON.stringify(node)
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
