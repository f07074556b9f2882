/*
 * Checks an unknown value first by shape and then by origin, and hands the same value back typed
 * as a request; whatever fails either step ends in an exception.
 */
import { z } from 'zod'
import type { PreviewCaptureRequest } from './preview-capture-contract.ts'

const FURTHEST = 32768

const coordinate = z.number().min(-FURTHEST).max(FURTHEST)
const length = z.number().positive().max(FURTHEST)
const rectangle = z.object({ x: coordinate, y: coordinate, width: length, height: length })
const shape = z.object({
  id: z.string().regex(/^[A-Za-z0-9_-]{1,128}$/),
  origin: z.string(),
  route: z.string().startsWith('/').max(4096),
  rect: rectangle,
  masks: z.array(rectangle).max(256),
})

/** Throws for anything but a well-formed request that concerns a site on this machine. */
export function parsePreviewCapture(value: unknown): PreviewCaptureRequest {
  if (!shape.safeParse(value).success) throw new Error('截图参数不可用')
  const request = value as PreviewCaptureRequest
  const { protocol, hostname, origin } = new URL(request.origin)
  const isLocal = /^https?:$/.test(protocol) && ['127.0.0.1', 'localhost', '[::1]'].includes(hostname)
  // The text must equal the origin that URL derives from it, so one with a slash or a path at its
  // end is refused.
  if (!isLocal || origin !== request.origin) throw new Error('截图仅支持本地站点预览')
  return request
}
