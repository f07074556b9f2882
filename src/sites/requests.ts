import type { IncomingMessage, ServerResponse } from 'node:http'
import type { z } from 'zod'
import { error, isJsonRequest, readBody } from '../common/desktop-loopback.ts'
import { parseJson } from '../common/records.ts'

interface SiteRequest {
  request: IncomingMessage
  response: ServerResponse
  expectedOrigin: string
}

interface SiteRequestRules<Wish> {
  /** What is answered to anything else. */
  invalid: string
  maxBytes?: number
  /** What is answered to another content type. */
  notJson?: string
  /** Whether a wish of this kind may be so long. */
  mayHave?: (wish: Wish, bytes: number) => boolean
}

/** What the page wishes of a route of sites. Nothing when the request was no such wish; it is answered then. */
export async function readSiteRequest<Shape extends z.ZodType>(
  { request, response, expectedOrigin }: SiteRequest,
  shape: Shape,
  {
    invalid,
    maxBytes = 16 * 1024,
    notJson = 'content type must be application/json',
    mayHave = () => true,
  }: SiteRequestRules<z.output<Shape>>,
): Promise<z.output<Shape> | undefined> {
  const refuse = (status: number, message: string) => answerSiteRequest(response, status, error(message))
  if (request.method !== 'POST') return refuse(405, 'method not allowed')
  if (request.headers.origin !== expectedOrigin) return refuse(403, 'forbidden')
  if (!isJsonRequest(request)) return refuse(415, notJson)
  const body = (await readBody(request, maxBytes).catch(() => undefined)) ?? ''
  const { data } = shape.safeParse(parseJson(body))
  return data && mayHave(data, Buffer.byteLength(body)) ? data : refuse(400, invalid)
}

/** The page is told of most failures by the value's `status`, with 200. */
export function answerSiteRequest(response: ServerResponse, status: number, value: object): undefined {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value))
}
