import path from 'node:path'
import type { XmlNode } from './xml.ts'
import { attributeOf, elementsIn, parseXml } from './xml.ts'

/** The parts of an office document that hold text, by their path. */
export type Parts = Readonly<Record<string, Uint8Array>>

export function readPart(parts: Parts, name = ''): string {
  const bytes = Buffer.from(parts[name] ?? findPart(parts, name) ?? [])
  const isWide = bytes[0] === 0xff && bytes[1] === 0xfe
  return isWide ? bytes.toString('utf16le') : bytes.toString()
}

export function parsePart(parts: Parts, name: string | undefined): XmlNode {
  return parseXml(name ? readPart(parts, name) : '')
}

export interface Relation {
  id: string
  /** The last word of its address, such as "slide". */
  type: string
  /** The part that it leads to. */
  part: string
  /** The address that it leads to, outside of the document. */
  address: string | undefined
}

/** What a part of the document relates to; without a name, the document itself. */
export function relationsOf(parts: Parts, name = ''): Relation[] {
  const { dir, base } = path.posix.parse(name)
  const found = elementsIn(parsePart(parts, path.posix.join(dir, '_rels', `${base}.rels`)), 'Relationship')
  return Array.from(found, (relation) => ({
    id: attributeOf(relation, 'Id') ?? '',
    type: path.posix.basename(attributeOf(relation, 'Type') ?? ''),
    part: path.posix.resolve('/', dir, attributeOf(relation, 'Target') ?? '').slice(1),
    address: attributeOf(relation, 'TargetMode') === 'External' ? attributeOf(relation, 'Target') : undefined,
  }))
}

/** The part that holds the document itself. Few call it by another name than all others do. */
export function mainPart(parts: Parts, usual: string): string {
  return relationsOf(parts).find(({ type }) => type === 'officeDocument')?.part ?? usual
}

/** Some programs mix capitals. */
function findPart(parts: Parts, name: string): Uint8Array | undefined {
  const wanted = name.toLowerCase()
  const found = Object.keys(parts).find((other) => other.replaceAll('\\', '/').toLowerCase() === wanted)
  return found === undefined ? undefined : parts[found]
}

/** Words that are an address say where they lead, however it is written. */
export function plainAddress(words: string): string {
  return words.trim().replace(/^(mailto:|https?:\/\/)|\/$/gi, '')
}
