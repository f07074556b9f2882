import type {} from '@kestrove-ai/kvr-connection'
import type { Context } from '@kestrove-ai/ravlin'
import { MakerServiceError } from './maker-service.ts'

/**
 * Answers a `Response`, or what the page gets as JSON. `body` is the JSON that it sent. What the maker's service
 * refuses becomes the page's answer by itself.
 */
export type PrivateOperation = (body: unknown, signal: AbortSignal) => unknown

const MAX_BODY_BYTES = 64 * 1024

/**
 * Serves a path for the application's own page: the host's connection lets in nobody who comes from
 * another origin or without the launch cookie.
 */
export function registerPrivateRoute(
  ctx: Context,
  path: string,
  operations: { GET?: PrivateOperation; POST?: PrivateOperation },
): void {
  const fetch = async (request: Request) => {
    let body: unknown
    try {
      body = request.method === 'GET' ? undefined : await request.json()
    } catch {
      return Response.json({ error: 'invalid JSON request' }, { status: 400 })
    }
    const answer = await answerOf(() => operations[request.method as 'GET' | 'POST']!(body, request.signal))
    return answer instanceof Response ? answer : Response.json(answer, { headers: { 'cache-control': 'no-store' } })
  }
  ctx.inject(['connection'], (scope) => {
    const route = { path, methods: Object.keys(operations), requestBody: 'buffered' as const, maxBytes: MAX_BODY_BYTES }
    scope.effect(() => scope.connection.fetch.register({ ...route, fetch }), `velquarin: ${path}`)
  })
}

async function answerOf(work: () => unknown): Promise<unknown> {
  try {
    return await work()
  } catch (cause) {
    if (cause instanceof MakerServiceError) return { status: 'error', message: cause.message }
    throw cause
  }
}
