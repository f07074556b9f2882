import { diagramText, paragraphsIn, textOf } from './drawn-text.ts'
import type { EnginePage, EngineTable } from './engine-result.ts'
import type { Parts, Relation } from './parts.ts'
import { mainPart, parsePart, relationsOf } from './parts.ts'
import type { XmlNode } from './xml.ts'
import { attributeOf, childOf, childrenOf, elementsIn } from './xml.ts'

/** The number of its slide, its date and its picture stand on every page of notes, and on many slides. */
const FURNITURE = ['sldNum', 'dt', 'hdr', 'ftr', 'sldImg']

/** The slides in the order of the talk, each with its notes. */
export function readSlides(parts: Parts): { pages: EnginePage[]; tables: EngineTable[] } {
  const name = mainPart(parts, 'ppt/presentation.xml')
  const places = new Map(relationsOf(parts, name).map(({ id, part }) => [id, part]))
  const ids = childrenOf(childOf(parsePart(parts, name), 'presentation', 'sldIdLst'), 'sldId')
  const tables: EngineTable[] = []
  // The short id of a slide has no prefix, the one of its part has.
  const slides = ids.map(({ attributes }) => places.get(/\s\w+:id\s*=\s*"([^"]*)"/.exec(attributes)?.[1] ?? ''))
  const pages = slides
    .filter((part) => part !== undefined)
    .map((part, index) => {
      const relations = relationsOf(parts, part)
      const partOf = (type: string) => relations.find((relation) => relation.type === type)?.part
      const slide = new Slide(parts, relations)
      const remarks = relations.filter(({ type }) => type === 'comments').flatMap((found) => remarksIn(parts, found))
      const lines = [...slide.read(part), ...remarks]
      for (const cells of slide.tables) tables.push({ cells, pageNumber: index + 1 })
      const notes = new Slide(parts, []).read(partOf('notesSlide')).join('\n').trim()
      return {
        pageNumber: index + 1,
        content: lines.join('\n'),
        ...(notes && { speakerNotes: notes }),
      }
    })
  return { pages, tables }
}

class Slide {
  readonly tables: string[][][] = []
  readonly #parts: Parts
  readonly #relations: readonly Relation[]

  constructor(parts: Parts, relations: readonly Relation[]) {
    this.#parts = parts
    this.#relations = relations
  }

  /** The text of each shape. */
  read(part: string | undefined): string[] {
    const [tree] = elementsIn(parsePart(this.#parts, part), 'spTree')
    return tree ? this.#shapes(tree).filter((text) => text.trim()) : []
  }

  #shapes(tree: XmlNode): string[] {
    return tree.children.flatMap((child) => {
      if (typeof child === 'string') return []
      switch (child.name) {
        case 'sp':
        case 'cxnSp': {
          const [place] = elementsIn(childOf(child, 'nvSpPr'), 'ph')
          const isFurniture = place && FURNITURE.includes(attributeOf(place, 'type') ?? '')
          return isFurniture ? [] : [paragraphsIn(childOf(child, 'txBody'))]
        }
        case 'graphicFrame':
          return [...Array.from(elementsIn(child, 'tbl'), (table) => this.#table(table)), this.#diagram(child)]
        case 'AlternateContent':
          return this.#shapes(childOf(child, 'Choice') ?? childOf(child, 'Fallback') ?? child)
        default:
          return this.#shapes(child)
      }
    })
  }

  #diagram(frame: XmlNode): string {
    return diagramText(this.#parts, this.#relations, frame)
  }

  #table(table: XmlNode): string {
    const rows = childrenOf(table, 'tr').map((row) =>
      childrenOf(row, 'tc').map((cell) => paragraphsIn(childOf(cell, 'txBody'))),
    )
    this.tables.push(rows)
    return rows.map((row) => row.map((text) => text.replace(/\s*\n\s*/g, ' ')).join('\t')).join('\n')
  }
}

/** Older remarks are plain text, newer ones have paragraphs and answers. */
function remarksIn(parts: Parts, { part }: Relation): string[] {
  const comments = [...elementsIn(parsePart(parts, part), 'cm')]
  const texts = comments.flatMap((comment) => {
    const plain = childOf(comment, 'text')
    return plain ? [textOf(plain)] : Array.from(elementsIn(comment, 'txBody'), paragraphsIn)
  })
  return texts.filter((text) => text.trim()).map((text) => `[comment: ${text.trim()}]`)
}
