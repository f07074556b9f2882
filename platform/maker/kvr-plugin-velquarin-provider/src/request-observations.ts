/*
 * Turns the trace of a model request into a flat record of timings, outcome and image volume,
 * without the text of the conversation. observationOf builds the record and spreads in the counts
 * from imagesOf, while failureCode sorts a failed status into a coarse class. Nothing is kept
 * between calls, so the start and the end of a request give separate records, joined by requestId.
 */
import type { LlmTrace } from '@kestrove-ai/kvr-llm'
import { VELQUARIN_IMAGE_OBSERVATION_TARGET_BYTES, VELQUARIN_REQUEST_IMAGE_POLICY } from './contracts.ts'

/** One moment of a request to a model. What was asked and answered is no part of it. */
export type RequestObservation = Record<string, unknown>

const SINGLE_IMAGE_TARGET_BYTES = 1024 * 1024
/** From there on older images stay behind. */
const OFFLOAD_BOUND_BASE64_BYTES = base64Length(20 * 1024 * 1024)

export function observationOf(trace: LlmTrace): RequestObservation {
  // A trace without an outcome is still running: its phase is started, and values not known yet
  // become null rather than missing.
  const { id, request, preparationMs, firstContentMs, elapsedMs, status, endpointId, outcome } = trace
  const failed = outcome === 'failed'
  return {
    policy: VELQUARIN_REQUEST_IMAGE_POLICY,
    requestId: id,
    sessionId: request.sessionId,
    provider: request.model.provider,
    model: request.model.model,
    purpose: request.purpose ?? null,
    time: new Date().toISOString(),
    phase: outcome ? 'finished' : 'started',
    measurement: 'client-middleware',
    outcome: outcome ?? null,
    failureCode: failed ? failureCode(status) : null,
    providerRequestId: endpointId ?? null,
    ...imagesOf(trace),
    preparationMs,
    firstContentMs: firstContentMs === undefined ? null : preparationMs + firstContentMs,
    streamFirstContentMs: firstContentMs ?? null,
    elapsedMs: elapsedMs ?? null,
    failureStatus: (failed && status) || null,
  }
}

function imagesOf({ request, images }: LlmTrace) {
  // Images in assistant messages are not counted. An image shown twice counts as two occurrences.
  const shown = request.messages
    .flatMap((message) => (message.role === 'assistant' ? [] : message.content))
    .flatMap((part) => (part.type === 'image' ? [part.attachment] : []))
  const retained = shown.filter(({ attachmentId }) => images.has(attachmentId))
  // Keyed by attachment: retained occurrences a, a, b give two unique images and one duplicate.
  const unique = new Map(retained.map((image) => [image.attachmentId, image]))
  const bytes = retained.reduce((sum, image) => sum + image.bytes, 0)
  // Padding is added per image, so two images of 4 bytes need 8 + 8 = 16 characters, not the 12 of
  // 8 joined bytes.
  const base64Bytes = retained.reduce((sum, image) => sum + base64Length(image.bytes), 0)
  return {
    imageOccurrences: shown.length,
    retainedImageOccurrences: retained.length,
    offloadedImageOccurrences: shown.length - retained.length,
    uniqueRetainedImages: unique.size,
    duplicateRetainedOccurrences: retained.length - unique.size,
    sourceImageBytes: bytes,
    // Images go as they are.
    projectedImageBytes: bytes,
    projectedImageBase64Bytes: base64Bytes,
    singleImageTargetMisses: [...unique.values()].filter((image) => image.bytes > SINGLE_IMAGE_TARGET_BYTES).length,
    singleImageTargetBytes: SINGLE_IMAGE_TARGET_BYTES,
    observationTargetBase64Bytes: VELQUARIN_IMAGE_OBSERVATION_TARGET_BYTES,
    nativeOffloadBoundBase64Bytes: OFFLOAD_BOUND_BASE64_BYTES,
    overObservationTarget: base64Bytes > VELQUARIN_IMAGE_OBSERVATION_TARGET_BYTES,
  }
}

/**
 * Each started group of three bytes takes four characters: 4 bytes give ceil(4 / 3) * 4 = 8.
 */
function base64Length(bytes: number): number {
  return Math.ceil(bytes / 3) * 4
}

/**
 * The order matters: 401, 403 and 429 must be picked out before the general range from 400. A
 * failure with status 200 had begun well, hence STREAM_CLOSED.
 */
function failureCode(status: number | undefined): string {
  if (!status) return 'TRANSPORT'
  if (status === 401 || status === 403) return 'AUTH'
  if (status === 429) return 'RATE_LIMIT'
  if (status >= 500) return 'SERVER'
  return status >= 400 ? 'INVALID_REQUEST' : 'STREAM_CLOSED'
}
