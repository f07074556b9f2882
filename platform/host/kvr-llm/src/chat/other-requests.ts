import type { LlmMessage, LlmRequest } from '../llm.ts'
import type { Refusal } from './refusals.ts'
import { isAboutLength } from './refusals.ts'
import type { RequestForms } from './request-forms.ts'
import { fieldsIn, formsAfter, plainForms } from './request-forms.ts'
import { shorten, sizeOf } from './shorten-conversation.ts'

/** How much of a conversation is shown again to an endpoint that found it too long. */
const LESS = 0.6
/** In bytes: every model reads as much. */
const SHORT = 8 * 1024

/** In characters: some repeat the whole request behind them. */
const MOST_WORDS = 1000

/** One way to put the same question to an endpoint. */
export interface Way {
  forms: RequestForms
  /** Data addresses of images by attachment id, the latest first. */
  images: ReadonlyMap<string, string>
  /** How long the conversation may be, as `sizeOf` counts it. */
  room: number
}

/** Whether one refusal names something else than the other: what was changed between them was of use. */
export function isOther(one: Refusal, other: Refusal): boolean {
  const [some, others] = [one, other].map(({ text }) => fieldsIn(text.slice(0, MOST_WORDS)).join())
  return some !== others
}

/** What a refusal asks for, by its words. */
export function* waysAskedFor({ status, text }: Refusal, way: Way, { messages }: LlmRequest): Generator<Way> {
  const words = text.slice(0, MOST_WORDS)
  if (isAboutLength(words)) yield* shorter(way, messages)
  if (status === 413 || status === 429) {
    if (way.images.size) yield { ...way, images: new Map([...way.images].slice(0, way.images.size / 2)) }
    yield* shorter(way, messages)
  }
  for (const forms of formsAfter(words, way.forms)) yield { ...way, forms }
}

/** For a refusal in words that nobody knows: plainer and shorter ones, `last` being the one that was tried last. */
export function* plainerWays(way: Way, last: Way, { messages }: LlmRequest): Generator<Way> {
  const forms = plainForms(way.forms)
  // Many models see no images. Sent again and again, one of them would block the conversation for good.
  const images = new Map<string, string>()
  // Some look at one picture only.
  yield { ...way, images: new Map([...way.images].slice(0, 1)) }
  yield { ...way, images }
  yield { ...way, forms }
  yield { ...way, images, forms }
  const isLong = sizeOf(shorten(messages, last.room)) > SHORT
  if (isLong) yield* shorter({ ...way, images, room: last.room }, messages)
  yield { ...way, images, forms: { ...forms, tools: 'told' } }
  const plainest: Way = { ...way, images, forms: { ...forms, tools: 'never' } }
  yield plainest
  if (isLong) yield { ...plainest, room: SHORT }
}

function* shorter(way: Way, messages: readonly LlmMessage[]): Generator<Way> {
  const size = sizeOf(shorten(messages, way.room))
  const room = size * LESS
  if (sizeOf(shorten(messages, room)) < size) yield { ...way, room }
}
