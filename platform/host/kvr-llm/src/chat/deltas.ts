import type { AnswerEcho } from '@kestrove-ai/kvr-session'
import type { LlmChunk } from '../llm.ts'
import type { ChatAnswer, Choice, ContentPiece, ToolCallPiece } from './chunk.ts'
import { ReasoningDetails } from './reasoning-details.ts'
import { Thoughts } from './thoughts.ts'
import { ToolCalls } from './tool-calls.ts'

/** In characters: an answer that says something twice does so in several pieces. */
const LONGEST_PIECE = 20

/** Turns the pieces of one answer into blocks. */
export class ChatDeltas {
  #blocks = 0
  #open: { index: number; kind: 'text' | 'reasoning' } | undefined
  readonly #thoughts = new Thoughts()
  readonly #calls = new ToolCalls()
  readonly #details = new ReasoningDetails()
  readonly #heard: { [F in keyof ChatAnswer]?: string } = {}
  /** Where the first thought stood: some services tell the same ones in their text too. */
  #source: 'field' | 'text' | undefined
  /** The field in which the thoughts come. */
  #field: 'reasoning_content' | 'reasoning' | undefined
  /** Thoughts that are nothing but space so far. */
  #blank = ''
  #reason: string | undefined;

  *read(choice: Choice): Iterable<LlmChunk> {
    const answer = this.#unheard(choice)
    const field = answer.reasoning_content ? 'reasoning_content' : 'reasoning'
    if (answer[field]) {
      this.#field = field
      this.#source ??= 'field'
    }
    if (this.#source === 'field') yield* this.#think(textOf(answer[field]))
    this.#details.add(answer.reasoning_details ?? [])
    for (const [kind, text] of piecesOf(answer.content ?? answer.refusal)) {
      if (kind === 'reasoning') yield* this.#think(text)
      else yield* this.#sorted(this.#thoughts.read(text))
    }
    for (const call of callsOf(answer.tool_calls)) yield* this.#call(call)
    this.#reason = choice.finish_reason || this.#reason
  }

  get hasEnd(): boolean {
    return this.#reason !== undefined
  }

  /** How the answer ended; without such an end it was cut off on its way. */
  *finish(): Iterable<LlmChunk> {
    yield* this.#sorted(this.#thoughts.rest())
    if (!this.#reason) return
    for (const call of this.#calls.list) if (call.block === undefined) yield* this.#begin(call)
    if (this.#reason === 'length') yield { type: 'finish', kind: 'max-tokens' }
    else if (this.#calls.list.length) yield { type: 'finish', kind: 'tool-calls', echo: this.#echo() }
    else yield { type: 'finish', kind: 'stop' }
  }

  /** A piece without what has come already: some services end their stream with the whole message. */
  #unheard({ delta, message }: Choice): ChatAnswer {
    const answer: ChatAnswer = { ...(delta ?? message) }
    for (const field of ['content', 'reasoning_content', 'reasoning', 'tool_calls'] as const) {
      const piece = answer[field]
      const heard = this.#heard[field] ?? ''
      const isWhole = !delta || (heard.length > LONGEST_PIECE && piece === heard)
      if (heard && isWhole) delete answer[field]
      else if (piece) this.#heard[field] = heard + (typeof piece === 'string' ? piece : field)
    }
    return answer
  }

  *#sorted(pieces: ReturnType<Thoughts['read']>): Iterable<LlmChunk> {
    for (const [kind, text] of pieces) {
      if (kind === 'reasoning' && text) this.#source ??= 'text'
      if (kind === 'reasoning' && this.#source === 'field' && this.#open?.kind !== 'text') continue
      if (kind === 'reasoning' && this.#open?.kind === 'text') {
        this.#open.kind = kind
        yield { type: 'block-start', ...this.#open }
      }
      yield* this.#text(kind, text)
    }
  }

  /** The endpoint may want them back, and then as they came, with the space before them. */
  *#think(text: string): Iterable<LlmChunk> {
    const isBeginning = this.#open?.kind !== 'reasoning'
    this.#blank += isBeginning ? text : ''
    if (!isBeginning) return yield* this.#text('reasoning', text)
    if (!this.#blank.trim()) return
    this.#open = { index: this.#blocks++, kind: 'reasoning' }
    yield { type: 'block-start', ...this.#open }
    yield { type: 'delta', index: this.#open.index, text: this.#blank }
    this.#blank = ''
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

  *#call(piece: ToolCallPiece): Iterable<LlmChunk> {
    const { call, text } = this.#calls.take(piece)
    // The name may come in a later piece.
    if (call.block === undefined) return yield* call.name ? this.#begin(call) : []
    if (text) yield { type: 'delta', index: call.block, text }
  }

  *#begin(call: ToolCalls['list'][number]): Iterable<LlmChunk> {
    this.#open = undefined
    call.block = this.#blocks++
    yield { type: 'block-start', index: call.block, kind: 'tool-call', id: call.id, name: call.name }
    if (call.input) yield { type: 'delta', index: call.block, text: call.input }
  }

  #echo(): AnswerEcho | undefined {
    const details = this.#details.list
    const calls = this.#calls.list.filter(({ extra }) => Object.keys(extra).length)
    const echo: AnswerEcho = {
      // The details hold the same thoughts.
      ...(this.#field && !details.length && { thoughts: this.#field }),
      ...(details.length && { fields: { reasoning_details: details } }),
      ...(calls.length && { calls: Object.fromEntries(calls.map(({ id, extra }) => [id, extra])) }),
    }
    return Object.keys(echo).length ? echo : undefined
  }
}

/** Some endpoints send a list, in which thoughts stand beside the text. */
function piecesOf(content: ChatAnswer['content']): ['text' | 'reasoning', string][] {
  if (!Array.isArray(content)) return [['text', textOf(content)]]
  return content.flatMap((piece): ['text' | 'reasoning', string][] => {
    if (piece.type !== 'thinking' && piece.type !== 'reasoning') return [['text', textOf(piece.text)]]
    return [['reasoning', thoughtOf(piece)]]
  })
}

/** Some send a single call, or all by their numbers. */
function callsOf(calls: ChatAnswer['tool_calls']): ToolCallPiece[] {
  if (!calls || Array.isArray(calls)) return calls ?? []
  return ('function' in calls ? [calls] : Object.values(calls)) as ToolCallPiece[]
}

function thoughtOf({ thinking, text }: ContentPiece): string {
  return Array.isArray(thinking) ? thinking.map(thoughtOf).join('') : textOf(thinking ?? text)
}

function textOf(content: unknown): string {
  if (content && typeof content !== 'string') throw new TypeError('the answer is no text')
  return content ? String(content) : ''
}
