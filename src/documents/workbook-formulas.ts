import type { Parts } from './office-markup.ts'
import { elementsOf, readPart, relationsOf, unescapeXml } from './office-markup.ts'

const FORMULA = /<(?:\w+:)?c\b[^>]*\br="([A-Z]+\d+)"[^>]*>\s*<(?:\w+:)?f\b[^>]*>([^<]+)</g

/** The formulas of each sheet, each in a line with its cell. One that is shared stands where it begins. */
export function readFormulas(parts: Parts): Record<string, string> {
  const sheets = new Map(relationsOf(parts, 'xl/workbook.xml').map(({ id, part }) => [id, part]))
  const formulas = elementsOf(readPart(parts, 'xl/workbook.xml'), 'sheet').map(({ name = '', 'r:id': id }) => {
    const cells = readPart(parts, sheets.get(id) ?? '').matchAll(FORMULA)
    return [name, Array.from(cells, ([, cell, formula]) => `${cell}=${unescapeXml(formula!)}`).join('\n')]
  })
  return Object.fromEntries(formulas.filter(([, text]) => text))
}
