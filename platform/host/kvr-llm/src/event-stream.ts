const LONGEST_LINE = 16 * 1024 * 1024
/** No model says as much, in however small pieces. */
const LONGEST_BODY = 256 * 1024 * 1024

/** The data of each server-sent event. */
export async function* eventData(body: Iterable<Uint8Array> | AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  let data: string[] = []
  let size = 0
  for await (const bytes of body) {
    size += bytes.length
    if (size > LONGEST_BODY) throw new RangeError('the answer does not end')
    const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n')
    rest = lines.pop()!
    if (rest.length > LONGEST_LINE) throw new RangeError('the line does not end')
    for (const line of lines.map((text) => text.replace(/\r$/, ''))) {
      if (line.startsWith('data:')) data.push(line.slice(line[5] === ' ' ? 6 : 5))
      else if (!line && data.length) {
        yield data.join('\n')
        data = []
      }
    }
  }
  // The last event counts although the blank line behind it is missing.
  if (rest.startsWith('data:')) data.push(rest.slice(5).trim())
  if (data.length) yield data.join('\n')
}
