import { setTimeout as delay } from 'node:timers/promises'
import { AnswerError } from './answer-error.ts'
import type { Target } from './endpoint-http.ts'
import { addressOf, beginningOf, headersFor, networkCode, shownAddress } from './endpoint-http.ts'
import { isTooLong } from './fitting.ts'
import type { LlmRequest } from './llm.ts'
import { refusal } from './refusals.ts'

/** Each pause is twice as long as the one before, so that work outlives half a minute without an endpoint. */
const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 30_000
const LONGEST_REFUSAL = 64 * 1024
/** Nobody listens there, or nobody answers for minutes: whoever waits should know at once. */
const LASTING = ['ECONNREFUSED', 'UND_ERR_HEADERS_TIMEOUT']

export interface Reply {
  response: Response
  /** Why the endpoint refuses. */
  refusal: string
}

/** Asks for an answer, and again after a pause while the endpoint is overloaded or away. */
export async function postPatiently(
  target: Target,
  body: string,
  { signal, model, delayed }: LlmRequest,
  answered: (response: Response) => void,
): Promise<Reply> {
  for (let pause = FIRST_PAUSE_MS; ; pause *= 2) {
    try {
      const response = await post(target, body, signal)
      answered(response)
      const { status, headers } = response
      const text = response.ok ? '' : await beginningOf(response, LONGEST_REFUSAL)
      const isBusy = status === 429 || status >= 500
      if (!isBusy || isTooLong(status, text)) return { response, refusal: text }
      const seconds = Number(headers.get('retry-after') ?? Number.NaN)
      const { message, words } = await refusal(status, text, target, model.model, signal)
      throw new AnswerError(message, { pauseMs: Number.isNaN(seconds) ? undefined : seconds * 1000 }, words)
    } catch (error) {
      signal.throwIfAborted()
      if (!(error instanceof AnswerError && error.again)) throw error
      if (pause > LONGEST_PAUSE_MS) throw new AnswerError(error.message, undefined, error.words)
      delayed?.(error.words)
      await delay(Math.min(error.again.pauseMs ?? pause, LONGEST_PAUSE_MS), undefined, { signal })
    }
  }
}

async function post(target: Target, body: string, signal: AbortSignal): Promise<Response> {
  const headers = headersFor(target)
  headers.set('content-type', 'application/json')
  headers.set('accept', 'text/event-stream')
  try {
    return await fetch(addressOf(target.baseUrl, 'chat/completions'), { method: 'POST', headers, body, signal })
  } catch (error) {
    const code = networkCode(error)
    throw new AnswerError(unreachable(target, code), code && !LASTING.includes(code) ? {} : undefined)
  }
}

function unreachable({ name, baseUrl }: Target, code: string | undefined): string {
  if (code === 'UND_ERR_HEADERS_TIMEOUT') return `${name} did not answer in time.`
  return `${name} cannot be reached at ${shownAddress(baseUrl)}${code ? ` (${code})` : ''}.`
}
