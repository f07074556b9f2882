import type { AssistantMessage, ContentPart, ToolResult } from '@kestrove-ai/kvr-session'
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

/** Where a turn is taken up the model has the last word, and some endpoints refuse to answer that. */
const GO_ON = '[You were interrupted. Go on where you stopped.]'
const UNSEEN = '[An image that you cannot see.]'

/** A conversation as endpoints accept it: every call has its result, and no message is empty. */
export function chatMessages(messages: readonly LlmMessage[], images: ReadonlyMap<string, string>): ChatMessage[] {
  const result: ChatMessage[] = []
  messages.forEach((message, index) => {
    if (message.role === 'user') ask(result, question(message.content, images))
    if (message.role !== 'assistant') return
    const results = resultsAfter(messages, index)
    result.push(...answer(message, results, images))
    // Results carry nothing but text, so what they show comes behind them.
    const shown = [...results.values()].flatMap(({ name, content }) => imagesOf(name, content, images))
    if (shown.length) ask(result, shown)
  })
  if (result.at(-1)?.role === 'assistant') ask(result, GO_ON)
  return result
}

/** Some models insist on alternating speakers, and a failed turn leaves two questions in a row. */
function ask(conversation: ChatMessage[], content: string | ChatPart[]): void {
  const last = conversation.at(-1)
  if (last?.role === 'user') last.content = join(last.content, content)
  else conversation.push({ role: 'user', content })
}

/** Plain text where that says everything: not every endpoint knows of parts. */
function question(content: readonly ContentPart[], images: ReadonlyMap<string, string>): string | ChatPart[] {
  const parts = content.map((part): ChatPart => {
    if (part.type === 'text') return part
    const url = images.get(part.attachment.attachmentId)
    return url ? { type: 'image_url', image_url: { url } } : { type: 'text', text: UNSEEN }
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

function imagesOf(tool: string, content: readonly ContentPart[], images: ReadonlyMap<string, string>): ChatPart[] {
  const shown = content.flatMap((part): ChatPart[] => {
    const url = part.type === 'image' && images.get(part.attachment.attachmentId)
    return url ? [{ type: 'image_url', image_url: { url } }] : []
  })
  return shown.length ? [{ type: 'text', text: `[From the result of ${tool}:]` }, ...shown] : []
}

function answer(
  { content }: AssistantMessage,
  results: ReadonlyMap<string, ToolResult>,
  images: ReadonlyMap<string, string>,
): ChatMessage[] {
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
      content: resultText(results.get(id), images),
    })),
  ]
}

function resultText(result: ToolResult | undefined, images: ReadonlyMap<string, string>): string {
  if (!result) return 'The call was stopped before it had a result.'
  return result.content
    .map((part) => {
      if (part.type === 'text') return part.text
      return images.has(part.attachment.attachmentId) ? '[An image, shown below.]' : UNSEEN
    })
    .join('\n')
}

/** Models call tools that never were, and endpoints refuse a conversation that repeats such a name. */
function plainName(name: string): string {
  return name.replace(/[^\w-]/g, '_').slice(0, 64) || 'unknown'
}

function isRecord(value: unknown): boolean {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Some endpoints give their calls the same ids in every answer, so only the results right behind it count. */
function resultsAfter(messages: readonly LlmMessage[], index: number): Map<string, ToolResult> {
  const results = new Map<string, ToolResult>()
  for (let at = index + 1; messages[at]?.role === 'tool'; at += 1) {
    const result = messages[at] as Extract<LlmMessage, { role: 'tool' }>
    results.set(result.callId, result)
  }
  return results
}
