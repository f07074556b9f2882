import { fromBrowser } from './private-address.ts'

export type SchemeHandler = (request: Request) => Response | Promise<Response>

/** A request as the browser tells of it. */
export interface PausedRequest {
  url: string
  method: string
  headers: Record<string, string>
  postData?: string
}

export interface Answer {
  responseCode: number
  responseHeaders: { name: string; value: string }[]
  /** In base64. */
  body: string
}

/** The browser ends when one message to it holds more than about 90 MiB, and base64 makes four bytes of three. */
const LIMIT = 60 * 1024 * 1024

/** What a scheme's handler answers, or the part of it that was asked for. */
export async function answerOf(
  handler: SchemeHandler,
  { url, method, headers, postData }: PausedRequest,
): Promise<Answer> {
  const response = await handler(new Request(fromBrowser(url), { method, headers, body: postData }))
  const range = Object.entries(headers).find(([name]) => name.toLowerCase() === 'range')?.[1]
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? []
  if (response.status !== 200 || from === undefined) return await whole(response)
  // Handlers need not know of ranges. One that is longer than it may be ends earlier, and its reader goes on from there.
  const start = Number(from)
  const end = Math.min(to ? Number(to) + 1 : Number.POSITIVE_INFINITY, start + LIMIT)
  const { bytes, size } = await read(response, start, end)
  if (start >= size) return written(416, { 'content-range': `bytes */${size}` })
  response.headers.set('content-range', `bytes ${start}-${start + bytes.length - 1}/${size}`)
  response.headers.set('content-length', String(bytes.length))
  return written(206, response.headers, bytes)
}

async function whole(response: Response): Promise<Answer> {
  const { bytes, size } = await read(response, 0, LIMIT)
  if (size > LIMIT) return written(413, { 'accept-ranges': 'bytes', 'content-range': `bytes */${size}` })
  return written(response.status, response.headers, bytes)
}

/** Keeps no more of an answer than was asked for. */
async function read(
  { body }: Response,
  start: number,
  end: number,
): Promise<{ bytes: Buffer<ArrayBuffer>; size: number }> {
  const kept: Uint8Array[] = []
  let size = 0
  for await (const piece of body ?? []) {
    const part = piece.subarray(Math.max(0, start - size), Math.max(0, end - size))
    if (part.length) kept.push(part)
    size += piece.length
  }
  return { bytes: Buffer.concat(kept), size }
}

function written(responseCode: number, headers: Headers | Record<string, string>, bytes = Buffer.alloc(0)): Answer {
  const responseHeaders = [...new Headers(headers)].map(([name, value]) => ({ name, value }))
  return {
    responseCode,
    responseHeaders,
    body: bytes.toString('base64'),
  }
}
