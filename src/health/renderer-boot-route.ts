/*
 * Takes the page's POSTed boot report from the raw request to the accept callback. Method, origin
 * and content type are checked before the body is read, so a refused request costs no parsing. The
 * body is then parsed as JSON and narrowed by hand to a RendererBootReport; whatever doesn't fit
 * ends as undefined and is answered with 400.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isJsonRequest, readBody } from '../common/desktop-loopback.ts'
import { maskSecrets } from '../common/mask-secrets.ts'
import { isRecord } from '../common/records.ts'
import type { RendererBootReport, RendererModuleFailure } from './renderer-boot-contract.ts'

const MAX_REPORT_BYTES = 16 * 1024
const MAX_FAILED_PLUGINS = 64
const MAX_FAILURES = 16

/** The page's one word on its boot. Every answer is a bare status. */
export async function handleRendererBootRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  accept: (report: RendererBootReport) => void,
): Promise<void> {
  const finish = (status: number) => void response.writeHead(status).end()
  if (request.method !== 'POST') return finish(405)
  if (request.headers.origin !== expectedOrigin) return finish(403)
  if (!isJsonRequest(request)) return finish(415)
  const report = await readReport(request)
  if (!report) return finish(400)
  // Called before the 204, so if accept throws, the promise rejects and no success is sent.
  accept(report)
  finish(204)
}

async function readReport(request: IncomingMessage): Promise<RendererBootReport | undefined> {
  const body = await readBody(request, MAX_REPORT_BYTES)
  if (body === undefined) return undefined
  try {
    return parseReport(JSON.parse(body))
  } catch {
    return undefined
  }
}

function parseReport(value: unknown): RendererBootReport | undefined {
  if (!isRecord(value)) return undefined
  const { status, plugins, failures, error } = value
  if (status === 'healthy') return { status }
  if (status !== 'failed' || !Array.isArray(plugins) || plugins.length > MAX_FAILED_PLUGINS) return undefined
  if (!plugins.every((plugin) => isText(plugin, 1, 512))) return undefined
  if (error !== undefined && !isText(error, 0, 12 * 1024)) return undefined
  if (
    failures !== undefined &&
    !(Array.isArray(failures) && failures.length <= MAX_FAILURES && failures.every(isFailure))
  )
    return undefined
  // Built anew from the named fields, so extra keys in the body don't reach accept. Failure
  // messages and the error are masked on the way.
  return {
    status,
    plugins: [...plugins],
    ...(failures !== undefined && {
      failures: (failures as RendererModuleFailure[]).map(({ id, message }) => ({ id, message: maskSecrets(message) })),
    }),
    ...(error !== undefined && { error: maskSecrets(error as string) }),
  }
}

function isFailure(value: unknown): value is RendererModuleFailure {
  return isRecord(value) && isText(value.id, 1, 214) && isText(value.message, 0, 256)
}

/**
 * Both bounds are inclusive and count UTF-16 units, not bytes: a plugin name has 1 to 512, while
 * an error may be empty.
 */
function isText(value: unknown, min: number, max: number): value is string {
  return typeof value === 'string' && value.length >= min && value.length <= max
}
