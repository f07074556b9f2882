import type { Parts } from './office-markup.ts'
import { elementsOf, readPart, relationsOf } from './office-markup.ts'

const PRESENTATION = 'ppt/presentation.xml'
const SLIDE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slide'

/**
 * The engine takes slides in the order of their names, where 10 comes before 2, and for their notes those of the same
 * number. Here they get names that agree with the presentation.
 */
export function nameSlidesInOrder(parts: Parts): Parts {
  const places = new Map(relationsOf(parts, PRESENTATION).map(({ id, part }) => [id, part]))
  const ids = elementsOf(readPart(parts, PRESENTATION), 'sldId').map((slide) => slide['r:id'])
  const slides = ids.map((id) => places.get(id) ?? '').filter((slide) => parts[slide])
  const ordered = Object.fromEntries(Object.entries(parts).filter(([name]) => !/^ppt\/(?:notesS|s)lides\//.test(name)))
  const relations = slides.map((slide, index) => {
    const name = `slide${String(index + 1).padStart(5, '0')}.xml`
    ordered[`ppt/slides/${name}`] = parts[slide]!
    const notes = relationsOf(parts, slide).find(({ type }) => type === 'notesSlide')
    if (notes) ordered[`ppt/notesSlides/notesS${name.slice(1)}`] = withoutNumber(readPart(parts, notes.part))
    return `<Relationship Id="${ids[index]}" Type="${SLIDE}" Target="slides/${name}"/>`
  })
  ordered['ppt/_rels/presentation.xml.rels'] = Buffer.from(`<Relationships>${relations.join('')}</Relationships>`)
  return ordered
}

/** The number of its slide stands on every page of notes. */
function withoutNumber(notes: string): Uint8Array {
  return Buffer.from(notes.replace(/<a:fld\b[^>]*type="slidenum".*?<\/a:fld>/gs, ''))
}
