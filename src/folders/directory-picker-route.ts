/*
 * Answers two POST requests of the page with JSON: one waits for `pick`, the other passes the
 * folder in its body to `validate`. Both begin with `isRefused`, which has already sent the
 * response when it returns true. If the passed function throws, the cause goes to `reportError`
 * and the page gets only a fixed text.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { error, isJsonRequest, readBody } from '../common/desktop-loopback.ts'
import { isRecord } from '../common/records.ts'
import type { PickedDirectory } from './workspace-admission.ts'

const MAX_VALIDATION_BODY_BYTES = 16 * 1024

/** Opens the system's folder dialog for the page, and waits as long as the user needs. */
export async function handleDesktopDirectoryPickerRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  pick: () => Promise<PickedDirectory | null>,
  reportError: (cause: unknown) => void,
): Promise<void> {
  if (isRefused(request, response, expectedOrigin)) return
  try {
    // A null selection is a normal answer with status 200, not a failure.
    answer(response, 200, { selection: await pick() })
  } catch (cause) {
    reportError(cause)
    answer(response, 500, error('native directory picker failed'))
  }
}

/** Whether a folder may become a workspace. The user may be asked, or told why not. */
export async function handleDesktopDirectoryValidationRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  validate: (folder: string) => Promise<boolean>,
  reportError: (cause: unknown) => void,
): Promise<void> {
  if (isRefused(request, response, expectedOrigin)) return
  if (!isJsonRequest(request)) return answer(response, 415, error('content type must be application/json'))
  // Stays undefined when reading or parsing fails, so the shape check below answers 400 for those
  // cases too.
  let value: unknown
  try {
    const body = await readBody(request, MAX_VALIDATION_BODY_BYTES)
    // Thrown only to share the catch with malformed JSON: it is reported, then answered with 400.
    if (body === undefined) throw new Error('request body is too large')
    value = JSON.parse(body)
  } catch (cause) {
    reportError(cause)
  }
  // Trimming only detects a blank path. `validate` gets the path as sent, because spaces may
  // belong to a folder's name.
  if (!isRecord(value) || typeof value.path !== 'string' || !value.path.trim())
    return answer(response, 400, error('invalid directory validation request'))
  try {
    answer(response, 200, { allowed: await validate(value.path) })
  } catch (cause) {
    reportError(cause)
    answer(response, 500, error('directory validation failed'))
  }
}

/**
 * After true the caller must write nothing more. A request without an Origin header gets 403 as
 * well, since undefined differs from the expected origin.
 */
function isRefused(request: IncomingMessage, response: ServerResponse, expectedOrigin: string): boolean {
  if (request.method !== 'POST') answer(response, 405, error('method not allowed'))
  else if (request.headers.origin !== expectedOrigin) answer(response, 403, error('forbidden'))
  else return false
  return true
}

function answer(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value))
}
