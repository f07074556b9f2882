/*
 * Takes a picture of the selected part of a preview, from the check of the sender to the finished
 * PNG. A request passes through authorization, a shadow check and a measurement; after the
 * capture, the measurement and the shadow check are repeated before masks are painted and the
 * image is encoded. One progress object travels along and is updated ahead of the steps, so that
 * whatever throws is answered with the stage and code of that moment. A Refusal can override those
 * fields.
 */
import type { Image, MessageSender, Page } from 'desktop-webview'
import { withinTime } from '../../common/within-time.ts'
import type {
  PreviewCaptureAnswer,
  PreviewCaptureCode,
  PreviewCaptureFailure,
  PreviewCaptureRequest,
  PreviewRectangle,
} from './preview-capture-contract.ts'
import { PREVIEW_GEOMETRY_CODES } from './preview-capture-contract.ts'
import type { PreviewGeometry } from './preview-geometry.ts'
import { previewCaptureGeometry } from './preview-geometry.ts'
import { paintPreviewBitmap } from './preview-paint.ts'
import { parsePreviewCapture } from './preview-request.ts'
import { createPreviewShadowGuard } from './preview-shadow-guard.ts'

const GEOMETRY_MS = 1500
const CAPTURE_MS = 2500
const MAX_AREA = 4096 * 4096
const MAX_PIXELS = 2 * MAX_AREA
const LONGEST_SIDE = 1024
const MAX_PNG_BYTES = 768 * 1024
const OCCLUSION = /^(pseudo|front|unproven):[A-Za-z0-9_.-]{1,160}$/

/** What a failure at this moment would tell. */
type Progress = Omit<PreviewCaptureFailure, 'ok'>
type FromBitmap = (bitmap: Buffer, size: { width: number; height: number }) => Image

/**
 * Answers requests of the main window's page for a picture of what is selected in the preview of a local site, and
 * never rejects. The picture shows nothing of the host's own interface and of what is closed to the preview's editor:
 * that is proved before the pixels are taken and again after, and that nothing has changed in between.
 */
export function createPreviewCapture(page: Page, origin: string, fromBitmap: FromBitmap) {
  let busy = false
  return async (sender: MessageSender, value: unknown): Promise<PreviewCaptureAnswer> => {
    const progress: Progress = { stage: 'authorization', code: 'SENDER_DENIED', pixels: 'not-captured' }
    try {
      insist(!page.destroyed && sender.page === page && sender.frame === page.mainFrame, 'SENDER_DENIED')
      insist(URL.parse(page.mainFrame.url)?.origin === origin, 'SENDER_DENIED')
      // Set ahead of the call because the parser throws plain errors, which carry no code of their
      // own.
      progress.code = 'INVALID_REQUEST'
      const request = parsePreviewCapture(value)
      insist(!busy, 'CAPTURE_BUSY')
      insist(showsRoute(page, request), 'ROUTE_CHANGED')
      // Nothing is awaited between the test of busy and this line, so two requests cannot both get
      // through.
      busy = true
      // Awaited here so that a rejection reaches the catch below; busy is released on success and
      // failure alike.
      return await capture(page, request, fromBitmap, progress).finally(() => {
        busy = false
      })
    } catch (error) {
      // The details of a Refusal come last and win over the progress; other errors add nothing.
      return { ok: false, ...progress, ...(error instanceof Refusal && error.details) }
    }
  }
}

async function capture(
  page: Page,
  request: PreviewCaptureRequest,
  fromBitmap: FromBitmap,
  progress: Progress,
): Promise<PreviewCaptureAnswer> {
  Object.assign(progress, { stage: 'validation', code: 'PRIVATE_CONTENT_UNVERIFIED' })
  // Created outside the try: if this throws, there is no guard to dispose of.
  const guard = createPreviewShadowGuard(page)
  try {
    await guard.check(request)
    Object.assign(progress, { stage: 'geometry', code: 'GEOMETRY_EXECUTION_FAILED' })
    const geometry = await probe(page, request, false)
    // Kept for comparison after the capture, since a new zoom would shift all positions.
    const zoom = page.zoomFactor
    const area = areaInside(geometry.rect, zoom)
    insist(Math.min(area.width, area.height) >= 2 && area.width * area.height <= MAX_AREA, 'INVALID_SIZE')

    // Until the call returns, nobody can tell whether pixels were taken, hence unknown.
    Object.assign(progress, { stage: 'capture', code: 'NATIVE_CAPTURE_FAILED', pixels: 'unknown' })
    const image = await withinTime(page.capture(area), CAPTURE_MS)
    if (!image) throw new Refusal({ code: 'NATIVE_CAPTURE_TIMEOUT' })
    progress.pixels = image.isEmpty ? 'not-captured' : 'captured'
    insist(!image.isEmpty, 'EMPTY_IMAGE')

    Object.assign(progress, { stage: 'validation', code: 'GEOMETRY_EXECUTION_FAILED' })
    const after = await probe(page, request, true)
    const stands = showsRoute(page, request) && page.zoomFactor === zoom
    // Compared as text, because the two measurements are separate objects even when their values
    // agree.
    insist(stands && JSON.stringify(after) === JSON.stringify(geometry), 'CAPTURE_CHANGED')
    progress.code = 'PRIVATE_CONTENT_UNVERIFIED'
    // The same guard is asked again, so a change it noticed since the first check fails here as
    // well.
    await guard.check(request)

    Object.assign(progress, { stage: 'encoding', code: 'ENCODING_FAILED' })
    return encode(image, marksOf(request, geometry, area, zoom, image.size), fromBitmap)
  } finally {
    guard.dispose()
  }
}

