import type { ContentPart, SessionEvent } from './contract.ts'

/** Pages show the ends of a long output, and ask for the rest when somebody wants to read it. */
const MOST_CHARACTERS = 6000
const BEGINNING = 1000
const END = 2000

/** The event with as much of a tool's output as pages show at first, and nothing that only models read. */
export function shortened(event: SessionEvent): SessionEvent {
  if (event.type === 'assistant/message' && event.data.message.echo) {
    const { echo: _, ...message } = event.data.message
    return { ...event, data: { ...event.data, message } }
  }
  if (event.type !== 'tool/result') return event
  const { content, value, ...result } = event.data.result
  const text = textOf(content)
  if (text.length <= MOST_CHARACTERS) return event
  const ends = text.slice(0, BEGINNING) + text.slice(-END)
  const short = {
    ...result,
    content: [{ type: 'text' as const, text: ends }, ...content.filter(({ type }) => type !== 'text')],
    value: shortFields(value),
    leftOutAt: BEGINNING,
  }
  return { ...event, data: { ...event.data, result: short } }
}

/** What the call answered, in full. */
export function outputOf(events: readonly SessionEvent[], callId: string): string {
  const found = events.findLast((event) => event.type === 'tool/result' && event.data.result.callId === callId)
  return found?.type === 'tool/result' ? textOf(found.data.result.content) : ''
}

function textOf(content: readonly ContentPart[]): string {
  return content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')
}

/** Those that tell how the call went, such as an exit code. The others repeat the text. */
function shortFields(value: unknown): unknown {
  const isShort = (field: unknown) => Object(field) !== field && String(field).length < BEGINNING
  return Object.fromEntries(Object.entries(Object(value)).filter(([, field]) => isShort(field)))
}
