import { randomUUID } from 'node:crypto'
import type { LlmChunk } from './llm.ts'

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
  id?: string
  function?: { name?: string; arguments?: string }
}

/** Turns the deltas of one answer into blocks. */
export class ChatDeltas {
  private blocks = 0
  private open: { index: number; kind: 'text' | 'reasoning' } | undefined
  private readonly calls = new Map<number | string, number>()
  private reason: string | undefined;

  *read(choice: Choice | undefined): Iterable<LlmChunk> {
    const { content, reasoning_content, reasoning, tool_calls } = choice?.delta ?? {}
    yield* this.text('reasoning', reasoning_content || reasoning)
    yield* this.text('text', content)
    for (const call of tool_calls ?? []) yield* this.call(call)
    this.reason = choice?.finish_reason || this.reason
  }

  /** How the answer ended, or nothing when it was cut off on its way. */
  finish(done: boolean): LlmChunk | undefined {
    if (!this.reason && !done) return undefined
    if (this.reason === 'length') return { type: 'finish', kind: 'max-tokens' }
    return { type: 'finish', kind: this.calls.size ? 'tool-calls' : 'stop' }
  }

  private *text(kind: 'text' | 'reasoning', text: string | null | undefined): Iterable<LlmChunk> {
    if (!text) return
    if (typeof text !== 'string') throw new TypeError('the answer is no text')
    if (this.open?.kind !== kind) {
      this.open = { index: this.blocks++, kind }
      yield { type: 'block-start', ...this.open }
    }
    yield { type: 'delta', index: this.open.index, text }
  }

  private *call({ index, id, function: part }: ToolCallDelta): Iterable<LlmChunk> {
    const key = index ?? id ?? this.calls.size - 1
    let block = this.calls.get(key)
    if (block === undefined) {
      block = this.blocks++
      this.open = undefined
      this.calls.set(key, block)
      yield { type: 'block-start', index: block, kind: 'tool-call', id: id || randomUUID(), name: part?.name ?? '' }
    }
    if (part?.arguments) yield { type: 'delta', index: block, text: part.arguments }
  }
}