function showsRoute(page: Page, { origin, route }: PreviewCaptureRequest): boolean {
  const frame = page.mainFrame.children.find(({ name }) => name === 'kvr-visual-editor')
  const address = frame && !frame.detached ? URL.parse(frame.url) : null
  // Only origin and path count; a query in the frame's address makes no difference.
  return address?.origin === origin && address.pathname === route
}

async function probe(page: Page, { id, rect }: PreviewCaptureRequest, finish: boolean): Promise<PreviewGeometry> {
  // The function is sent to the page as source text, so it must not rely on anything outside its
  // own body. JSON turns the arguments into valid literals.
  const run = `(${previewCaptureGeometry})(${JSON.stringify(id)}, ${JSON.stringify(rect)}, ${finish})`
  const outcome = await withinTime(
    page.runScript<{ value?: PreviewGeometry; code?: PreviewCaptureCode; occlusion?: string }>(
      `(() => { try { return { value: ${run} } } catch ({ message, occlusion }) { return { code: message, occlusion } } })()`,
    ),
    GEOMETRY_MS,
  )
  if (!outcome) throw new Refusal({ code: 'GEOMETRY_TIMEOUT' })
  const { value, code, occlusion = '' } = outcome
  if (value) return value
  // A message outside the known codes is not passed on as one; the plain error leaves the code to
  // the progress.
  if (!PREVIEW_GEOMETRY_CODES.some((known) => known === code)) throw new Error('The page could not be measured')
  // The occlusion is passed on only in the expected form, such as front:div.toast.top; otherwise
  // the code goes alone.
  throw new Refusal(code === 'PREVIEW_OCCLUDED' && OCCLUSION.test(occlusion) ? { code, occlusion } : { code })
}

/** Rounded so that no pixel from outside gets in. */
function areaInside({ x, y, width, height }: PreviewRectangle, zoom: number): PreviewRectangle {
  // The near edges are rounded up and the far ones down: at zoom 1, an x of 100.3 with a width of
  // 50 gives 101 to 150, a width of 49.
  const [left, top] = [Math.ceil(x * zoom), Math.ceil(y * zoom)]
  const [right, bottom] = [Math.floor((x + width) * zoom), Math.floor((y + height) * zoom)]
  return { x: left, y: top, width: right - left, height: bottom - top }
}

interface Marks {
  masks: PreviewRectangle[]
  selected: PreviewRectangle
}

/** Where masks and selection are in the picture. */
function marksOf(
  { rect, masks }: PreviewCaptureRequest,
  { selected, scaleX, scaleY }: PreviewGeometry,
  area: PreviewRectangle,
  zoom: number,
  picture: { width: number; height: number },
): Marks {
  // The image can have more pixels than the area asked for: 196 for a width of 98 gives a factor
  // of 2.
  const [across, down] = [picture.width / area.width, picture.height / area.height]
  const inPicture = ({ x, y, width, height }: PreviewRectangle) => ({
    x: (x * zoom - area.x) * across,
    y: (y * zoom - area.y) * down,
    width: width * zoom * across,
    height: height * zoom * down,
  })
  // Masks share the coordinates of rect, so their distance from it is scaled and added to the
  // selection's place. With a scale of 0.5, and both rect.x and selected.x at 200, a mask at 240
  // lands at 220.
  const onScreen = ({ x, y, width, height }: PreviewRectangle) => ({
    x: selected.x + (x - rect.x) * scaleX,
    y: selected.y + (y - rect.y) * scaleY,
    width: width * scaleX,
    height: height * scaleY,
  })
  return { masks: masks.map((mask) => inPicture(onScreen(mask))), selected: inPicture(selected) }
}

function encode(image: Image, { masks, selected }: Marks, fromBitmap: FromBitmap): PreviewCaptureAnswer {
  const { width, height } = image.size
  // Tested again on the real image, whose pixel count may exceed that of the area, before its
  // bitmap is fetched.
  insist(width * height <= MAX_PIXELS, 'INVALID_SIZE')
  const bitmap = image.bitmap()
  // Painted at full size, before any shrinking could blend masked pixels into their neighbours.
  paintPreviewBitmap(bitmap, width, height, masks, selected)
  const painted = fromBitmap(bitmap, { width, height })
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
  // At least 1, since a picture of 8192 by 2 would otherwise shrink to a height of 0.
  const scaled = (length: number) => Math.max(1, Math.round(length * scale))
  const picture = scale < 1 ? painted.resize({ width: scaled(width), height: scaled(height) }) : painted
  const png = picture.png()
  // The limit counts bytes before base64, which makes the text about a third longer: 786432 bytes
  // become 1048576 characters.
  insist(png.length <= MAX_PNG_BYTES, 'IMAGE_TOO_LARGE')
  return { ok: true, png: `data:image/png;base64,${png.toString('base64')}`, ...picture.size }
}

/** Says more of a failure than the progress does. */
class Refusal extends Error {
  readonly details: Partial<Progress>

  constructor(details: Partial<Progress>) {
    super(details.code)
    this.details = details
  }
}

function insist(holds: boolean, code: PreviewCaptureCode): void {
  if (!holds) throw new Refusal({ code })
}
