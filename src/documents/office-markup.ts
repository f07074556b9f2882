import path from 'node:path'

/** The parts of an office document, by their path. */
export type Parts = Readonly<Record<string, Uint8Array>>

export function readPart(parts: Parts, name: string): string {
  return Buffer.from(parts[name] ?? []).toString()
}

export interface Relation {
  id?: string
  /** The last word of its address, such as "slide". */
  type: string
  /** The part that it leads to. */
  part: string
}

/** What a part of the document relates to; without a name, the document itself. */
export function relationsOf(parts: Parts, name = ''): Relation[] {
  const { dir, base } = path.posix.parse(name)
  const relations = elementsOf(readPart(parts, path.posix.join(dir, '_rels', `${base}.rels`)), 'Relationship')
  return relations.map(({ Id, Type = '', Target = '' }) => ({
    id: Id,
    type: path.posix.basename(Type),
    part: path.posix.resolve('/', dir, Target).slice(1),
  }))
}

/** The attributes of each element of this name, whatever its prefix. */
export function elementsOf(xml: string, name: string): Record<string, string>[] {
  return Array.from(xml.matchAll(new RegExp(`<(?:\\w+:)?${name}\\b([^>]*)>`, 'g')), ([, attributes]) =>
    Object.fromEntries(
      Array.from(attributes!.matchAll(/([\w:]+)="([^"]*)"/g), ([, key, value]) => [key, unescapeXml(value!)]),
    ),
  )
}

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

export function unescapeXml(text: string): string {
  return text.replace(/&(?:#x([\da-f]{1,6})|#(\d{1,7})|(\w+));/gi, (whole, hex, decimal, name) => {
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    return name ? (ENTITIES[name] ?? whole) : code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}
