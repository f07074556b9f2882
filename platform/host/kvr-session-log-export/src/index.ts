import type { Attachments } from '@kestrove-ai/kvr-attachments'
import { attachmentIdsIn } from '@kestrove-ai/kvr-attachments'
import type { SessionPersistence, Sessions } from '@kestrove-ai/kvr-session'
import { linesOf } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'

/** Where a page downloads the log of a conversation: `?sessionId=`, and `&includeDescendants=true` for all of it. */
export const SESSION_LOG_EXPORT_PATH = '/api/session-log'
/** The name that every log has in the archive, whatever folder it is in. */
export const SESSION_LOG_FILE_NAME = 'session.jsonl'

export interface SessionLogSources {
  sessions: Sessions
  sessionPersistence: SessionPersistence
  attachments: Attachments
}

export type SessionLogEntry = { path: string; content: string } | { path: string; data: Uint8Array }

/** Nothing while one of the services is missing. */
export function sessionLogSources(ctx: Context): SessionLogSources | undefined {
  const sessions = ctx.get('sessions')
  const sessionPersistence = ctx.get('sessionPersistence')
  const attachments = ctx.get('attachments')
  return sessions && sessionPersistence && attachments && { sessions, sessionPersistence, attachments }
}

export function sessionLogArchiveName(sessionId: string): string {
  return `session-${sessionId}.zip`
}

/**
 * The log as it stands, followed by the images that it shows; then, when asked for, the same of every
 * subagent below it. Nothing comes for a session that is not stored.
 */
export async function* sessionLogEntries(
  sources: SessionLogSources,
  sessionId: string,
  {
    includeDescendants = false,
    signal,
    folder = '',
  }: { includeDescendants?: boolean; signal?: AbortSignal; folder?: string } = {},
): AsyncGenerator<SessionLogEntry> {
  const log = await sources.sessionPersistence.read(sessionId)
  signal?.throwIfAborted()
  if (log === undefined) return
  yield { path: folder + SESSION_LOG_FILE_NAME, data: log }
  for (const id of attachmentIdsIn(linesOf(log))) {
    const image = await sources.attachments.find(id)
    const data = await sources.attachments.read(id)
    signal?.throwIfAborted()
    if (image && data) yield { path: `${folder}attachments/${id}.${image.mediaType.split('/')[1]}`, data }
  }
  if (!includeDescendants) return
  for (const { header } of await sources.sessions.list()) {
    if (header.parentSession !== sessionId) continue
    const subfolder = `${folder}subagents/${header.id}/`
    yield* sessionLogEntries(sources, header.id, { includeDescendants, signal, folder: subfolder })
  }
}
