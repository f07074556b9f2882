import type { AssistantMessage, ContentPart } from '@kestrove-ai/kvr-session'
import type { LlmMessage } from './llm.ts'

type ChatMessage =
  | { role: 'user'; content: string }
  | { role: 'assistant'; content: string | null; tool_calls?: ChatToolCall[] }
  | { role: 'tool'; tool_call_id: string; content: string }

interface ChatToolCall {
  id: string
  type: 'function'
  function: { name: string; arguments: string }
}

/** A conversation as endpoints accept it: every call has its result, and no message is empty. */
export function chatMessages(messages: readonly LlmMessage[]): ChatMessage[] {
  const result: ChatMessage[] = []
  messages.forEach((message, index) => {
    if (message.role === 'user') {
      const content = message.content.map(textOf).join('\n')
      const last = result.at(-1)
      // Some models insist on alternating speakers, and a failed turn leaves two questions in a row.
      if (last?.role === 'user') last.content += `\n\n${content}`
      else result.push({ role: 'user', content })
    }
    if (message.role === 'assistant') result.push(...answer(message, resultsAfter(messages, index)))
  })
  return result
}

function answer({ content }: AssistantMessage, results: ReadonlyMap<string, string>): ChatMessage[] {
  const text = content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
  const calls = content.filter((part) => part.type === 'tool-call')
  if (!calls.length) return text ? [{ role: 'assistant', content: text }] : []
  const tool_calls = calls.map(({ id, name, input }) => ({
    id,
    type: 'function' as const,
    function: { name, arguments: JSON.stringify(input) },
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

/** Some endpoints give their calls the same ids in every answer, so only the results right behind it count. */
function resultsAfter(messages: readonly LlmMessage[], index: number): Map<string, string> {
  const results = new Map<string, string>()
  for (const message of messages.slice(index + 1)) {
    if (message.role !== 'tool') break
    results.set(message.callId, message.text)
  }
  return results
}

function textOf(part: ContentPart): string {
  return part.type === 'text' ? part.text : '[image]'
}
