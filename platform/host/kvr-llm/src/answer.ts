import type { AnswerEcho, AssistantPart } from '@kestrove-ai/kvr-session'
import type { LlmChunk } from './llm.ts'

/** Puts an answer together from its chunks. Until the end, the input of a tool call is its text so far. */
export class Answer {
  readonly parts: AssistantPart[] = []
  finish: Extract<LlmChunk, { type: 'finish' }>['kind'] | undefined
  echo: AnswerEcho | undefined

  /** Answers the place of the part that changed. */
  take(chunk: LlmChunk): number | undefined {
    if (chunk.type === 'finish') {
      this.finish = chunk.kind
      this.echo = chunk.echo
      return undefined
    }
    const { index } = chunk
    if (chunk.type === 'block-start') {
      const { id, name } = chunk as { id: string; name: string }
      const { text = '' } = (this.parts[index] ?? {}) as { text?: string }
      this.parts[index] =
        chunk.kind === 'tool-call' ? { type: 'tool-call', id, name, input: '' } : { type: chunk.kind, text }
      return index
    }
    const part = this.parts[index]!
    this.parts[index] =
      part.type === 'tool-call'
        ? { ...part, input: part.input + chunk.text }
        : { ...part, text: part.text + chunk.text }
    return index
  }

  /** What counts of the answer: calls only when it came to its end. */
  content(): AssistantPart[] {
    return this.parts.flatMap((part): AssistantPart[] => {
      if (part.type !== 'tool-call') return [part]
      return this.finish === 'tool-calls' ? [{ ...part, input: parseInput(part.input as string) }] : []
    })
  }
}

/** Text that is no JSON stays as it is; the tool then tells the model what is wrong with it. */
function parseInput(text: string): unknown {
  try {
    const input: unknown = JSON.parse(text || '{}')
    // Some services write it as a text once more.
    return typeof input === 'string' ? parseInput(input) : input
  } catch {
    return text
  }
}
