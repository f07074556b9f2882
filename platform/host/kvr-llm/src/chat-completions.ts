import { setTimeout as delay } from 'node:timers/promises'
import { AnswerError } from './answer-error.ts'
import { ChatDeltas } from './chat-deltas.ts'
import { chatMessages } from './chat-messages.ts'
import type { Target } from './endpoint-http.ts'
import { addressOf, headersFor, networkCode, shownAddress } from './endpoint-http.ts'
import { eventData } from './event-stream.ts'
import type { LlmChunk, LlmRequest } from './llm.ts'
import { reasonOf, refusal } from './refusals.ts'

const ATTEMPTS = 4
const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 30_000
const LONGEST_REFUSAL = 64 * 1024

/** What a request shows beside its texts. */
export interface Sight {
  /** Data addresses of images, by attachment id. */
  images: ReadonlyMap<string, string>
  /** Told when the model turns out to read no images. */
  blind(): void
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
      if (chunk.error) throw new AnswerError(`${target.name} stopped its answer${reasonOf(chunk, target)}`)
      const choice = chunk.choices?.[0]
      yield* deltas.read(choice)
      if (choice?.finish_reason === 'content_filter') {
        throw new AnswerError(`${target.name} held its answer back because of its rules for content.`)
      }
    }
  } catch (error) {
    request.signal.throwIfAborted()
    if (error instanceof AnswerError) throw error
    throw new AnswerError(
      networkCode(error)
        ? `${target.name} broke off its answer.`
        : `${target.name} sent an answer that cannot be read.`,
    )
  }
  if (!answered) throw new AnswerError(`${target.name} did not answer like a language model. Check its address.`)
  let ended = false
  for (const chunk of deltas.finish(done)) {
    ended = chunk.type === 'finish'
    yield chunk
  }
  if (!ended) throw new AnswerError(`${target.name} broke off its answer.`)
}

/** Asks again after a pause when the endpoint is overloaded; nothing has been answered then. */
async function ask(target: Target, request: LlmRequest, { images, blind, answered }: Sight): Promise<Response> {
  const { model, maxOutputTokens, signal } = request
  const headers = headersFor(target)
  headers.set('content-type', 'application/json')
  headers.set('accept', 'text/event-stream')
  let shown = images
  let limit = 'max_tokens'
  for (let attempt = 1; ; ) {
    const response = await fetch(addressOf(target.baseUrl, 'chat/completions'), {
      method: 'POST',
      headers,
      body: bodyOf(request, shown, limit),
      signal,
    }).catch((error) => {
      signal.throwIfAborted()
      throw new AnswerError(unreachable(target, networkCode(error)))
    })
    answered(response)
    if (response.ok) return response
    const { status } = response
    const text = await beginningOf(response)
    if (status === 429 || status >= 500) {
      if (attempt === ATTEMPTS) throw await refusal(status, text, target, model.model, signal)
      const asked = Number(response.headers.get('retry-after') ?? Number.NaN) * 1000
      const pause = Number.isNaN(asked) ? FIRST_PAUSE_MS * 2 ** (attempt - 1) : asked
      await delay(Math.min(pause, LONGEST_PAUSE_MS), undefined, { signal })
      attempt += 1
    } else if (maxOutputTokens && limit === 'max_tokens' && text.includes('max_completion_tokens')) {
      // The newer name of the same limit; many endpoints know only the older one.
      limit = 'max_completion_tokens'
    } else if (shown.size && status !== 401 && status !== 403) {
      // Many models see no images. Sent again and again, one of them would block the conversation for good.
      if (/support/i.test(text) && /image|vision|modalit/i.test(text)) blind()
      shown = new Map()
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

function unreachable({ name, baseUrl }: Target, code: string | undefined): string {
  if (code === 'UND_ERR_HEADERS_TIMEOUT') return `${name} did not answer in time.`
  return `${name} cannot be reached at ${shownAddress(baseUrl)}${code ? ` (${code})` : ''}.`
}

async function beginningOf({ body }: Response): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  for await (const bytes of body ?? []) {
    text += decoder.decode(bytes, { stream: true })
    if (text.length > LONGEST_REFUSAL) break
  }
  return text
}
