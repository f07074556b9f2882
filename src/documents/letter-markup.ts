import { writeNumbers } from './letter-numbers.ts'
import type { Parts } from './office-markup.ts'
import { readPart, relationsOf, unescapeXml } from './office-markup.ts'

const LETTER = 'word/document.xml'

/**
 * The engine finds the text of a letter in one place alone, and passes over some of what stands there. Here all of it
 * is there, in a form that it sees. Its answer then goes through `restoreSigns`.
 */
export function spellOut(parts: Parts): Parts {
  const letter = relationsOf(parts).find(({ type }) => type === 'officeDocument')?.part ?? LETTER
  const beside = relationsOf(parts, letter)
  const read = (type: string) => {
    const found = beside.filter((relation) => relation.type === type)
    const texts = found.map(({ part }) => /<w:\w+[^>]*>(.*)<\/w:/s.exec(readPart(parts, part))?.[1] ?? '')
    // First, even and other pages often have the same.
    return [...new Set(texts)].join('')
  }
  const notes = new Map(['footnote', 'endnote', 'comment'].flatMap((kind) => notesOf(kind, read(`${kind}s`))))
  const text = readPart(parts, letter)
    .replace(/<w:body\b[^>]*>/, (start) => start + read('header'))
    .replace(/(?=<\/w:body>)/, () => read('footer'))
    .replace(
      /<w:(footnote|endnote|comment)Reference\b[^>]*w:id="(-?\d+)"[^>]*>/g,
      (_, kind, id) => `<w:t xml:space="preserve"> [${kind}: ${notes.get(kind + id) ?? ''}]</w:t>`,
    )
    .replace(/<w:noBreakHyphen\b[^>]*>/g, '<w:t>-</w:t>')
    // What was moved stands in its new place too, and how signs are read beside them.
    .replace(/<w:(moveFrom|rt)\b[^>]*(?<!\/)>.*?<\/w:\1>/gs, '')
    .replace(/<w:cr ?\/>/g, '<w:br/>')
    // With attributes a tab is a place on the ruler.
    .replace(/<w:(tab|ptab [^>]*) ?\/>/g, '<w:t xml:space="preserve">\t</w:t>')
    // What stands below a cell that is wider than one column keeps to its own.
    .replace(
      /<w:gridSpan w:val="([2-9]|[1-9]\d)" ?\/>(.*?<\/w:tc>)/gs,
      (_, columns, cell) => cell + '<w:tc><w:p/></w:tc>'.repeat(columns - 1),
    )
  const others = Object.entries(parts).filter(([name]) => !/notes\.xml$/.test(name))
  return {
    ...Object.fromEntries(others),
    [LETTER]: Buffer.from(replaceSigns(writeNumbers(emptyBoxes(text), parts, letter))),
  }
}

/** Where a text box begins or ends, where its copy for older programs does, and where a paragraph ends. */
const BOX_EDGES = /(<(?:w:txbxContent|mc:Fallback)\b[^>]*(?<!\/)>|<\/(?:w:txbxContent|mc:Fallback|w:p)>)/

/** Of a paragraph with a text box the engine sees the box alone. Here the text of the box follows the paragraph. */
function emptyBoxes(xml: string): string {
  const levels = [{ text: '', boxes: '' }]
  for (const piece of xml.split(BOX_EDGES)) {
    const level = levels.at(-1)!
    if (/^<(w:txbxContent|mc:Fallback)/.test(piece)) levels.push({ text: '', boxes: '' })
    else if (piece === '</mc:Fallback>') levels.pop()
    else if (piece === '</w:txbxContent>') {
      levels.pop()
      levels.at(-1)!.boxes += level.text
    } else if (piece === '</w:p>') {
      level.text += piece + level.boxes
      level.boxes = ''
    } else level.text += piece
  }
  return levels[0]!.text
}

function notesOf(kind: string, xml: string): [name: string, text: string][] {
  const notes = xml.matchAll(new RegExp(`<w:${kind}\\b[^>]*w:id="(-?\\d+)"[^>]*>(.*?)</w:${kind}>`, 'gs'))
  return Array.from(notes, ([, id, note]) => {
    const pieces = Array.from(note!.matchAll(/<w:t\b[^>]*>([^<]*)|<\/w:p>/g), ([, piece = ' ']) => piece)
    return [kind + id, pieces.join('').trim()]
  })
}

/** The engine drops every sign that markup has a name for. These have none, and no text has them. */
const SIGNS = '&<>"\''
const FIRST_STAND_IN = 0xfdd0

function replaceSigns(xml: string): string {
  return xml.replace(/&#?\w+;/g, (name) => {
    const place = SIGNS.indexOf(unescapeXml(name))
    return place < 0 ? unescapeXml(name) : String.fromCharCode(FIRST_STAND_IN + place)
  })
}

export function restoreSigns(text: string): string {
  return text.replace(/[\ufdd0-\ufdd4]/g, (standIn) => SIGNS[standIn.charCodeAt(0) - FIRST_STAND_IN]!)
}
