import type { z } from 'zod'
import type { RequestIdentity } from '../identity.ts'
import { askMaker, MakerServiceError } from '../maker-service.ts'

/** For whom a client asks. */
export interface SiteIdentity extends RequestIdentity {
  /** Without it the identity counts as long as it is given. */
  isCurrent?(): boolean
  /** Hears that the service knows the token no more, and settles when nobody is signed in with it any longer. */
  refused?(): Promise<void>
}

export interface SiteRequest {
  body?: object
  signal?: AbortSignal
}

interface SiteAsker {
  identity: SiteIdentity | undefined
  /** Makes the failure that a caller gets. */
  fail: (failure: SiteFailure) => Error
}

/** What is known of a failure, in words for the user. */
export interface SiteFailure {
  message: string
  kind: 'unauthorized' | 'forbidden' | 'failed'
  /** Of the service's answer; nothing when none came. */
  status?: number
  /** Nothing has reached the service, so nothing has happened there. */
  requestNotSent: boolean
}

const NOT_SIGNED_IN: SiteFailure = { message: '请先登录，再重试。', kind: 'unauthorized', requestNotSent: true }

/** Asks the maker's service for one account and organisation. */
export async function askForSites<S extends z.ZodType>(
  path: string,
  shape: S,
  { identity, fail, ...request }: SiteRequest & SiteAsker,
): Promise<z.output<S>> {
  const isCurrent = () => identity?.isCurrent?.() ?? true
  if (!identity || !isCurrent()) throw fail(NOT_SIGNED_IN)
  try {
    const answer = await askMaker(path, shape, { ...request, identity })
    // Nobody else may see it.
    if (isCurrent()) return answer
  } catch (cause) {
    if (!(cause instanceof MakerServiceError)) throw cause
    if (cause.status === 401 && isCurrent()) await identity.refused?.()
    throw fail(failureOf(cause))
  }
  throw fail({ ...NOT_SIGNED_IN, message: '账号或企业已切换，请重试。', requestNotSent: false })
}

const KINDS: Record<number, SiteFailure['kind']> = { 401: 'unauthorized', 403: 'forbidden' }
/** With these there was no connection on which anything could have been sent. */
const NOT_CONNECTED = /^(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|UND_ERR_CONNECT_TIMEOUT)$/

function failureOf({ message, response, cause }: MakerServiceError): SiteFailure {
  const status = response?.status
  const code = ((cause as Error | undefined)?.cause as NodeJS.ErrnoException | undefined)?.code ?? ''
  return { message, kind: KINDS[status ?? 0] ?? 'failed', status, requestNotSent: NOT_CONNECTED.test(code) }
}
