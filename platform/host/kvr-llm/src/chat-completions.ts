import { setTimeout as delay } from 'node:timers/promises'
import { ChatDeltas } from './chat-deltas.ts'
import { chatMessages } from './chat-messages.ts'
import type { Endpoint } from './endpoints.ts'
import { eventData } from './event-stream.ts'
import type { LlmChunk, LlmRequest } from './llm.ts'

const ATTEMPTS = 4
const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 30_000
const LONGEST_REFUSAL = 64 * 1024

type Target = Pick<Endpoint, 'name' | 'baseUrl'> & { key: string | undefined }
/** Data addresses of the images that the conversation shows, by attachment id. */
type Images = ReadonlyMap<string, string>

/** One streamed answer of an endpoint of the chat-completions kind. */
export async function* streamChat(target: Target, request: LlmRequest, images: Images): AsyncGenerator<LlmChunk> {
  const deltas = new ChatDeltas()
  let answered = false
  let done = false
  try {
    const response = await ask(target, request, images)
    for await (const data of eventData(response.body ?? [])) {
      answered = true
      done = data === '[DONE]'
      if (done) break
      const chunk = JSON.parse(data)
      if (chunk.error) throw new EndpointError(`${target.name} stopped its answer${reasonOf(chunk, target)}`)
      const choice = chunk.choices?.[0]
      yield* deltas.read(choice)
      if (choice?.finish_reason === 'content_filter') {
        throw new EndpointError(`${target.name} held its answer back because of its rules for content.`)
      }
    }
  } catch (error) {
    request.signal.throwIfAborted()
    if (error instanceof EndpointError) throw error
    throw new EndpointError(
      networkCode(error)
        ? `${target.name} broke off its answer.`
        : `${target.name} sent an answer that cannot be read.`,
    )
  }
  if (!answered) throw new EndpointError(`${target.name} did not answer like a language model. Check its address.`)
  const finish = deltas.finish(done)
  if (!finish) throw new EndpointError(`${target.name} broke off its answer.`)
  yield finish
}

/** A failure in words for the person who waits for the answer. */
export class EndpointError extends Error {}

/** Asks again after a pause when the endpoint is overloaded; nothing has been answered then. */
async function ask(target: Target, request: LlmRequest, images: Images): Promise<Response> {
  const { model, system, messages, tools, signal } = request
  const body = JSON.stringify({
    model: model.model,
    messages: [{ role: 'system', content: system }, ...chatMessages(messages, images)],
    tools: tools.length ? tools.map((tool) => ({ type: 'function', function: tool })) : undefined,
    stream: true,
  })
  const address = `${target.baseUrl.replace(/\/+$/, '')}/chat/completions`
  const headers = headersFor(target)
  for (let attempt = 1; ; attempt += 1) {
    const response = await fetch(address, { method: 'POST', headers, body, signal }).catch((error) => {
      signal.throwIfAborted()
      throw new EndpointError(unreachable(target, networkCode(error)))
    })
    if (response.ok) return response
    const { status } = response
    const text = await beginningOf(response)
    const busy = status === 429 || status >= 500
    if (busy && attempt < ATTEMPTS) {
      const asked = Number(response.headers.get('retry-after') ?? Number.NaN) * 1000
      const pause = Number.isNaN(asked) ? FIRST_PAUSE_MS * 2 ** (attempt - 1) : asked
      await delay(Math.min(pause, LONGEST_PAUSE_MS), undefined, { signal })
      continue
    }
    // Many models see no images. Sent again and again, one of them would block the conversation for good.
    if (images.size && !busy && status !== 401 && status !== 403) return ask(target, request, new Map())
    throw refusal(status, text, target, model.model)
  }
}

function headersFor({ name, key }: Target): Headers {
  const headers = new Headers({ 'content-type': 'application/json', accept: 'text/event-stream' })
  try {
    if (key) headers.set('authorization', `Bearer ${key}`)
  } catch {
    // The error would quote the key.
    throw new EndpointError(`The key for ${name} has characters that no key can have. Please enter it again.`)
  }
  return headers
}

function unreachable({ name, baseUrl }: Target, code: string | undefined): string {
  if (code === 'UND_ERR_HEADERS_TIMEOUT') return `${name} did not answer in time.`
  // An address can carry a password or a key.
  const { origin, pathname } = new URL(baseUrl)
  return `${name} cannot be reached at ${origin}${pathname}${code ? ` (${code})` : ''}.`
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

/** Set for every failure of the connection, and for no other. */
function networkCode(error: unknown): string | undefined {
  return ((error as Error).cause as NodeJS.ErrnoException | undefined)?.code
}
