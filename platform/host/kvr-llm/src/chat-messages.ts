import type { AssistantMessage, ContentPart } from '@kestrove-ai/kvr-session'
import type { LlmMessage } from './llm.ts'

type ChatMessage =
  | { role: 'user'; content: string | ChatPart[] }
  | { role: 'assistant'; content: string | null; tool_calls?: ChatToolCall[] }
  | { role: 'tool'; tool_call_id: string; content: string }

type ChatPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } }

interface ChatToolCall {
  id: string
  type: 'function'
  function: { name: string; arguments: string }
}

/** A conversation as endpoints accept it: every call has its result, and no message is empty. */
export function chatMessages(messages: readonly LlmMessage[], images: ReadonlyMap<string, string>): ChatMessage[] {
  const result: ChatMessage[] = []
  messages.forEach((message, index) => {
    if (message.role === 'user') {
      const content = question(message.content, images)
      const last = result.at(-1)
      // Some models insist on alternating speakers, and a failed turn leaves two questions in a row.
      if (last?.role === 'user') last.content = join(last.content, content)
      else result.push({ role: 'user', content })
    }
    if (message.role === 'assistant') result.push(...answer(message, resultsAfter(messages, index)))
  })
  return result
}

/** Plain text where that says everything: not every endpoint knows of parts. */
function question(content: readonly ContentPart[], images: ReadonlyMap<string, string>): string | ChatPart[] {
  const parts = content.map((part): ChatPart => {
    if (part.type === 'text') return part
    const url = images.get(part.attachment.attachmentId)
    return url ? { type: 'image_url', image_url: { url } } : { type: 'text', text: '[An image that you cannot see.]' }
  })
  const texts = parts.flatMap((part) => (part.type === 'text' ? [part.text] : []))
  return texts.length === parts.length ? texts.join('\n') : parts
}

function join(one: string | ChatPart[], other: string | ChatPart[]): string | ChatPart[] {
  if (typeof one === 'string' && typeof other === 'string') return `${one}\n\n${other}`
  return [one, other].flatMap((content) =>
    typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content,
  )
}

function answer({ content }: AssistantMessage, results: ReadonlyMap<string, string>): ChatMessage[] {
  const text = content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
  const calls = content.filter((part) => part.type === 'tool-call')
  if (!calls.length) return text ? [{ role: 'assistant', content: text }] : []
  const tool_calls = calls.map(({ id, name, input }) => ({
    id,
    type: 'function' as const,
    function: { name: plainName(name), arguments: JSON.stringify(isRecord(input) ? input : { input }) },
  }))
  return [
    { role: 'assistant', content: text || null, tool_calls },
    ...calls.map(({ id }) => ({
      role: 'tool' as const,
      tool_call_id: id,
      content: results.get(id) ?? 'The call was stopped before it had a result.',
    })),
  ]
}

/** Models call tools that never were, and endpoints refuse a conversation that repeats such a name. */
function plainName(name: string): string {
  return name.replace(/[^\w-]/g, '_').slice(0, 64) || 'unknown'
}

function isRecord(value: unknown): boolean {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Some endpoints give their calls the same ids in every answer, so only the results right behind it count. */
function resultsAfter(messages: readonly LlmMessage[], index: number): Map<string, string> {
  const results = new Map<string, string>()
  for (let at = index + 1; messages[at]?.role === 'tool'; at += 1) {
    const { callId, text } = messages[at] as Extract<LlmMessage, { role: 'tool' }>
    results.set(callId, text)
  }
  return results
}
