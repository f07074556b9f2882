import { randomUUID } from 'node:crypto'
import type { LlmChunk } from './llm.ts'
import { Thoughts } from './thoughts.ts'

/** One choice of a streamed chunk, as far as endpoints agree on it. */
interface Choice {
  delta?: {
    content?: string | null
    reasoning_content?: string | null
    reasoning?: string | null
    tool_calls?: ToolCallDelta[] | null
  }
  finish_reason?: string | null
}

interface ToolCallDelta {
  index?: number
  id?: string | number
  function?: { name?: string; arguments?: string }
}

/** Turns the deltas of one answer into blocks. */
export class ChatDeltas {
  #blocks = 0
  #open: { index: number; kind: 'text' | 'reasoning' } | undefined
  readonly #thoughts = new Thoughts()
  readonly #calls = new Map<number | string, number>()
  #reason: string | undefined;

  *read(choice: Choice | undefined): Iterable<LlmChunk> {
    const { content, reasoning_content, reasoning, tool_calls } = choice?.delta ?? {}
    yield* this.#text('reasoning', textOf(reasoning_content || reasoning))
    yield* this.#sorted(this.#thoughts.read(textOf(content)))
    for (const call of tool_calls ?? []) yield* this.#call(call)
    this.#reason = choice?.finish_reason || this.#reason
  }

  /** How the answer ended; without such an end it was cut off on its way. */
  *finish(done: boolean): Iterable<LlmChunk> {
    yield* this.#sorted(this.#thoughts.rest())
    if (!this.#reason && !done) return
    if (this.#reason === 'length') yield { type: 'finish', kind: 'max-tokens' }
    else yield { type: 'finish', kind: this.#calls.size ? 'tool-calls' : 'stop' }
  }

  *#sorted(pieces: ReturnType<Thoughts['read']>): Iterable<LlmChunk> {
    for (const [kind, text] of pieces) {
      if (kind === 'reasoning' && this.#open?.kind === 'text') {
        this.#open.kind = kind
        yield { type: 'block-start', ...this.#open }
      }
      yield* this.#text(kind, text)
    }
  }

  *#text(kind: 'text' | 'reasoning', text: string): Iterable<LlmChunk> {
    if (!text) return
    if (this.#open?.kind === kind) return yield { type: 'delta', index: this.#open.index, text }
    // Blank lines before the first word are no part of an answer, and alone they are none.
    if (!text.trim()) return
    this.#open = { index: this.#blocks++, kind }
    yield { type: 'block-start', ...this.#open }
    yield { type: 'delta', index: this.#open.index, text: text.replace(/^\s*\n/, '') }
  }

  *#call({ index, id, function: part }: ToolCallDelta): Iterable<LlmChunk> {
    const key = index ?? id ?? this.#calls.size - 1
    let block = this.#calls.get(key)
    if (block === undefined) {
      block = this.#blocks++
      this.#open = undefined
      this.#calls.set(key, block)
      // Some endpoints number their calls.
      const callId = String(id || randomUUID())
      yield { type: 'block-start', index: block, kind: 'tool-call', id: callId, name: textOf(part?.name) }
    }
    if (part?.arguments) yield { type: 'delta', index: block, text: part.arguments }
  }
}

function textOf(content: unknown): string {
  if (content && typeof content !== 'string') throw new TypeError('the answer is no text')
  return content ? String(content) : ''
}
