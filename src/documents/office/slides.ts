import { diagramText, hasChart, paragraphsIn, UNREAD_OBJECT } from './drawn-text.ts'
import type { EnginePage, EngineTable } from './engine-result.ts'
import type { Parts, Relation } from './parts.ts'
import { mainPart, parsePart, relationsOf } from './parts.ts'
import type { XmlNode } from './xml.ts'
import { attributeOf, childOf, childrenOf, elementsIn, textOf } from './xml.ts'

/** These change with the place of the slide. */
const PLACES = ['sldNum', 'sldImg']
/** What stands at the edges of all pages of notes belongs to none of them. */
const EDGES = [...PLACES, 'dt', 'hdr', 'ftr']

/** The slides in the order of the talk, each with its notes. */
export function readSlides(parts: Parts): { pages: EnginePage[]; tables: EngineTable[] } {
  const name = mainPart(parts, 'ppt/presentation.xml')
  const places = new Map(relationsOf(parts, name).map(({ id, part }) => [id, part]))
  const ids = childrenOf(childOf(parsePart(parts, name), 'presentation', 'sldIdLst'), 'sldId')
  const tables: EngineTable[] = []
  const seen = new Set<string>()
  // The short id of a slide has no prefix, the one of its part has.
  const slides = ids.map(({ attributes }) => places.get(/\s\w+:id\s*=\s*"([^"]*)"/.exec(attributes)?.[1] ?? ''))
  const pages = slides
    .filter((part) => part !== undefined)
    .map((part, index) => {
      const relations = relationsOf(parts, part)
      const partOf = (type: string) => relations.find((relation) => relation.type === type)?.part
      const slide = new Slide(parts, relations)
      const remarks = relations.filter(({ type }) => type === 'comments').flatMap((found) => remarksIn(parts, found))
      const layout = partOf('slideLayout')
      const master = layout && relationsOf(parts, layout).find(({ type }) => type === 'slideMaster')?.part
      // What stands on all slides is said with the first of them.
      const behind = [layout, master]
        .flatMap((name) => new Slide(parts, []).read(name, 'own'))
        .filter((text) => {
          const isNew = !seen.has(text)
          seen.add(text)
          return isNew
        })
      const lines = [...slide.read(part), ...behind, ...remarks]
      for (const cells of slide.tables) tables.push({ cells, pageNumber: index + 1 })
      const notes = new Slide(parts, []).read(partOf('notesSlide'), 'notes').join('\n').trim()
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

  /** The text of each shape; of a layout only its own, and not what it says in the places of texts to come. */
  read(part: string | undefined, what: 'all' | 'notes' | 'own' = 'all'): string[] {
    const [tree] = elementsIn(parsePart(this.#parts, part), 'spTree')
    return tree ? this.#shapes(tree, what).filter((text) => text.trim()) : []
  }

  #shapes(tree: XmlNode, what: 'all' | 'notes' | 'own'): string[] {
    return tree.children.flatMap((child) => {
      if (typeof child === 'string') return []
      switch (child.name) {
        case 'sp':
        case 'cxnSp': {
          const [place] = elementsIn(childOf(child, 'nvSpPr'), 'ph')
          const type = (place && attributeOf(place, 'type')) ?? ''
          const isLeftOut = place && (what === 'own' || (what === 'notes' ? EDGES : PLACES).includes(type))
          return isLeftOut ? [] : [paragraphsIn(childOf(child, 'txBody'))]
        }
        case 'graphicFrame':
          return [
            ...Array.from(elementsIn(child, 'tbl'), (table) => this.#table(table)),
            hasChart(child) ? UNREAD_OBJECT : this.#diagram(child),
          ]
        case 'AlternateContent':
          return this.#shapes(childOf(child, 'Choice') ?? childOf(child, 'Fallback') ?? child, what)
        default:
          return this.#shapes(child, what)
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
