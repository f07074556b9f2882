import type { IncomingMessage, ServerResponse } from 'node:http'
import type {} from '@kestrove-ai/kvr-connection'
import type { Context } from '@kestrove-ai/ravlin'
import {
  error,
  finishJson,
  INVALID_BODY,
  isEmptyRequest,
  isSameOriginLoopbackRequest,
  parsePostBody,
} from './desktop-loopback.ts'

/** The expected origin is that of the window's own page, the only one that may ask. */
export type PrivateHandler = (request: IncomingMessage, response: ServerResponse, expectedOrigin: string) => unknown

/**
 * Serves a path for the window's own page. Whatever else the handler asks of a request, it comes from
 * somebody who was let in with the launch token: any user of this machine can reach the port and send
 * any header. A host that can't tell who was let in leaves the request to the handler's own checks.
 */
export function registerPrivateRoute(ctx: Context, path: string, label: string, handler: PrivateHandler): void {
  // Browsers leave the port out of the origin when it is 80, so the address parser forms it.
  const { origin } = new URL(`http://127.0.0.1:${ctx.webServer.port}`)
  const admitted = (request: IncomingMessage, response: ServerResponse) => {
    if (ctx.connection.hasLaunchCookie?.(request) ?? true) return handler(request, response, origin)
    finishJson(response, 403, error('forbidden'))
  }
  ctx.effect(() => ctx.webServer.register({ kind: 'exact', path, handler: admitted }), label)
}

/** What one method of a private route does. */
interface PrivateOperation<T> {
  /** Reads the body; nothing means that its shape is wrong. Without it, no body is read. */
  body?: { maxBytes: number; parse(value: unknown): T | undefined; invalid: string }
  run(input: T): Promise<PrivateAnswer> | PrivateAnswer
  /** What the page hears when `run` fails. The cause is for `report` alone. */
  failure: { status: number; message: string }
  report?(cause: unknown): void
}

export interface PrivateAnswer {
  status?: number
  value: unknown
  /** Runs on the next turn of the event loop, when the answer is out. */
  afterResponse?(): void
}

type Operations = { readonly [method: string]: PrivateOperation<any> }

/** Method, admission, body, shape, operation: each with its own refusal, in this order. */
export async function answerPrivateRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  operations: Operations,
): Promise<void> {
  const methods = Object.keys(operations)
  const method = request.method ?? ''
  const operation = operations[method]
  if (!operation) {
    return finishJson(response, 405, error('method not allowed'), methods.length === 1 ? methods[0] : undefined)
  }
  if (!isSameOriginLoopbackRequest(request, expectedOrigin, method !== 'GET')) {
    return finishJson(response, 403, error('forbidden'))
  }
  let input: unknown
  if (operation.body) {
    const value = await parsePostBody(request, response, operation.body.maxBytes)
    if (value === INVALID_BODY) return
    input = operation.body.parse(value)
    if (input === undefined) return finishJson(response, 400, error(operation.body.invalid))
  }
  let answer: PrivateAnswer
  try {
    answer = await operation.run(input)
  } catch (cause) {
    operation.report?.(cause)
    return finishJson(response, operation.failure.status, error(operation.failure.message))
  }
  finishJson(response, answer.status ?? 200, answer.value)
  if (answer.afterResponse) setImmediate(answer.afterResponse)
}

/** For `body.parse` of an operation that needs no more than the wish: exactly `{}`. */
export function parseEmptyRequest(value: unknown): true | undefined {
  return isEmptyRequest(value) || undefined
}
