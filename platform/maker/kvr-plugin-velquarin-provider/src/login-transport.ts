/** A request of a sign-in that failed on its way, as the desktop hears of it. */
export interface LoginTransportFailure {
  route: string
  action: string
  method: string
  durationMs: number
  /** Null when no answer came. */
  httpStatus: number | null
  requestId: string | null
  message: string
  stackTrace: string
}

const OWN_TIMEOUT = '登录请求超时，请重试'

/**
 * Sends a request of a sign-in from the page and answers its JSON. A status that is no success fails with the text
 * `unavailable`. The desktop hears of failures of the network and of the services, and the caller of every one.
 */
export async function fetchLoginTransport(
  route: string,
  action: string,
  init: RequestInit,
  unavailable: string,
): Promise<unknown> {
  const startedAt = performance.now()
  let answer: Response | undefined
  try {
    answer = await fetch(route, init)
    if (!answer.ok) throw new Error(unavailable)
    return await answer.json()
  } catch (cause) {
    if (action !== 'cancel' && !isWithdrawn(init.signal) && !isRefusal(answer)) {
      tell({
        route,
        action,
        method: init.method ?? 'GET',
        durationMs: Math.round(performance.now() - startedAt),
        httpStatus: answer?.status ?? null,
        requestId: answer?.headers.get('x-request-id') ?? answer?.headers.get('x-trace-id') ?? null,
        ...evidence(cause, answer),
      })
    }
    throw cause
  }
}

/** By the caller, and not because it took too long. */
function isWithdrawn(signal: AbortSignal | null | undefined): boolean {
  const { name, message } = (signal?.reason ?? {}) as Partial<Error>
  return Boolean(signal?.aborted) && name !== 'TimeoutError' && message !== OWN_TIMEOUT
}

function isRefusal(answer: Response | undefined): boolean {
  return answer !== undefined && !answer.ok && ![408, 429].includes(answer.status) && answer.status < 500
}

function evidence(cause: unknown, answer: Response | undefined): { message: string; stackTrace: string } {
  const hasFailedItself = cause instanceof Error && !(cause instanceof SyntaxError) && (answer?.ok ?? true)
  const detail = hasFailedItself ? `${cause.name}: ${cause.message}` : answer?.ok && 'Invalid login response'
  const message = [answer && `HTTP ${answer.status}`, detail].filter(Boolean).join(' ')
  return { message: message || 'fetch failed', stackTrace: (hasFailedItself && cause.stack) || '' }
}

function tell(failure: LoginTransportFailure): void {
  try {
    const desktop = globalThis as { velquarinLoginTransportFailure?(failure: LoginTransportFailure): void }
    desktop.velquarinLoginTransportFailure?.(failure)
  } catch {
    // The caller has a failure already.
  }
}
