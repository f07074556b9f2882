import { z } from 'zod'
import { resolveVelquarinBaseUrl } from './contracts.ts'

const PREFIX = '/api/site/v1/'
const TIMEOUT_MS = 25_000
const MAX_ANSWER_BYTES = 16 * 1024 * 1024

const Envelope = z.object({ success: z.boolean(), message: z.string().nullish(), data: z.unknown() })

/** Why the maker's service did not do it, in words for the user. */
export class MakerServiceError extends Error {
  /** What the service answered with; nothing when no answer came, or none that makes sense. */
  readonly status: number | undefined

  /** The answer, sense or not. */
  readonly response: Response | undefined

  constructor(message: string, status?: number, options: ErrorOptions & { response?: Response } = {}) {
    super(message, options)
    this.status = status
    this.response = options.response
  }
}

export interface MakerRequest {
  /** Sent as JSON with a POST; without one it is a GET. */
  body?: object
  /** Whose request it is. */
  identity?: { token: string; tenantId?: string }
  signal?: AbortSignal
}

/** Asks the maker's service, and answers the data that has this shape. */
export async function askMaker<S extends z.ZodType>(
  path: string,
  shape: S,
  { body, identity, signal }: MakerRequest = {},
): Promise<z.output<S>> {
  const headers = new Headers({ accept: 'application/json' })
  if (body) headers.set('content-type', 'application/json')
  if (identity) headers.set('authorization', `Bearer ${identity.token}`)
  if (identity?.tenantId) headers.set('client-id', identity.tenantId)
  const limits = [AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]
  const url = `${resolveVelquarinBaseUrl()}${PREFIX}${path}`
  let response: Response
  let text: string
  try {
    response = await fetch(url, {
      method: body ? 'POST' : 'GET',
      headers,
      body: body && JSON.stringify(body),
      // What is sent is for the service alone.
      redirect: 'error',
      signal: AbortSignal.any(limits),
    })
    text = await textOf(response)
  } catch (cause) {
    signal?.throwIfAborted()
    throw new MakerServiceError('无法连接 Velquarin 服务，请检查网络后重试', undefined, { cause })
  }
  const envelope = Envelope.safeParse(parse(text)).data
  if (envelope && !envelope.success && envelope.message) {
    throw new MakerServiceError(envelope.message, response.status, { response })
  }
  const data = shape.safeParse(envelope?.data)
  if (!envelope?.success || !data.success) {
    throw new MakerServiceError('Velquarin 服务返回异常，请稍后重试', undefined, { response })
  }
  return data.data
}

/** Fails as soon as it is longer than any answer of the service: a few packed bytes may hold any amount. */
async function textOf({ body }: Response): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    if (size > MAX_ANSWER_BYTES) throw new Error('the answer is too long')
    text += decoder.decode(chunk, { stream: true })
  }
  return text + decoder.decode()
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
