/** Fields that say best what a call is about, in this order. */
const TELLING = ['command', 'path', 'file_path', 'url', 'query', 'pattern', 'name']

/** Names among programs, which tell people nothing. */
const OPAQUE = ['session_id', 'ref']

/**
 * A tool call's arguments: what the model says that it does, if it does; one line of the others for the
 * call's row, and all of them for when it is open.
 */
export function describeInput(input: unknown): { purpose: string; summary: string; full: string } {
  if (typeof input !== 'object' || input === null) {
    const text = input === undefined ? '' : String(input)
    return { purpose: '', summary: firstLine(text), full: text }
  }
  const { description, ...others } = input as Record<string, unknown>
  const purpose = typeof description === 'string' ? firstLine(description) : ''
  const fields = Object.entries(purpose ? others : input).filter(([, value]) => value !== '')
  const texts = Object.fromEntries(fields.filter((field): field is [string, string] => typeof field[1] === 'string'))
  const legible = Object.keys(texts).find((name) => !OPAQUE.includes(name))
  const telling = TELLING.map((name) => texts[name]).find(Boolean) ?? texts[legible ?? ''] ?? ''
  const full =
    fields.length === 1 && fields[0]![1] === telling
      ? telling
      : fields.map(([name, value]) => `${name}: ${valueText(value)}`).join('\n')
  return { purpose, summary: firstLine(telling), full }
}

function valueText(value: unknown): string {
  if (typeof value !== 'string') return JSON.stringify(value, null, 2)
  return value.includes('\n') ? `\n${value}` : value
}

function firstLine(text: string): string {
  return text.trim().split('\n', 1)[0]!.slice(0, 300)
}
