import type { Target } from './endpoint-http.ts'
import { addressOf, beginningOf, headersFor, networkCode } from './endpoint-http.ts'

const LONGEST_ANSWER_MS = 10_000
const LONGEST_LIST = 16 * 1024 * 1024

/** What answers at an address; `baseUrl` is the right one, where the given one needed an end such as `/v1`. */
export type EndpointFinding = { baseUrl: string } & (
  | { kind: 'ready'; models: string[] }
  | { kind: 'key-missing' | 'key-refused' | 'no-model-service' }
  | { kind: 'unreachable'; code?: string }
)

/** Asks for the list of models, which costs nothing and which nearly every service has. */
export async function inspectEndpoint(target: Target, signal?: AbortSignal): Promise<EndpointFinding> {
  const found = await askForModels(target, signal)
  if (found.kind !== 'no-model-service' || /\/v\d+\/*$/.test(target.baseUrl)) return found
  const versioned = await askForModels({ ...target, baseUrl: addressOf(target.baseUrl, 'v1') }, signal)
  return versioned.kind === 'no-model-service' || versioned.kind === 'unreachable' ? found : versioned
}

async function askForModels(target: Target, signal?: AbortSignal): Promise<EndpointFinding> {
  const { baseUrl, key } = target
  const headers = headersFor(target)
  const limit = AbortSignal.timeout(LONGEST_ANSWER_MS)
  try {
    const response = await fetch(addressOf(baseUrl, 'models'), {
      headers,
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    })
    const models = modelIds(await beginningOf(response, LONGEST_LIST).catch(() => ''))
    if (response.status === 401 || response.status === 403) {
      return { baseUrl, kind: key ? 'key-refused' : 'key-missing' }
    }
    return response.ok && models ? { baseUrl, kind: 'ready', models } : { baseUrl, kind: 'no-model-service' }
  } catch (error) {
    signal?.throwIfAborted()
    return { baseUrl, kind: 'unreachable', code: limit.aborted ? 'ETIMEDOUT' : networkCode(error) }
  }
}

function modelIds(answer: string): string[] | undefined {
  try {
    const list = JSON.parse(answer)?.data
    return Array.isArray(list) ? list.map((model) => model?.id).filter((id) => typeof id === 'string') : undefined
  } catch {
    return undefined
  }
}
