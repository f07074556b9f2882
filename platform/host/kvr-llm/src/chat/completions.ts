import { AnswerError } from '../answer-error.ts'
import type { Target } from '../endpoints/http.ts'
import { networkCode } from '../endpoints/http.ts'
import type { LlmChunk, LlmRequest } from '../llm.ts'
import type { Choices } from './answer-stream.ts'
import { BrokenAnswer } from './answer-stream.ts'
import { ChatDeltas } from './deltas.ts'
import { fit, isAboutLength, isTooLong, sizeOf } from './fitting.ts'
import type { Manners } from './manners.ts'
import { learn } from './manners.ts'
import { chatMessages } from './messages.ts'
import { askPatiently } from './patience.ts'
import { isAboutImages, isLasting, refusalError } from './refusals.ts'

/** How much of a conversation is shown again to an endpoint that found it too long. */
const LESS = 0.6

/**
 * In bytes: about a million tokens. An hourly task that goes on in one conversation fills ten times as much in some
 * months, which no model reads, and each start would send it whole to find that out.
 */
const MOST_ROOM = 4 * 1024 * 1024

/** What a request shows of its conversation, and who follows it. */
export interface Sight {
  /** Data addresses of images by attachment id, the latest first. */
  images: ReadonlyMap<string, string>
  /** Kept for the next request. */
  manners: Manners
  /** Told of every answer, refusals too. */
  answered(response: Response): void
  /** Whether the endpoint has got another address meanwhile. */
  hasMoved(): boolean
}

/** One streamed answer of an endpoint of the chat-completions kind. */
export async function* streamChat(target: Target, request: LlmRequest, sight: Sight): AsyncGenerator<LlmChunk> {
  const deltas = new ChatDeltas()
  try {
    for await (const choice of await ask(target, request, sight)) {
      yield* deltas.read(choice)
      if (choice.finish_reason === 'content_filter') {
        throw new AnswerError(
          `${target.name} held its answer back because of its rules for content. Ask in other words, or choose another model.`,
        )
      }
    }
  } catch (error) {
    request.signal.throwIfAborted()
    if (error instanceof AnswerError) throw error
    if (error instanceof BrokenAnswer) throw await broken(error, target, request)
    const code = networkCode(error)
    if (!code) {
      const advice = 'If this comes again, choose another model.'
      throw new AnswerError(`${target.name} sent an answer that cannot be read. ${advice}`)
    }
    throw brokenOff(target, code)
  }
  let ended = false
  for (const chunk of deltas.finish()) {
    ended = chunk.type === 'finish'
    yield chunk
  }
  if (!ended) throw brokenOff(target)
}

function brokenOff({ name }: Target, code?: string): AnswerError {
  // After minutes of silence there is little hope for another answer.
  return new AnswerError(`${name} broke off its answer.`, code === 'UND_ERR_BODY_TIMEOUT' ? undefined : {})
}

async function broken({ refusal }: BrokenAnswer, target: Target, { model, signal }: LlmRequest): Promise<AnswerError> {
  const { message, words } = await refusalError(refusal, { target, model: model.model, signal })
  return new AnswerError(message, isLasting(refusal) ? undefined : {}, words)
}

/** Asks in another way when the endpoint refuses a part of the request. */
async function ask(target: Target, request: LlmRequest, sight: Sight): Promise<Choices> {
  const { manners, answered, hasMoved } = sight
  let { images } = sight
  let room = manners.room ?? MOST_ROOM
  let learntRoom: number | undefined
  for (;;) {
    const messages = fit(request.messages, room)
    const body = bodyOf({ ...request, messages }, images, manners)
    const opened = await askPatiently(target, body, { request, answered, isKnown: manners.answers, hasMoved })
    if ('choices' in opened) {
      manners.answers = true
      manners.room = learntRoom ?? manners.room
      if (messages !== request.messages) request.shortened?.()
      if (hasUnseen(request, images)) request.unseen?.()
      return opened.choices
    }
    const { refusal } = opened
    const { status, text } = refusal
    const size = sizeOf(messages)
    const canBeShorter = sizeOf(fit(request.messages, size * LESS)) < size
    if (isAboutLength(refusal) && canBeShorter) {
      room = size * LESS
      learntRoom = room
    } else if (learn(manners, text)) {
      // The next body has what it asks for.
    } else if (images.size && status !== 401 && status !== 403) {
      // Many models see no images. Sent again and again, one of them would block the conversation for good.
      if (isAboutImages(text)) manners.blind = true
      images = new Map(status === 413 ? [...images].slice(0, images.size / 2) : [])
    } else if (isTooLong(refusal) && canBeShorter) {
      room = size * LESS
    } else {
      throw await refusalError(refusal, { target, model: request.model.model, signal: request.signal })
    }
  }
}

/** Whether the user shows something in his last message that the model doesn't get to see. */
function hasUnseen({ messages }: LlmRequest, images: Sight['images']): boolean {
  const last = messages.findLast((message) => message.role === 'user' && message.source.kind === 'user')
  return last?.content.some((part) => part.type === 'image' && !images.has(part.attachment.attachmentId)) ?? false
}

function bodyOf(request: LlmRequest, images: Sight['images'], manners: Manners): string {
  const { model, system, messages, tools, maxOutputTokens, reasoningEffort } = request
  return JSON.stringify({
    model: model.model,
    messages: chatMessages(system, messages, { model, manners, images }),
    tools: tools.length ? tools.map((tool) => ({ type: 'function', function: tool })) : undefined,
    [manners.newLimit ? 'max_completion_tokens' : 'max_tokens']: maxOutputTokens,
    reasoning_effort: reasoningEffort,
    stream: true,
  })
}
