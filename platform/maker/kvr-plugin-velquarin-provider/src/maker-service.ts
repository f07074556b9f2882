import { z } from 'zod'
import { resolveVelquarinBaseUrl } from './contracts.ts'

const PREFIX = '/api/site/v1/'
const TIMEOUT_MS = 25_000

const Envelope = z.object({ success: z.boolean(), message: z.string().nullish(), data: z.unknown() })

/** Why the maker's service did not do it, in words for the user. */
export class MakerServiceError extends Error {
  /** What the service answered with; nothing when no answer came, or none that makes sense. */
  readonly status: number | undefined

  constructor(message: string, status?: number) {
    super(message)
    this.status = status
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
  let status: number
  let text: string
  try {
    const response = await fetch(`${resolveVelquarinBaseUrl()}${PREFIX}${path}`, {
      method: body ? 'POST' : 'GET',
      headers,
      body: body && JSON.stringify(body),
      // What is sent is for the service alone.
      redirect: 'error',
      signal: AbortSignal.any(limits),
    })
    status = response.status
    text = await response.text()
  } catch {
    throw new MakerServiceError('无法连接 Velquarin 服务，请检查网络后重试')
  }
  const envelope = Envelope.safeParse(parse(text)).data
  if (envelope && !envelope.success && envelope.message) throw new MakerServiceError(envelope.message, status)
  const data = shape.safeParse(envelope?.data)
  if (!envelope?.success || !data.success) throw new MakerServiceError('Velquarin 服务返回异常，请稍后重试')
  return data.data
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
