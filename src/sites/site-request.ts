import type { IncomingMessage, ServerResponse } from 'node:http'
import type { z } from 'zod'
import { error, isJsonRequest, readBody } from '../common/desktop-loopback.ts'

const MAX_BODY_BYTES = 16 * 1024

/** What the page wishes of a route of sites. Nothing when the request was no such wish; it is answered then. */
export async function readSiteRequest<Shape extends z.ZodType>(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  shape: Shape,
  invalid: string,
): Promise<z.output<Shape> | undefined> {
  const refuse = (status: number, message: string) => answerSiteRequest(response, status, error(message))
  if (request.method !== 'POST') return refuse(405, 'method not allowed')
  if (request.headers.origin !== expectedOrigin) return refuse(403, 'forbidden')
  if (!isJsonRequest(request)) return refuse(415, 'content type must be application/json')
  const body = await readBody(request, MAX_BODY_BYTES).catch(() => undefined)
  const { data } = shape.safeParse(parseJson(body))
  return data ?? refuse(400, invalid)
}

/** The page is told of most failures by the value's `status`, with 200. */
export function answerSiteRequest(response: ServerResponse, status: number, value: object): undefined {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value))
}

function parseJson(text = ''): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
