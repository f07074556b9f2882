/*
 * Connects the deletion journal to the host and answers the private POST request that deletes a
 * session. A request passes the body check, then the journal, which holds its file lock while the
 * guard and the host's controller run the removal steps. The same steps run again at start for
 * records left pending. Errors travel back up to the handler, which turns the known conflicts into
 * a 409 and passes the rest on to be reported under a general text.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import type {} from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { SessionQuery } from '@kestrove-ai/kvr-session'
import { SessionId } from '@kestrove-ai/kvr-session'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { error, isExactRecord } from '../common/desktop-loopback.ts'
import { messageOf } from '../common/message-of.ts'
import { answerPrivateRequest, registerPrivateRoute } from '../common/private-route.ts'
import { SESSION_ID, SessionDeletionJournal } from './session-deletion.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopSessionDeletion: SessionDeletionJournal
  }
}

export const DESKTOP_SESSION_DELETE_PATH = '/api/desktop/sessions/delete'

const MAX_BODY_BYTES = 4096
const LONGEST_SEARCH_MS = 50

/** What the user can do something about. Everything else stays inside. */
const CONFLICTS = [
  '会话正在删除，请稍后重试。',
  '会话正在运行，请先停止任务，再永久删除。',
  '会话被其他任务占用，请结束该任务后重试。',
  '会话被定时任务引用，请先删除该定时任务或更换目标会话。',
]

/** Decides whether a session may go, and names the owner that may hold it besides its user. */
export type SessionDeletionGuard = (sessionId: string, remove: (owner?: unknown) => Promise<void>) => Promise<void>

/** The service and the route for deleting sessions, once what a former process has begun is finished. */
export function offerSessionDeletion(
  ctx: Context,
  guard: SessionDeletionGuard = (_sessionId, remove) => remove(),
): void {
  ctx.inject(['sessionController', 'sessionPersistence', 'sessionQuery'], async (scope) => {
    // Without a profile the journal lies in the home folder, so separate profiles keep separate
    // journals.
    const folder = scope.get('profileContext')?.dir ?? resolveKvrHome()
    // The guard gets a function to call, not a result. If it rejects before calling it, no intent
    // is recorded and a new deletion leaves no record.
    const journal = new SessionDeletionJournal(path.join(folder, 'session-deletions.json'), (id, recordIntent) =>
      guard(id, (owner) => deleteDesktopSession(scope, id, owner, recordIntent)),
    )
    // This has to come before the recovery, which reads the journal and would throw on a damaged
    // one. The service and the route follow last, so neither is offered while old deletions are
    // still being finished.
    await journal.replaceDamaged()
    await journal.recover((cause) => scope.logger.warn(`Session deletion recovery deferred: ${cause}`))
    scope.provide('desktopSessionDeletion', journal)
    registerPrivateRoute(scope, DESKTOP_SESSION_DELETE_PATH, 'kvr-plugin-desktop: session deletion route', (...asked) =>
      handleDesktopSessionDeleteRequest(
        ...asked,
        (id) => journal.delete(id),
        (cause) => scope.logger.warn(`kvr-plugin-desktop: session deletion failed: ${cause}`),
      ),
    )
  })
}

export async function handleDesktopSessionDeleteRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  remove: (sessionId: string) => Promise<void>,
  reportError: (cause: unknown) => void,
): Promise<void> {
  await answerPrivateRequest(request, response, expectedOrigin, {
    POST: {
      body: { maxBytes: MAX_BODY_BYTES, parse: parseSessionId, invalid: 'invalid session id' },
      // A conflict is returned as a normal answer and so isn't reported. Anything rethrown gets
      // the 500 text below, and its own message, which may hold a path, goes to the report.
      async run(sessionId: string) {
        try {
          await remove(sessionId)
          return { value: { deleted: true } }
        } catch (cause) {
          const conflict = conflictOf(cause)
          if (!conflict) throw cause
          return { status: 409, value: error(conflict) }
        }
      },
      failure: { status: 500, message: '删除未完成，请重试。' },
      report: reportError,
    },
  })
}

/** Takes one session out of the host. May be asked again after it was interrupted anywhere. */
export async function deleteDesktopSession(
  ctx: Context,
  rawId: string,
  owner: unknown,
  beforeRemove: () => Promise<void>,
): Promise<void> {
  if (!SESSION_ID.test(rawId)) throw new Error('invalid session id')
  const id = SessionId(rawId)
  const { sessionPersistence, sessionController, sessionQuery, workspaceRegistry } = ctx
  // Checked before the controller is asked, so a host that lacks either method refuses with no
  // intent recorded.
  if (!sessionPersistence.deleteSession || !sessionController.deleteSession)
    throw new Error('session deletion is unavailable')
  // The intent must be on the disk before the stored session goes. After a crash between any two
  // of these steps the record is still pending, and the next start runs them again from the top,
  // so each must bear a session that is already partly gone.
  const remove = async () => {
    await beforeRemove()
    await sessionPersistence.deleteSession(id)
    for (const workspace of workspaceRegistry.list())
      if (workspace.sessionIds.includes(id)) await workspace.detachSession(id)
    await workspaceRegistry.unarchiveSession(id)
    await forgetInSearch(sessionQuery, rawId)
    // Comes last, so listeners hear of it once the steps above have succeeded. The journal still
    // holds its lock here and marks the record done afterwards, so a crash in between can bring
    // the event a second time.
    ctx.emit('api-session/removed', id)
  }
  await sessionController.deleteSession(id, remove, owner)
}

/** A search looks at what has changed before it looks for anything. What it finds isn't needed, nor worth a wait. */
async function forgetInSearch(sessionQuery: SessionQuery, sessionId: string): Promise<void> {
  const signal = AbortSignal.timeout(LONGEST_SEARCH_MS)
  try {
    await sessionQuery.search(sessionId, { limit: 1, signal })
  } catch (cause) {
    // Running out of the 50 ms and a disabled search are both accepted. Any other error fails the
    // deletion, whose record then stays pending for the next start.
    if (!signal.aborted && (cause as { code?: unknown }).code !== 'SESSION_QUERY_SEARCH_DISABLED') throw cause
  }
}

function parseSessionId(value: unknown): string | undefined {
  if (!isExactRecord(value, 'sessionId')) return undefined
  return typeof value.sessionId === 'string' && SESSION_ID.test(value.sessionId) ? value.sessionId : undefined
}

function conflictOf(cause: unknown): string | undefined {
  if (cause instanceof Error && cause.name === 'SessionAlreadyOwnedError')
    return '会话被其他进程占用，请关闭使用该会话的窗口后重试。'
  // The whole text is compared, so a host message that differs by one character is answered with
  // the general 500.
  return CONFLICTS.find((message) => message === messageOf(cause))
}
