import type { IncomingMessage, ServerResponse } from 'node:http'
import { hasExactKeys } from './records.ts'

/** Answered by `parsePostBody` when it has already refused the request; the handler just returns. */
export const INVALID_BODY = Symbol('invalid body')

/** Whether a request really comes from the main window's page, over the loopback interface. */
export function isSameOriginLoopbackRequest(
  request: IncomingMessage,
  expectedOrigin: string,
  mutating: boolean,
): boolean {
  const expected = expectedLoopbackOrigin(expectedOrigin)
  if (!expected || !isLoopbackAddress(request.socket.remoteAddress)) return false
  const { host, origin, referer } = request.headers
  if (host?.toLowerCase() !== expected.host.toLowerCase()) return false
  const site = request.headers['sec-fetch-site']
  if (exactHeaderOrigin(origin) === expected.origin) return site === undefined || site === 'same-origin'
  // Page engines leave Origin out of same-origin reads, never out of writes.
  return !mutating && site === 'same-origin' && referrerOrigin(referer) === expected.origin
}

export async function parsePostBody(
  request: IncomingMessage,
  response: ServerResponse,
  maxBytes: number,
): Promise<unknown> {
  const refuse = (status: number, message: string) => {
    finishJson(response, status, error(message))
    return INVALID_BODY
  }
  if (!isJsonRequest(request)) return refuse(415, 'content type must be application/json')
  try {
    const { 'content-length': declared = '0' } = request.headers
    if (!/^\d+$/.test(declared)) throw new Error('malformed content length')
    const body = Number(declared) > maxBytes ? undefined : await readBody(request, maxBytes)
    if (body === undefined) return refuse(413, 'request body is too large')
    return JSON.parse(body)
  } catch {
    return refuse(400, 'invalid JSON request')
  }
}

/** Nothing when there is more than `maxBytes`; the rest is not kept then. */
export async function readBody(request: IncomingMessage, maxBytes: number): Promise<string | undefined> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length
    if (size > maxBytes) break
    chunks.push(chunk)
  }
  if (size <= maxBytes) return Buffer.concat(chunks).toString('utf8')
  // What is left in the connection would break the next request that comes through it.
  request.resume()
  return undefined
}

export function finishJson(response: ServerResponse, status: number, value: unknown, allow?: string): void {
  response.writeHead(status, {
    'cache-control': 'no-store',
    'content-type': 'application/json; charset=utf-8',
    'x-content-type-options': 'nosniff',
    ...(allow && { allow }),
  })
  response.end(JSON.stringify(value))
}

export function error(message: string): { error: string } {
  return { error: message }
}

export function isEmptyRequest(value: unknown): boolean {
  return hasExactKeys(value, [])
}

export function isExactRecord(value: unknown, key: string): value is Record<string, unknown> {
  return hasExactKeys(value, [key])
}

export function isJsonRequest(request: IncomingMessage): boolean {
  return request.headers['content-type']?.split(';')[0]?.trim().toLowerCase() === 'application/json'
}

function expectedLoopbackOrigin(text: string): URL | undefined {
  if (!URL.canParse(text)) return undefined
  const url = new URL(text)
  return url.origin === text && url.protocol === 'http:' && isLoopbackHostname(url.hostname) ? url : undefined
}

function isLoopbackHostname(hostname: string): boolean {
  return hostname === '127.0.0.1' || hostname === '[::1]'
}

function isLoopbackAddress(address: string | undefined): boolean {
  if (!address) return false
  if (address === '::1') return true
  return (address.startsWith('::ffff:') ? address.slice(7) : address).startsWith('127.')
}

function exactHeaderOrigin(value: string | undefined): string | undefined {
  return value && URL.canParse(value) && new URL(value).origin === value ? value : undefined
}

function referrerOrigin(value: string | undefined): string | undefined {
  return value && URL.canParse(value) ? new URL(value).origin : undefined
}
