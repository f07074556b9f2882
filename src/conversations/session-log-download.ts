/*
 * Steps in front of the host's handling of requests and answers the log download itself, leaving
 * everything else to the next handler. The query is checked and the archive opened before any
 * header is written, so a bad request or an unknown session still gets a proper status. After that
 * the archive is streamed as it is made, and leaving the page stops the work through one abort
 * signal.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type {} from '@kestrove-ai/kvr-connection'
import { SESSION_LOG_EXPORT_PATH, sessionLogArchiveName } from '@kestrove-ai/kvr-session-log-export'
import type { Context } from '@kestrove-ai/ravlin'
import { messageOf } from '../common/message-of.ts'
import type { SessionRequestDiagnostics } from './session-request-diagnostics.ts'

/** Answers the host's own download of a session's log, with what is known of the session's requests to models. */
export function applySessionLogDiagnosticsDownload(ctx: Context, diagnostics: SessionRequestDiagnostics): void {
  ctx.on('connection/request', async (request, response, next) => {
    const [path, query] = (request.url ?? '/').split('?', 2)
    const isDownload = request.method === 'GET' || request.method === 'HEAD'
    // Another method on the same path also goes on to the host.
    if (!isDownload || path !== SESSION_LOG_EXPORT_PATH) return next()
    try {
      await answer(ctx, { diagnostics, request, query: new URLSearchParams(query), response })
    } catch (error) {
      // The page that asked has left.
      if (response.destroyed) return undefined
      ctx.logger.warn(`kvr-plugin-desktop: session log export failed: ${messageOf(error)}`)
      // The page sees a download that broke off, not one that is whole.
      if (response.headersSent) response.destroy()
      else say(response, 500, 'session log export failed to read the stored log')
    }
  })
}

interface Download {
  diagnostics: SessionRequestDiagnostics
  request: IncomingMessage
  query: URLSearchParams
  response: ServerResponse
}

async function answer(ctx: Context, { diagnostics, request, query, response }: Download): Promise<void> {
  const sessionId = query.get('sessionId')
  const descendants = query.get('includeDescendants')
  // A missing `includeDescendants` is null and counts as false. Values such as "1" are refused,
  // not guessed at.
  if (!sessionId || ![null, 'true', 'false'].includes(descendants)) {
    return say(response, 400, 'missing or invalid sessionId query parameter')
  }
  const gone = new AbortController()
  // The response also closes after a complete download, when there is nothing left to abort.
  response.once('close', () => gone.abort())
  const withDescendants = descendants === 'true'
  // Few starts ever need it.
  const { exportSessionLogWithDiagnostics } = await import('./session-log-zip.ts')
  const archive = await exportSessionLogWithDiagnostics(ctx, diagnostics, sessionId, withDescendants, gone.signal)
  // Known this early because the export reads its first entry before it returns.
  if (!archive) return say(response, 404, 'session not found')
  response.writeHead(200, {
    'content-type': 'application/zip',
    'content-disposition': `attachment; filename="${sessionLogArchiveName(sessionId)}"`,
  })
  // HEAD gets the same headers, but the archive is not read. Otherwise the pipeline waits for the
  // page to take what it was given, and rejects when the page leaves; the caller then finds the
  // response destroyed and says nothing.
  if (request.method === 'HEAD') response.end()
  else await pipeline(Readable.from(archive), response, { signal: gone.signal })
}

function say(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' }).end(text)
}
