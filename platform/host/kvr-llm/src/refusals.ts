import { legible } from '@kestrove-ai/kvr-api-remotes'
import { AnswerError } from './answer-error.ts'
import { inspectEndpoint } from './endpoint-check.ts'
import type { Target } from './endpoint-http.ts'
import { shownAddress } from './endpoint-http.ts'

const SHOWN_MODELS = 8

/** What a person should know of an endpoint's refusal. */
export async function refusal(
  status: number,
  text: string,
  target: Target,
  model: string,
  signal: AbortSignal,
): Promise<AnswerError> {
  const { name, key } = target
  const body = parsed(text)
  if (status === 401 || status === 403)
    return quoting(`${name} ${key ? 'refused the key' : 'asks for a key'}`, body, target)
  if (status === 404) return await notFound(body, target, model, signal)
  if (status === 429) return quoting(`${name} takes no more requests at the moment`, body, target)
  return quoting(`${name} answered with the status ${status}`, body, target)
}

/** Ends with the endpoint's own words, which may repeat the request: logs go without them. */
export function quoting(beginning: string, body: unknown, target: Pick<Target, 'key'>): AnswerError {
  return new AnswerError(`${beginning}.`, undefined, beginning + reasonOf(body, target))
}

/** The endpoint's own words as the end of a sentence. Some repeat the key in them. */
function reasonOf(body: unknown, { key }: Pick<Target, 'key'>): string {
  const error = (body as { error?: unknown } | null | undefined)?.error
  const words = typeof error === 'string' ? error : (error as { message?: unknown } | undefined)?.message
  if (typeof words !== 'string' || !words.trim()) return '.'
  const text = legible((key ? words.replaceAll(key, '***') : words).replace(/\s+/g, ' ').trim()).slice(0, 300)
  return `: ${text}${/[.!?。！？]$/.test(text) ? '' : '.'}`
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // Not every endpoint explains itself.
    return undefined
  }
}

/** Either the model is not there or the address is wrong, and only a look at the service tells. */
async function notFound(body: unknown, target: Target, model: string, signal: AbortSignal): Promise<AnswerError> {
  const { name, baseUrl } = target
  const found = await inspectEndpoint(target, signal)
  const address = shownAddress(baseUrl)
  const right = shownAddress(found.baseUrl)
  if (right !== address)
    return new AnswerError(`${name} does not answer at ${address} but at ${right}. Correct its address.`)
  if (found.kind === 'ready' && !found.models.includes(model)) {
    const offered = found.models.slice(0, SHOWN_MODELS).join(', ')
    const more = found.models.length > SHOWN_MODELS ? ' and others' : ''
    return new AnswerError(`${name} does not offer the model ${model}${offered ? `, but ${offered}${more}` : ''}.`)
  }
  const missing = quoting(`${name} could not find the model ${model}`, body, target)
  if (found.kind === 'ready' || missing.words !== missing.message) return missing
  return new AnswerError(`There is no language model at ${address}. Check the address.`)
}
