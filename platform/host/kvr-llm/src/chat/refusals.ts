import { AnswerError } from '../answer-error.ts'
import type { Target } from '../endpoints/http.ts'
import { baseOf, movedTo, shownAddress } from '../endpoints/http.ts'
import { inspectEndpoint } from '../endpoints/inspection.ts'
import { nearest } from '../endpoints/model-names.ts'
import { isAboutKey, isUnpaid, parsed, reasonOf } from '../endpoints/words.ts'
import { isAboutLength, isTooLong } from './fitting.ts'
import { isAboutSystem } from './manners.ts'

const SHOWN_MODELS = 8

/** Why an endpoint gives no answer. */
export interface Refusal {
  /** Nothing where it came in the middle of a stream without a number. */
  status?: number
  text: string
  response?: Response
}

/** Whether it makes no sense to put the same question again in a moment. */
export function isLasting(refusal: Refusal): boolean {
  const { status, text } = refusal
  const isBusy = status === 429 || (status !== undefined && status >= 500)
  const isObjection = isAboutSystem(text) || isAboutImages(text) || isTooLong(refusal)
  return !isBusy || isUnpaid(text) || (status === 429 ? isTooLong(refusal) : isObjection)
}

/** Models without eyes say so, some as if their server had failed. */
export function isAboutImages(text: string): boolean {
  return /\b(image|vision|multimodal)|modalit/i.test(text) && /support|cannot|can't|not enabled|unable/i.test(text)
}

/** What a person should know of an endpoint's refusal, and what can be done. */
export async function refusalError(
  { status, text, response }: Refusal,
  { target, model, signal }: { target: Target; model: string; signal: AbortSignal },
): Promise<AnswerError> {
  const { name, key } = target
  const body = parsed(text)
  const said = (beginning: string, advice?: string) => quoting({ beginning, advice, body, target })
  const moved = response && movedTo(response)
  if (moved) {
    const address = shownAddress(baseOf(moved, 'chat/completions') ?? moved)
    return new AnswerError(`${name} has moved to ${address}. Correct its address in the settings.`)
  }
  // A country or a model can be forbidden too.
  const isForbidden = status === 403 && (!text.trim() || /key|token|credential|auth/i.test(text))
  if (status === 401 || isForbidden || isAboutKey(text)) {
    if (key) return said(`${name} refused the key`, 'Enter its key again in the settings.')
    return said(`${name} asks for a key`, 'Enter one in the settings.')
  }
  if (status === 402 || isUnpaid(text))
    return said(`${name} wants to be paid first`, 'Top up your account there, or choose another model.')
  if (status === 404) return await notFound(body, { target, model, signal })
  if (status === 429) return said(`${name} takes no more requests at the moment`)
  if (isAboutLength({ status, text })) {
    return said(`${name} takes no message as long as this`, 'Shorten it, or put it into a file that the agent reads.')
  }
  if (status === undefined) return said(`${name} stopped its answer`)
  const advice = status < 500 ? 'If this comes again, choose another model.' : undefined
  return said(`${name} answered with the status ${status}`, advice)
}

/** Quotes the endpoint's own words, which may repeat the request: logs go without them. */
function quoting({
  beginning,
  advice,
  body,
  target,
}: {
  beginning: string
  advice?: string
  body: unknown
  target: Pick<Target, 'key'>
}): AnswerError {
  const words = [beginning + reasonOf(body, target), advice].filter(Boolean).join(' ')
  return new AnswerError(`${beginning}.`, undefined, words)
}

/** Either the model is not there or the address is wrong, and only a look at the service tells. */
async function notFound(
  body: unknown,
  { target, model, signal }: { target: Target; model: string; signal: AbortSignal },
): Promise<AnswerError> {
  const { name, baseUrl } = target
  const found = await inspectEndpoint(target, { signal })
  const address = shownAddress(baseUrl)
  const right = shownAddress(found.baseUrl)
  if (right !== address)
    return new AnswerError(`${name} does not answer at ${address} but at ${right}. Correct its address.`)
  if (found.kind === 'ready' && found.models && !found.models.includes(model)) {
    const offered = nearest(model, found.models).slice(0, SHOWN_MODELS).join(', ')
    const more = found.models.length > SHOWN_MODELS ? ' and others' : ''
    return new AnswerError(`${name} does not offer the model ${model}${offered ? `, but ${offered}${more}` : ''}.`)
  }
  const missing = quoting({ beginning: `${name} could not find the model ${model}`, body, target })
  if (found.kind === 'ready' || missing.words !== missing.message) return missing
  return new AnswerError(`There is no language model at ${address}. Check the address.`)
}
