import { equationText } from './equation.ts'
import type { Parts, Relation } from './parts.ts'
import { parsePart } from './parts.ts'
import { withSignFonts } from './sign-fonts.ts'
import { placeAt, withPlace } from './word-looks.ts'
import type { XmlNode } from './xml.ts'
import { attributeOf, childOf, childrenOf, elementsIn, textOf } from './xml.ts'

/** The paragraphs of a shape, each in lines of its own. Words whose look changes midway stay whole. */
export function paragraphsIn(body: XmlNode | undefined): string {
  return childrenOf(body, 'p').map(lineOf).join('\n')
}

function lineOf(paragraph: XmlNode): string {
  const pieces = paragraph.children.map((child) => {
    if (typeof child === 'string') return ''
    if (child.name === 'br') return '\n'
    // It changes with the place of the slide.
    if (child.name === 'fld' && attributeOf(child, 'type') === 'slidenum') return ''
    // It may lie beside its picture, for programs that can't draw it.
    const equations = Array.from(elementsIn(child, 'oMath'), equationText)
    if (equations.length) return equations.join('')
    const text = Array.from(elementsIn(child, 't'), textOf).join('')
    const fontOf = (letters: 'latin' | 'sym') => attributeOf(childOf(child, 'rPr', letters) ?? child, 'typeface')
    const height = Number.parseFloat(attributeOf(childOf(child, 'rPr') ?? child, 'baseline') ?? '0')
    return withPlace(withSignFonts(text, fontOf('latin'), fontOf('sym')), placeAt(height))
  })
  return pieces.join('')
}

/** Stands where only a look at the page tells more. */
export const UNREAD_OBJECT = '[chart or other embedded object: not read]'

export function hasChart(drawing: XmlNode): boolean {
  return ['chart', 'oleObj'].some((name) => !elementsIn(drawing, name).next().done)
}

/** What stands in the diagram that a drawing shows, each of its shapes in a line. */
export function diagramText(parts: Parts, relations: readonly Relation[], drawing: XmlNode): string {
  const [ids] = elementsIn(drawing, 'relIds')
  const data = ids && relations.find(({ id }) => id === attributeOf(ids, 'dm'))
  if (!data) return ''
  const points = childrenOf(childOf(parsePart(parts, data.part), 'dataModel', 'ptLst'), 'pt')
  // Places that nobody has filled say "[Text]".
  const filled = points.filter((point) => attributeOf(childOf(point, 'prSet') ?? point, 'phldr') !== '1')
  return filled
    .map((point) => paragraphsIn(childOf(point, 't')))
    .filter((text) => text.trim())
    .join('\n')
}
