/** The formulas of each sheet, each in a line with its cell. One that is shared stands where it begins. */
export function readFormulas(parts: Readonly<Record<string, Uint8Array>>): Record<string, string> {
  const read = (name: string) => Buffer.from(parts[name] ?? []).toString()
  const targets = new Map(
    elementsOf(read('xl/_rels/workbook.xml.rels'), 'Relationship').map(({ Id, Target = '' }) => [
      Id,
      Target.startsWith('/') ? Target.slice(1) : `xl/${Target}`,
    ]),
  )
  const formulas = elementsOf(read('xl/workbook.xml'), 'sheet').map(({ name = '', 'r:id': id }) => {
    const cells = read(targets.get(id) ?? '').matchAll(/<c\b[^>]*\br="([A-Z]+\d+)"[^>]*>\s*<f\b[^>]*>([^<]+)<\/f>/g)
    return [name, Array.from(cells, ([, cell, formula]) => `${cell}=${unescapeXml(formula!)}`).join('\n')]
  })
  return Object.fromEntries(formulas.filter(([, text]) => text))
}

/** The attributes of each element of this name. */
function elementsOf(xml: string, name: string): Record<string, string>[] {
  return Array.from(xml.matchAll(new RegExp(`<${name}\\b([^>]*)>`, 'g')), ([, attributes]) =>
    Object.fromEntries(
      Array.from(attributes!.matchAll(/([\w:]+)="([^"]*)"/g), ([, key, value]) => [key, unescapeXml(value!)]),
    ),
  )
}

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

function unescapeXml(text: string): string {
  return text.replace(/&(?:#x([\da-f]{1,6})|#(\d{1,7})|(\w+));/gi, (whole, hex, decimal, name) => {
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    return name ? (ENTITIES[name] ?? whole) : code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}
