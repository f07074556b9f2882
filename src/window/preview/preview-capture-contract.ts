/** By which the page asks for a picture of what is selected in the preview of a local site. */
export const VISUAL_PREVIEW_CAPTURE = 'desktop.visual-preview.capture'

export interface PreviewRectangle {
  x: number
  y: number
  width: number
  height: number
}

export interface PreviewCaptureRequest {
  /** As the preview's frame carries it too. */
  id: string
  /** Where the previewed site is served, and the path that is shown. */
  origin: string
  route: string
  /** The selected element, in pixels of the preview's own page. */
  rect: PreviewRectangle
  /** What the picture must not show, in the same pixels. */
  masks: readonly PreviewRectangle[]
}

export type PreviewCaptureStage = 'authorization' | 'validation' | 'geometry' | 'capture' | 'encoding'

/** What the page of the host can say against a picture: see `previewCaptureGeometry`. */
export const PREVIEW_GEOMETRY_CODES = [
  'HOST_CHANGED',
  'PREVIEW_UNAVAILABLE',
  'PREVIEW_HIDDEN',
  'ANCESTOR_OVERLAY',
  'SELECTION_OFFSCREEN',
  'HOST_ANIMATING',
  'PREVIEW_OCCLUDED',
] as const

export type PreviewCaptureCode =
  | (typeof PREVIEW_GEOMETRY_CODES)[number]
  | 'SENDER_DENIED'
  | 'INVALID_REQUEST'
  | 'CAPTURE_BUSY'
  | 'ROUTE_CHANGED'
  | 'PRIVATE_CONTENT_UNVERIFIED'
  | 'GEOMETRY_EXECUTION_FAILED'
  | 'GEOMETRY_TIMEOUT'
  | 'INVALID_SIZE'
  | 'NATIVE_CAPTURE_FAILED'
  | 'NATIVE_CAPTURE_TIMEOUT'
  | 'EMPTY_IMAGE'
  | 'CAPTURE_CHANGED'
  | 'ENCODING_FAILED'
  | 'IMAGE_TOO_LARGE'

export interface PreviewCaptureFailure {
  ok: false
  stage: PreviewCaptureStage
  code: PreviewCaptureCode
  /** "unknown" while the browser may still be taking them; "captured" ones have been thrown away. */
  pixels: 'not-captured' | 'unknown' | 'captured'
  /** What lies over the preview: how it was found, a colon, and its tag and classes. */
  occlusion?: string
}

export type PreviewCaptureAnswer = { ok: true; png: string; width: number; height: number } | PreviewCaptureFailure

declare global {
  interface Window {
    kvrDesktopPreviewCapture?: DesktopPreviewCaptureBridge
  }
}

export interface DesktopPreviewCaptureBridge {
  capture(request: PreviewCaptureRequest): Promise<PreviewCaptureAnswer>
}
