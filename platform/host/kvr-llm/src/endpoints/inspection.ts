import { AnswerError } from '../answer-error.ts'
import type { Reply, Target } from './http.ts'
import { addressOf, baseOf, beginningOf, isCertificateCode, send, Unreachable } from './http.ts'
import { isPrivateHost } from './private-host.ts'
import { isAboutKey } from './words.ts'

const LONGEST_ANSWER_MS = 10_000
const LONGEST_LIST = 16 * 1024 * 1024

/**
 * What answers at an address; `baseUrl` is the right one, where the given one needed an end such as `/v1`. Without
 * `models` the service has no list.
 */
export type EndpointFinding = { baseUrl: string } & (
  | { kind: 'ready'; models?: string[] }
  | { kind: 'key-missing' | 'key-refused' | 'no-model-service' | 'busy' }
  | { kind: 'unreachable' | 'certificate'; code?: string }
)

interface Look {
  signal?: AbortSignal
  /** The user gave no scheme, and most probably meant `https`. */
  isGuess?: boolean
}

/** Asks for the list of models, which costs nothing and which nearly every service has. */
export async function inspectEndpoint(target: Target, { signal, isGuess }: Look = {}): Promise<EndpointFinding> {
  const found = await lookFor(target, signal)
  const baseUrl = target.baseUrl.replace(/^https:/, 'http:')
  const isNear = isPrivateHost(new URL(baseUrl).hostname)
  // A key never goes unprotected through the internet unless the user has said so.
  if (!isGuess || !isSilent(found) || (target.key && !isNear)) return found
  const plain = await lookFor({ ...target, baseUrl }, signal)
  // A server of the own network that is off will hardly have a certificate once it is on.
  return isSilent(plain) && (!isNear || found.kind === 'certificate') ? found : plain
}

function isSilent({ kind }: EndpointFinding): boolean {
  return kind === 'unreachable' || kind === 'certificate'
}

async function lookFor(target: Target, signal: AbortSignal | undefined): Promise<EndpointFinding> {
  const { baseUrl } = target
  const isVersioned = /\/v\d+\w*\/*(\?|$)/.test(baseUrl)
  const places = isVersioned ? [target] : [target, { ...target, baseUrl: addressOf(baseUrl, 'v1') }]
  let best: EndpointFinding | undefined
  // Not every service has a list.
  for (const ask of [askForModels, askForAnswers]) {
    for (const place of places) {
      const { mayBeElsewhere, ...found } = await inTime(place, signal, ask)
      // What was there a moment ago is not away now: only this question was too much.
      if (best && isSilent(found)) continue
      if (!mayBeElsewhere) return found
      if (!best || best.kind === 'no-model-service') best = found
    }
  }
  return best!
}

type Found = EndpointFinding & { mayBeElsewhere?: boolean }

async function inTime(
  target: Target,
  signal: AbortSignal | undefined,
  ask: (target: Target, signal: AbortSignal) => Promise<Found>,
): Promise<Found> {
  const limit = AbortSignal.timeout(LONGEST_ANSWER_MS)
  try {
    return await ask(target, signal ? AbortSignal.any([signal, limit]) : limit)
  } catch (error) {
    signal?.throwIfAborted()
    // Such a key can't even be sent.
    if (error instanceof AnswerError) return { baseUrl: target.baseUrl, kind: 'key-refused' }
    if (!limit.aborted && !(error instanceof Unreachable)) throw error
    const code = error instanceof Unreachable ? error.code : 'ETIMEDOUT'
    return { baseUrl: target.baseUrl, kind: isCertificateCode(code) ? 'certificate' : 'unreachable', code }
  }
}

async function askForModels(target: Target, signal: AbortSignal): Promise<Found> {
  const { response, refusal } = await send(target, 'models', { signal })
  const { status, ok } = response
  const baseUrl = baseOf(response.url, 'models') ?? target.baseUrl
  if (isAboutKeyOf({ status, refusal })) {
    return { baseUrl, kind: target.key ? 'key-refused' : 'key-missing', mayBeElsewhere: status === 403 }
  }
  if (status === 429 || (status >= 500 && status !== 501)) return { baseUrl, kind: 'busy' }
  const models = ok ? modelIds(await beginningOf(response, LONGEST_LIST).catch(() => '')) : undefined
  return models ? { baseUrl, kind: 'ready', models } : { baseUrl, kind: 'no-model-service', mayBeElsewhere: true }
}

/** A service that answers questions complains of an empty one, in JSON. */
async function askForAnswers(target: Target, signal: AbortSignal): Promise<Found> {
  const { response, refusal } = await send(target, 'chat/completions', { body: '{}', signal })
  const { status } = response
  await response.body?.cancel().catch(() => undefined)
  const baseUrl = baseOf(response.url, 'chat/completions') ?? target.baseUrl
  const isService = /^\s*[[{]/.test(refusal)
  if (isService && isAboutKeyOf({ status, refusal }))
    return { baseUrl, kind: target.key ? 'key-refused' : 'key-missing' }
  if (isService && (status === 400 || status === 422)) return { baseUrl, kind: 'ready' }
  return { baseUrl, kind: 'no-model-service', mayBeElsewhere: true }
}

function isAboutKeyOf({ status, refusal }: { status: number; refusal: Reply['refusal'] }): boolean {
  return status === 401 || status === 403 || (status === 400 && isAboutKey(refusal))
}

/** Lists of every shape: bare or under a name, of names or of models with one. */
function modelIds(answer: string): string[] | undefined {
  try {
    const found = JSON.parse(answer)
    const list = Array.isArray(found) ? found : (found?.data ?? found?.models)
    if (!Array.isArray(list)) return undefined
    return list.map((model) => model?.id ?? model?.name ?? model).filter((id) => typeof id === 'string')
  } catch {
    return undefined
  }
}
