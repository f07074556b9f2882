const LONGEST_LINE = 16 * 1024 * 1024
/** No model says as much, in however small pieces. */
const LONGEST_BODY = 256 * 1024 * 1024

export interface StreamEvent {
  /** "error" where the endpoint names a failure so. */
  name?: string
  data: string
}

/** The server-sent events of a body. One that is no stream but a JSON text counts as a single event. */
export async function* eventsOf(body: Iterable<Uint8Array> | AsyncIterable<Uint8Array>): AsyncGenerator<StreamEvent> {
  let event: { name?: string; data: string[] } = { data: [] }
  const json: string[] = []
  for await (const line of linesOf(body)) {
    if (json.length || /^\s*[[{]/.test(line)) {
      json.push(line)
      continue
    }
    const [, field, value = ''] = /^(data|event|error): ?(.*)$/s.exec(line) ?? []
    if (field === 'data') event.data.push(value)
    else if (field === 'event') event.name = value
    else if (field === 'error') yield { name: field, data: value }
    if (line) continue
    // Some send nothing but the field's name to keep the connection alive.
    if (event.data.some(Boolean)) yield { name: event.name, data: event.data.join('\n') }
    event = { data: [] }
  }
  // The last event counts although the blank line behind it is missing.
  if (event.data.some(Boolean)) yield { name: event.name, data: event.data.join('\n') }
  if (json.length) yield { data: json.join('\n') }
}

async function* linesOf(body: Iterable<Uint8Array> | AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  let size = 0
  for await (const bytes of body) {
    size += bytes.length
    if (size > LONGEST_BODY) throw new RangeError('the answer does not end')
    const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n')
    rest = lines.pop()!
    if (rest.length > LONGEST_LINE) throw new RangeError('the line does not end')
    for (const line of lines) yield line.replace(/\r$/, '')
  }
  if (rest) yield rest.replace(/\r$/, '')
}
