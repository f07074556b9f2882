import { AnswerError } from './answer-error.ts'
import { ChatDeltas } from './chat-deltas.ts'
import { chatMessages } from './chat-messages.ts'
import type { Target } from './endpoint-http.ts'
import { networkCode } from './endpoint-http.ts'
import { eventData } from './event-stream.ts'
import { fit, isTooLong, sizeOf } from './fitting.ts'
import type { LlmChunk, LlmRequest } from './llm.ts'
import { postPatiently } from './patient-post.ts'
import { quoting, refusal } from './refusals.ts'

/** How much of a conversation is shown again to an endpoint that found it too long. */
const LESS = 0.6

/** What a request shows of its conversation. */
export interface Sight {
  /** Data addresses of images, by attachment id. */
  images: ReadonlyMap<string, string>
  /** Told when the model turns out to read no images. */
  blind(): void
  /** How long a conversation can be, as `sizeOf` counts it. */
  room: number
  /** Told when the model turns out to take less. */
  narrow(room: number): void
  /** Told of every answer, refusals too. */
  answered(response: Response): void
}

/** One streamed answer of an endpoint of the chat-completions kind. */
export async function* streamChat(target: Target, request: LlmRequest, sight: Sight): AsyncGenerator<LlmChunk> {
  const deltas = new ChatDeltas()
  let answered = false
  let done = false
  try {
    const response = await ask(target, request, sight)
    for await (const data of eventData(response.body ?? [])) {
      answered = true
      done = data === '[DONE]'
      if (done) break
      const chunk = JSON.parse(data)
      if (chunk.error) throw quoting(`${target.name} stopped its answer`, chunk, target)
      const choice = chunk.choices?.[0]
      yield* deltas.read(choice)
      if (choice?.finish_reason === 'content_filter') {
        throw new AnswerError(`${target.name} held its answer back because of its rules for content.`)
      }
    }
  } catch (error) {
    request.signal.throwIfAborted()
    if (error instanceof AnswerError) throw error
    const code = networkCode(error)
    if (!code) throw new AnswerError(`${target.name} sent an answer that cannot be read.`)
    throw brokenOff(target, code)
  }
  if (!answered) throw new AnswerError(`${target.name} did not answer like a language model. Check its address.`)
  let ended = false
  for (const chunk of deltas.finish(done)) {
    ended = chunk.type === 'finish'
    yield chunk
  }
  if (!ended) throw brokenOff(target)
}

function brokenOff({ name }: Target, code?: string): AnswerError {
  // After minutes of silence there is little hope for another answer.
  return new AnswerError(`${name} broke off its answer.`, code === 'UND_ERR_BODY_TIMEOUT' ? undefined : {})
}

/** Asks in another way when the endpoint refuses a part of the request. */
async function ask(target: Target, request: LlmRequest, sight: Sight): Promise<Response> {
  const { model, maxOutputTokens, signal } = request
  let { images, room } = sight
  let limit = 'max_tokens'
  for (;;) {
    const messages = fit(request.messages, room)
    const body = bodyOf({ ...request, messages }, images, limit)
    const { response, refusal: text } = await postPatiently(target, body, request, sight.answered)
    if (response.ok) {
      if (room < sight.room) sight.narrow(room)
      if (messages !== request.messages) request.shortened?.()
      return response
    }
    const { status } = response
    const size = sizeOf(messages)
    if (isTooLong(status, text) && sizeOf(fit(request.messages, size * LESS)) < size) {
      room = size * LESS
    } else if (maxOutputTokens && limit === 'max_tokens' && text.includes('max_completion_tokens')) {
      // The newer name of the same limit; many endpoints know only the older one.
      limit = 'max_completion_tokens'
    } else if (images.size && status !== 401 && status !== 403) {
      // Many models see no images. Sent again and again, one of them would block the conversation for good.
      if (/support/i.test(text) && /image|vision|modalit/i.test(text)) sight.blind()
      images = new Map()
    } else {
      throw await refusal(status, text, target, model.model, signal)
    }
  }
}

function bodyOf(request: LlmRequest, images: Sight['images'], limit: string): string {
  const { model, system, messages, tools, maxOutputTokens, reasoningEffort } = request
  return JSON.stringify({
    model: model.model,
    messages: [{ role: 'system', content: system }, ...chatMessages(messages, images)],
    tools: tools.length ? tools.map((tool) => ({ type: 'function', function: tool })) : undefined,
    [limit]: maxOutputTokens,
    reasoning_effort: reasoningEffort,
    stream: true,
  })
}
