import type { AssistantMessage, AssistantPart } from './contract.ts'

/** Follows an answer under way, for whoever wants only what is new. */
export class AnswerGrowth {
  #messageId: string | undefined
  #known: { type: AssistantPart['type']; length: number }[] = []

  /** The parts that changed since the last look, each with what it gained: `grownPart` puts them together again. */
  take({ id, content }: AssistantMessage): { index: number; part: AssistantPart }[] {
    if (id !== this.#messageId) this.#known = []
    this.#messageId = id
    return content.flatMap((part, index) => {
      const { type, length } = this.#known[index] ?? { length: 0 }
      const text = part.type === 'tool-call' ? (part.input as string) : part.text
      if (type === part.type && length === text.length) return []
      this.#known[index] = { type: part.type, length: text.length }
      const gained = text.slice(length)
      return { index, part: part.type === 'tool-call' ? { ...part, input: gained } : { ...part, text: gained } }
    })
  }
}
