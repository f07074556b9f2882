import { setTimeout as delay } from 'node:timers/promises'
import { ChatDeltas } from './chat-deltas.ts'
import { chatMessages } from './chat-messages.ts'
import type { Endpoint } from './endpoints.ts'
import { eventData } from './event-stream.ts'
import type { LlmChunk, LlmRequest } from './llm.ts'

const ATTEMPTS = 4
const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 30_000

type Target = Pick<Endpoint, 'name' | 'baseUrl'> & { key: string | undefined }

/** One streamed answer of an endpoint of the chat-completions kind. */
export async function* streamChat(target: Target, request: LlmRequest): AsyncGenerator<LlmChunk> {
  const deltas = new ChatDeltas()
  let done = false
  try {
    const response = await ask(target, request)
    for await (const data of eventData(response.body!)) {
      done = data === '[DONE]'
      if (done) break
      const chunk = JSON.parse(data)
      if (chunk.error) throw new EndpointError(`${target.name} stopped its answer${reasonOf(chunk, target)}`)
      yield* deltas.read(chunk.choices?.[0])
    }
  } catch (error) {
    request.signal.throwIfAborted()
    throw error instanceof EndpointError ? error : new EndpointError(`${target.name} broke off its answer.`)
  }
  const finish = deltas.finish(done)
  if (!finish) throw new EndpointError(`${target.name} broke off its answer.`)
  yield finish
}

/** A failure in words for the person who waits for the answer. */
export class EndpointError extends Error {}

/** Asks again after a pause when the endpoint is overloaded; nothing has been answered then. */
async function ask(target: Target, { model, system, messages, tools, signal }: LlmRequest): Promise<Response> {
  const body = JSON.stringify({
    model: model.model,
    messages: [{ role: 'system', content: system }, ...chatMessages(messages)],
    tools: tools.length ? tools.map((tool) => ({ type: 'function', function: tool })) : undefined,
    stream: true,
  })
  const headers = new Headers({ 'content-type': 'application/json', accept: 'text/event-stream' })
  if (target.key) headers.set('authorization', `Bearer ${target.key}`)
  const address = `${target.baseUrl.replace(/\/+$/, '')}/chat/completions`
  for (let attempt = 1; ; attempt += 1) {
    const response = await fetch(address, { method: 'POST', headers, body, signal }).catch((error) => {
      signal.throwIfAborted()
      throw new EndpointError(`${target.name} cannot be reached at ${target.baseUrl}${codeOf(error)}.`)
    })
    if (response.ok) return response
    const text = await response.text()
    const busy = response.status === 429 || response.status >= 500
    if (!busy || attempt === ATTEMPTS) throw refusal(response.status, text, target, model.model)
    const asked = Number(response.headers.get('retry-after') ?? Number.NaN) * 1000
    const pause = Number.isNaN(asked) ? FIRST_PAUSE_MS * 2 ** (attempt - 1) : asked
    await delay(Math.min(pause, LONGEST_PAUSE_MS), undefined, { signal })
  }
}

function refusal(status: number, text: string, target: Target, model: string): EndpointError {
  let body: unknown
  try {
    body = JSON.parse(text)
  } catch {
    // Not every endpoint explains itself.
  }
  const reason = reasonOf(body, target)
  if (status === 401 || status === 403) {
    return new EndpointError(`${target.name} ${target.key ? 'refused the key' : 'asks for a key'}${reason}`)
  }
  if (status === 404) return new EndpointError(`${target.name} does not offer the model ${model}${reason}`)
  if (status === 429) return new EndpointError(`${target.name} takes no more requests at the moment${reason}`)
  return new EndpointError(`${target.name} answered with the status ${status}${reason}`)
}

/** The endpoint's own words as the end of a sentence. Some repeat the key in them. */
function reasonOf(body: unknown, { key }: Target): string {
  const error = (body as { error?: unknown } | undefined)?.error
  const words = typeof error === 'string' ? error : (error as { message?: unknown } | undefined)?.message
  if (typeof words !== 'string' || !words.trim()) return '.'
  const text = (key ? words.replaceAll(key, '***') : words).replace(/\s+/g, ' ').trim().slice(0, 300)
  return `: ${text}${/[.!?。！？]$/.test(text) ? '' : '.'}`
}

function codeOf(error: Error): string {
  const code = (error.cause as NodeJS.ErrnoException | undefined)?.code
  return code ? ` (${code})` : ''
}
