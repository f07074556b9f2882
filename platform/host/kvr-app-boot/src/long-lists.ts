import { randomUUID } from 'node:crypto'
import type { Document, ScalarTag } from 'yaml'
import { parseDocument } from 'yaml'

type Options = Parameters<typeof parseDocument>[1] & { customTags: ScalarTag[] }

/** From here on the library takes too long: a start waits for it, and whoever changes one of hundreds of tasks. */
const LONG = 20

/**
 * Reads YAML in which long lists of records are JSON, with an entry on each line, as the document writes them too. These
 * lines are read here, and the library finds a mark in their place. Where anybody has edited them, it reads them itself.
 */
export function parseWithLongLists(text: string, options: Options): Document {
  const mark = randomUUID()
  const lists: unknown[][] = []
  const short = text.replace(LIST, (whole, key: string, _indent, lines: string) => {
    try {
      lists.push(Array.from(lines.matchAll(/\{.*/g), ([entry]) => JSON.parse(entry)))
      return `${key} ${mark}${lists.length - 1}\n`
    } catch {
      return whole
    }
  })
  let found = 0
  const longList: ScalarTag = {
    tag: 'tag:yaml.org,2002:seq',
    default: true,
    test: new RegExp(`^${mark}`),
    resolve(name) {
      found += 1
      return lists[Number(name.slice(mark.length))]
    },
    identify: (value) => Array.isArray(value) && value.length > LONG && value.every(isRecord),
    stringify: ({ value }, { indent }) =>
      (value as unknown[]).map((entry) => `\n${indent}- ${JSON.stringify(entry)}`).join(''),
  }
  const all = { ...options, customTags: [...options.customTags, longList] }
  const document = parseDocument(short, all)
  // Such lines can also be part of a text. The places of errors are those of the whole file.
  const isWhole = !lists.length || (found === lists.length && !document.errors.length)
  return isWhole ? document : parseDocument(text, all)
}

/** A key alone on its line, and deeper lines that are nothing but entries. */
const LIST = /^(( *)[\w$.-]+:)\n((?:\2 {2}- \{".*\}\n)+)(?!\2 |\2-|\s*[#\n])/gm

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
