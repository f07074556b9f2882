import { hash } from 'node:crypto'
import type { AssistantMessage, ContentPart, ModelChoice, ToolResult } from '@kestrove-ai/kvr-session'
import type { LlmMessage } from '../llm.ts'
import type { RequestForms } from './request-forms.ts'

type ChatMessage =
  | { role: 'system'; content: string }
  | { role: 'user'; content: string | ChatPart[] }
  | ({ role: 'assistant'; content: string | null; tool_calls?: ChatToolCall[] } & Fields)
  | { role: 'tool'; tool_call_id: string; name?: string; content: string }

type ChatPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } }

/** Fields of an endpoint's own. */
type Fields = Record<string, unknown>

interface ChatToolCall extends Fields {
  id: string
  type: 'function'
  function: { name: string; arguments: string }
}

/** For whom a conversation is written down. */
export interface Reader {
  model: ModelChoice
  forms: RequestForms
  /** Data addresses of images, by attachment id. */
  images: ReadonlyMap<string, string>
}

/** Where a turn is taken up the model has the last word, and some endpoints refuse to answer that. */
const GO_ON = '[You were interrupted. Go on where you stopped.]'
const UNSEEN = '[An image that you cannot see.]'
/** Some models take no word of the user right behind a result. */
const SEEN = 'I have the result.'
/** What is said with nothing but calls, where that may be neither null nor empty. */
const SILENCE = { null: null, empty: '', words: 'I use a tool.' }
/** For calls that nobody has signed; Google's documentation names it. */
const UNSIGNED = 'skip_thought_signature_validator'

/** A conversation as endpoints accept it: speakers alternate, every call has its result, and no message is empty. */
export function chatMessages(system: string, messages: readonly LlmMessage[], reader: Reader): ChatMessage[] {
  const { forms } = reader
  const result: ChatMessage[] = [{ role: forms.system, content: system }]
  messages.forEach((message, index) => {
    if (message.role === 'user') ask(result, question(message.content, reader))
    if (message.role !== 'assistant') return
    const results = resultsAfter(messages, index)
    const [said, ...rest] =
      forms.tools === 'offered' ? answer(message, results, reader) : told(message, results, reader)
    if (!said) return
    // It was taken up once, which was asked for just so.
    if (result.at(-1)?.role === 'assistant') ask(result, GO_ON)
    result.push(said, ...rest)
    // Results carry nothing but text, so what they show comes behind them.
    const shown = [...results.values()].flatMap(({ name, content }) => imagesOf(name, content, reader))
    if (shown.length) ask(result, shown)
  })
  if (result.at(-1)?.role === 'assistant') ask(result, GO_ON)
  if (forms.thoughts !== 'every') return result
  return result.map((message) => (message.role === 'assistant' ? { reasoning_content: '', ...message } : message))
}

/** A failed turn leaves two questions in a row, and a stopped one may end with a result. */
function ask(conversation: ChatMessage[], content: string | ChatPart[]): void {
  const last = conversation.at(-1)
  if (last?.role === 'user') {
    last.content = join(last.content, content)
    return
  }
  if (last?.role === 'tool') conversation.push({ role: 'assistant', content: SEEN })
  conversation.push({ role: 'user', content })
}

/** Plain text where that says everything: not every endpoint knows of parts. */
function question(content: readonly ContentPart[], { images }: Reader): string | ChatPart[] {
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

function imagesOf(tool: string, content: readonly ContentPart[], { images }: Reader): ChatPart[] {
  const shown = content.flatMap((part): ChatPart[] => {
    const url = part.type === 'image' && images.get(part.attachment.attachmentId)
    return url ? [{ type: 'image_url', image_url: { url } }] : []
  })
  return shown.length ? [{ type: 'text', text: `[From the result of ${tool}:]` }, ...shown] : []
}

function answer(message: AssistantMessage, results: ReadonlyMap<string, ToolResult>, reader: Reader): ChatMessage[] {
  const { content, provider, model, echo } = message
  const { forms } = reader
  const isOwn = provider === reader.model.provider && model === reader.model.model
  const known = isOwn && forms.thoughts !== 'never' ? echo : undefined
  const text = wordsOf(content)
  const calls = content.filter((part) => part.type === 'tool-call')
  if (!calls.length) return text ? [{ role: 'assistant', content: text }] : []
  const thoughts = content.flatMap((part) => (part.type === 'reasoning' ? [part.text] : [])).join('')
  // Endpoints have rules for the ids of calls, and each keeps only its own.
  const idOf = (id: string) => (isOwn && forms.callIds === 'own' ? id : plainId(message.id, id))
  const tool_calls = calls.map(({ id, name, input }, index) => ({
    id: idOf(id),
    type: 'function' as const,
    function: { name: plainName(name), arguments: JSON.stringify(isRecord(input) ? input : { input }) },
    // One signature is enough for calls that were made together.
    ...(forms.signatures === 'every' && !index && { extra_content: { google: { thought_signature: UNSIGNED } } }),
    ...(forms.signatures !== 'never' && known?.calls?.[id]),
  }))
  return [
    {
      role: 'assistant',
      content: text || SILENCE[forms.silence],
      ...(known?.thoughts && { [known.thoughts]: thoughts }),
      ...known?.fields,
      tool_calls,
    },
    ...calls.map(({ id, name }) => ({
      role: 'tool' as const,
      tool_call_id: idOf(id),
      name: forms.resultNames === 'every' ? plainName(name) : undefined,
      content: resultText(results.get(id), reader),
    })),
  ]
}

/** The same for a model that knows of no calls. */
function told({ content }: AssistantMessage, results: ReadonlyMap<string, ToolResult>, reader: Reader): ChatMessage[] {
  const calls = content.filter((part) => part.type === 'tool-call')
  const words = [wordsOf(content), ...calls.map(({ name, input }) => `[I used ${name}: ${JSON.stringify(input)}]`)]
  const said = words.filter(Boolean).join('\n')
  const found = calls.map(({ id, name }) => `[The result of ${name}:]\n${resultText(results.get(id), reader)}`)
  return [
    ...(said ? [{ role: 'assistant' as const, content: said }] : []),
    ...(found.length ? [{ role: 'user' as const, content: found.join('\n\n') }] : []),
  ]
}

function wordsOf(content: AssistantMessage['content']): string {
  return content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
}

function resultText(result: ToolResult | undefined, { images }: Reader): string {
  if (!result) return 'The call was stopped before it had a result.'
  return result.content
    .map((part) => {
      if (part.type === 'text') return part.text
      return images.has(part.attachment.attachmentId) ? '[An image, shown below.]' : UNSEEN
    })
    .join('\n')
}

/** Always the same, so that endpoints find the beginning of a conversation again. */
function plainId(messageId: string, id: string): string {
  return hash('sha256', `${messageId} ${id}`).slice(0, 9)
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
