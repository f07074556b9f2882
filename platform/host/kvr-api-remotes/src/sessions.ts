import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { SessionListUpdate, SessionsRemote } from '@kestrove-ai/kvr-session'
import { hearRemote, hostRemote } from './host-remotes.ts'
import type { RemoteAnswer } from './index.ts'
import { accept, SEARCH_RESULT_LIMIT } from './index.ts'
import type { OpenSession, SessionBinding } from './open-session.ts'
import { openSession } from './open-session.ts'
import { RpcError } from './rpc-error.ts'
import type { SessionList } from './session-list.ts'
import { SessionListStore } from './session-list.ts'
import { settled } from './settled.ts'

export interface SessionReference {
  readonly sessionId: string
  /** Reads the conversation from the host; fails when it cannot be opened. */
  readonly ready: Promise<void>
  release(): void
}

/** Names a subagent's session by its place. It is plain data, which outlives the page. */
export interface SubagentAddress {
  sessionId: string
  parentSession: string
}

type Fork = Parameters<SessionsRemote['fork']>[0] & {
  /** Hears the id of the new conversation before anybody else. */
  onCreated?: (sessionId: string) => void
  /** For hosts that keep conversations of an older kind, which are changed when they are forked. */
  allowMigration?: boolean
}

export interface Sessions {
  readonly list: ExternalStore<SessionList>
  /**
   * Answers the id of the new session, or of the named blank one if it will do; `list` has it by then.
   * Fails with `SessionCreateError`.
   */
  create(input: Parameters<SessionsRemote['create']>[0]): Promise<string>
  /** Fails with `SessionForkError`. */
  fork(input: Fork): Promise<string>
  readonly searchResultLimit: number
  search(query: string, signal?: AbortSignal): Promise<RemoteAnswer<ReturnType<SessionsRemote['search']>>>
  /** Keeps a session open until the reference is released; its row and its binding show it at once. */
  retain(target: string | SubagentAddress, options: { source: string }): SessionReference
  /** Keeps a session open while `work` runs. */
  using<T>(sessionId: string, source: string, work: (binding: SessionBinding) => Promise<T>): Promise<T>
  /** The open session; nothing while nobody holds it. */
  binding(sessionId: string): SessionBinding | undefined
  scope(sessionId: string): PageContext | undefined
  /** Nothing for a session that is no subagent's. */
  subagentAddress(sessionId: string): SubagentAddress | undefined
  /** Lets the host derive what the session's row lacks; the list has it, and so has the answer. */
  refreshProjections(sessionId: string): Promise<Readonly<Record<string, unknown>>>
}

export class SessionCreateError extends RpcError {
  override readonly name = 'SessionCreateError'
}

export class SessionForkError extends RpcError {
  override readonly name = 'SessionForkError'
}

export function createSessions(ctx: PageContext): { sessions: Sessions; dispose: () => void } {
  const remote = hostRemote(ctx, 'sessions')
  const open = new Map<string, OpenSession>()
  const retained = new Map<string, Record<string, number | undefined>>()
  const list = new SessionListStore()

  function count(sessionId: string, source: string, change: 1 | -1): void {
    const { [source]: before = 0, ...others } = retained.get(sessionId) ?? {}
    const counts = before + change ? { ...others, [source]: before + change } : others
    const isHeld = Object.keys(counts).length > 0
    if (isHeld) retained.set(sessionId, counts)
    else {
      retained.delete(sessionId)
      open.get(sessionId)?.close()
      open.delete(sessionId)
    }
    list.retain(sessionId, isHeld ? counts : undefined)
  }

  const unwatch = hearRemote<SessionListUpdate>(ctx, { name: 'sessions', stream: 'list' }, (update) => {
    for (const id of list.take(update)) open.get(id)?.markRemoved()
  })

  const sessions: Sessions = {
    list,
    async create(input) {
      const answer = await remote.create(input)
      if (!answer.ok) throw new SessionCreateError(answer.error)
      await settled(list, ({ byId }) => answer.value in byId)
      return answer.value
    },
    async fork({ onCreated, allowMigration: _, ...input }) {
      const answer = await remote.fork(input)
      if (!answer.ok) throw new SessionForkError(answer.error)
      onCreated?.(answer.value)
      return answer.value
    },
    searchResultLimit: SEARCH_RESULT_LIMIT,
    search: (query, signal) => remote.search(query, signal),
    retain(target, { source }) {
      const sessionId = typeof target === 'string' ? target : target.sessionId
      const session = open.get(sessionId) ?? openSession(ctx, sessionId)
      open.set(sessionId, session)
      count(sessionId, source, 1)
      let held = true
      return {
        sessionId,
        get ready() {
          return session.ready()
        },
        release() {
          if (held) count(sessionId, source, -1)
          held = false
        },
      }
    },
    async using(sessionId, source, work) {
      const reference = sessions.retain(sessionId, { source })
      try {
        return await work(open.get(sessionId)!)
      } finally {
        reference.release()
      }
    },
    binding: (sessionId) => open.get(sessionId),
    scope: (sessionId) => open.get(sessionId)?.scope,
    subagentAddress(sessionId) {
      const { origin, parentSession } = list.getSnapshot().byId[sessionId] ?? {}
      return origin === 'subagent' && parentSession ? { sessionId, parentSession } : undefined
    },
    async refreshProjections(sessionId) {
      const projectionValues = accept(await remote.refreshProjections(sessionId))
      list.project(sessionId, projectionValues)
      return projectionValues
    },
  }
  return {
    sessions,
    dispose() {
      unwatch()
      for (const session of open.values()) session.close()
    },
  }
}
