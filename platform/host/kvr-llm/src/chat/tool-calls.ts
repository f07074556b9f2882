import { randomUUID } from 'node:crypto'
import type { ToolCallPiece } from './chunk.ts'

export interface GatheredCall {
  id: string
  /** As the endpoint calls it. */
  givenId: string
  name: string
  /** The JSON text so far. */
  input: string
  /** Its place in the answer, once that has begun. */
  block?: number
  /** Fields of the endpoint's own. */
  extra: Record<string, unknown>
}

/** Tells the calls of one answer apart, though some endpoints number them badly or not at all. */
export class ToolCalls {
  readonly list: GatheredCall[] = []
  readonly #byIndex = new Map<number, GatheredCall>()
  readonly #byId = new Map<string, GatheredCall>()

  /** Answers the call to which the piece belongs, and the piece's part of its input. */
  take({ index, id, type: _type, function: part, ...extra }: ToolCallPiece): { call: GatheredCall; text: string } {
    const text = jsonText(part?.arguments)
    const name = nameOf(part?.name)
    const givenId = id === undefined || id === null ? '' : String(id)
    let call = this.#known(index, givenId)
    if (!call || isAnother(call, { givenId, name, text })) {
      // Two calls with one id would both get the result of the second.
      const isFree = givenId !== '' && !this.#byId.has(givenId)
      call = { id: isFree ? givenId : shortId(), givenId, name: '', input: '', extra: {} }
      this.list.push(call)
      if (givenId) this.#byId.set(givenId, call)
      if (typeof index === 'number') this.#byIndex.set(index, call)
    }
    call.name ||= name
    call.input += text
    for (const [field, value] of Object.entries(extra)) if (value !== null) call.extra[field] = value
    return { call, text }
  }

  #known(index: number | null | undefined, id: string): GatheredCall | undefined {
    if (typeof index === 'number') return this.#byIndex.get(index)
    // Without a number, and with an id only at its beginning, the last call goes on.
    return id ? this.#byId.get(id) : this.list.at(-1)
  }
}

/** Some number every call 0. What has its whole input already is not continued. */
function isAnother(known: GatheredCall, { givenId, name, text }: { givenId: string; name: string; text: string }) {
  if (!name || !known.name) return false
  if (name !== known.name || (givenId && known.givenId && givenId !== known.givenId)) return true
  return text.trim() !== '' && isWhole(known.input)
}

function isWhole(input: string): boolean {
  if (!input.trimEnd().endsWith('}')) return false
  try {
    JSON.parse(input)
    return true
  } catch {
    return false
  }
}

function nameOf(name: unknown): string {
  if (name && typeof name !== 'string') throw new TypeError('the name is no text')
  return name ? String(name) : ''
}

function jsonText(input: unknown): string {
  if (input === undefined || input === null) return ''
  return typeof input === 'string' ? input : JSON.stringify(input)
}

/** Nine letters and digits, which is all that some endpoints take. */
function shortId(): string {
  return randomUUID().replaceAll('-', '').slice(0, 9)
}
