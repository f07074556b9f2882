import { patient } from '@kestrove-ai/kvr-http-proxy'
import { AnswerError } from '../answer-error.ts'
import type { Endpoint } from './endpoints.ts'
import { isPrivateHost } from './private-host.ts'
import { trustSystemStore } from './system-certificates.ts'

const LONGEST_REFUSAL = 64 * 1024
const MOST_REDIRECTS = 5

/** An endpoint with its key, as requests go to it. */
export type Target = Pick<Endpoint, 'name' | 'baseUrl'> & { key: string | undefined }

/** No answer came, and why, where the system has a code for it. */
export class Unreachable extends Error {
  readonly code: string | undefined

  constructor(code: string | undefined) {
    super('the endpoint cannot be reached')
    this.code = code
  }
}

export interface Reply {
  response: Response
  /** What the endpoint says where it refuses. */
  refusal: string
}

/** Servers that want their key in a field of its own, by their origins. */
const withKeyField = new Set<string>()

/** Asks the endpoint for `path`, with `body` as JSON if there is one. `response.url` tells where the answer came from. */
export async function send(
  target: Target,
  path: string,
  { body, signal }: { body?: string; signal: AbortSignal },
): Promise<Reply> {
  const url = addressOf(target.baseUrl, path)
  const { origin } = new URL(url)
  const isKnown = withKeyField.has(origin)
  const reply = await follow(url, { headers: headersFor(target, isKnown), body, signal })
  if (isKnown || !target.key || !/\b(x-)?api-key\b/i.test(reply.refusal)) return reply
  const other = await follow(url, { headers: headersFor(target, true), body, signal })
  if (other.response.status === 401 || other.response.status === 403) return reply
  // Whatever it says now, it has read the key.
  withKeyField.add(origin)
  return other
}

interface Message {
  headers: Headers
  body: string | undefined
  signal: AbortSignal
}

/** Left to `fetch`, a redirect would lose the key and turn a question into a look. Another host never gets either. */
async function follow(url: string, message: Message): Promise<Reply> {
  for (let address = url, hops = 0; ; hops += 1) {
    const response = await post(address, message)
    const next = hops < MOST_REDIRECTS ? movedTo(response) : undefined
    if (!next || !isSameHost(address, next)) {
      return { response, refusal: response.ok ? '' : await beginningOf(response, LONGEST_REFUSAL) }
    }
    await response.body?.cancel()
    address = next
  }
}

async function post(url: string, { headers, body, signal }: Message): Promise<Response> {
  const init = {
    method: body === undefined ? 'GET' : 'POST',
    headers,
    body,
    signal,
    redirect: 'manual' as const,
    // A machine of one's own may read for many minutes before its first word.
    ...(isPrivateHost(new URL(url).hostname) && { dispatcher: patient }),
  }
  try {
    return await fetch(url, init)
  } catch (error) {
    signal.throwIfAborted()
    const code = networkCode(error)
    // Companies certify their servers themselves, and keep that in the system's store.
    if (!isCertificateCode(code) || !trustSystemStore()) throw new Unreachable(code)
    return post(url, { headers, body, signal })
  }
}

/** Where the answer sends whoever asks. */
export function movedTo({ status, headers, url }: Response): string | undefined {
  const location = headers.get('location')
  return status >= 300 && status < 400 && location ? URL.parse(location, url)?.href : undefined
}

/** Nothing that was asked safely is repeated in the clear. */
function isSameHost(one: string, other: string): boolean {
  const [from, to] = [new URL(one), new URL(other)]
  return from.hostname === to.hostname && (from.protocol === to.protocol || to.protocol === 'https:')
}

function headersFor({ name, key }: Omit<Target, 'baseUrl'>, isField: boolean): Headers {
  const headers = new Headers({ accept: 'text/event-stream, application/json', 'content-type': 'application/json' })
  try {
    if (key && isField) {
      for (const field of ['x-api-key', 'api-key']) headers.set(field, key)
      // Servers that read the first of them mostly ask for this too.
      headers.set('anthropic-version', '2023-06-01')
    }
    if (key && !isField) headers.set('authorization', `Bearer ${key}`)
  } catch {
    // The error would quote the key.
    throw new AnswerError(`The key for ${name} has characters that no key can have. Please enter it again.`)
  }
  return headers
}

/** What stands behind a question mark stays at the end. */
export function addressOf(baseUrl: string, path: string): string {
  const [, address = baseUrl, query = ''] = /^([^?#]*)(\?[^#]*)?/.exec(baseUrl) ?? []
  return `${address.replace(/\/+$/, '')}/${path}${query}`
}

/** The address before `path`, where an answer came from; nothing when that is no such address. */
export function baseOf(url: string, path: string): string | undefined {
  const { origin, pathname, search } = new URL(url)
  return pathname.endsWith(`/${path}`) ? origin + pathname.slice(0, -path.length - 1) + search : undefined
}

/** For people: an address can carry a password or a key. */
export function shownAddress(baseUrl: string): string {
  const url = URL.parse(baseUrl)
  return url ? url.origin + url.pathname.replace(/\/+$/, '') : baseUrl
}

/** Set for every failure of the connection, and for no other. */
export function networkCode(error: unknown): string | undefined {
  return ((error as Error).cause as NodeJS.ErrnoException | undefined)?.code
}

export function isCertificateCode(code: string | undefined): boolean {
  return code !== undefined && /CERT|SELF_SIGNED|UNABLE_TO_VERIFY/.test(code)
}

/** About so many characters of an answer: a few packed bytes may hold any amount. */
export async function beginningOf({ body }: Response, length: number): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  for await (const bytes of body ?? []) {
    text += decoder.decode(bytes, { stream: true })
    if (text.length > length) break
  }
  return text
}
