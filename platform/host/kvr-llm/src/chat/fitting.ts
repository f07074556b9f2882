import type { LlmMessage } from '../llm.ts'
import { createUserMessage } from '../user-message.ts'
import type { Refusal } from './refusals.ts'

const ABOUT_LENGTH = new RegExp(
  [
    'context.{0,20}(length|window|size)',
    '(prompt|input).{0,20}length',
    '(prompt|input|conversation|messages).{0,20}too long',
    'too many (input )?tokens',
    '(maximum|less than).{0,40}tokens',
    'tokens (exceed|.{0,40}must be <)',
    'token limit',
    'reduce the length',
    '超长|过长|超过.{0,10}长度|长度.{0,10}超',
  ].join('|'),
  'i',
)
const TOO_LONG = /too (long|large)|must be reduced/i

/** Whether an endpoint refuses a conversation for the length of its text. Each says it in its own words. */
export function isAboutLength({ status, text }: Refusal): boolean {
  // Those who count the tokens of each minute speak of limits too.
  return status !== 429 && ABOUT_LENGTH.test(text)
}

/** The same, where that may mean images too, or the whole request. */
export function isTooLong(refusal: Refusal): boolean {
  const { status, text } = refusal
  if (status === 429) return /too large/i.test(text)
  // A server that fails may have taken too long itself.
  const isItsOwn = status !== undefined && status >= 500
  return status === 413 || (!isItsOwn && TOO_LONG.test(text)) || isAboutLength(refusal)
}

const LEFT_OUT = '[The conversation is too long. Here all is left out but what the user said.]'

/**
 * As much of a conversation as has room: its latest part, and what the user said before. What the last answer
 * depends on always stays, though long results are cut.
 */
export function fit(messages: readonly LlmMessage[], room: number): readonly LlmMessage[] {
  if (sizeOf(messages) <= room) return messages
  const share = room / 4
  const shown = messages.map((message) => (message.role === 'tool' ? withoutLength(message, share) : message))
  // Cut in large steps: most requests then begin like the one before, which endpoints need not read again.
  let excess = Math.ceil((sizeOf(shown) - 3 * share) / share) * share
  const last = shown.findLastIndex(({ role }) => role !== 'tool')
  let start = 0
  for (; start < last && excess > 0; start += 1) excess -= sizeOf([shown[start]!])
  if (!start) return shown

  const words = shown.slice(0, start).filter((message) => message.role === 'user' && message.source.kind === 'user')
  const mark = createUserMessage({ content: [{ type: 'text', text: LEFT_OUT }], source: { kind: 'left-out' } })
  return [...lastOf(words, share), mark, ...shown.slice(start)]
}

function lastOf(messages: readonly LlmMessage[], room: number): readonly LlmMessage[] {
  let start = messages.length
  for (let left = room; start > 0; start -= 1) {
    left -= sizeOf([messages[start - 1]!])
    if (left < 0) break
  }
  return messages.slice(start)
}

/** By content: an agent asks once a step, each time with the whole conversation. */
const sizes = new WeakMap<LlmMessage['content'], number>()

/** In bytes: they say about as much of Chinese as of English. */
export function sizeOf(messages: readonly LlmMessage[]): number {
  let sum = 0
  for (const { content } of messages) {
    const size = sizes.get(content) ?? Buffer.byteLength(JSON.stringify(content))
    sizes.set(content, size)
    sum += size
  }
  return sum
}

function withoutLength(message: Extract<LlmMessage, { role: 'tool' }>, most: number): LlmMessage {
  if (!message.content.some((part) => part.type === 'text' && part.text.length > most)) return message
  const content = message.content.map((part) =>
    part.type === 'text' && part.text.length > most
      ? { ...part, text: `${part.text.slice(0, most)}\n[The rest is left out.]` }
      : part,
  )
  return { ...message, content }
}
