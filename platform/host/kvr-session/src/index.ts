import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig, live } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { lastTurn } from './last-turn.ts'
import './services.ts'
import { SessionController } from './session-controller.ts'
import { ProjectionRegistry } from './session-projections.ts'
import { SessionQuery } from './session-query.ts'
import { SessionTitle } from './session-title.ts'
import { SessionStore } from './sessions.ts'
import { offerSessions } from './sessions-remote.ts'

export { AnswerGrowth } from './answer-growth.ts'
export type * from './contract.ts'
export type { AnswerUnderWay, SessionInfo, SessionLog, SessionPersistence } from './persistence.ts'
export { followSession, linesOf, newSessionInfo, SessionAlreadyOwnedError } from './persistence.ts'
export type { UserRequests } from './services.ts'
export type { SessionController } from './session-controller.ts'
export { isSessionId, SessionId } from './session-id.ts'
export type { RegisteredProjection, SessionProjection, SessionProjections } from './session-projections.ts'
export type { SessionSearch } from './session-query.ts'
export { type SessionQuery, SessionQueryError } from './session-query.ts'
export type {
  GeneratedSessionTitle,
  SessionTitle,
  SessionTitleProvider,
  SessionTitleRequest,
} from './session-title.ts'
export { normalizeSessionTitle } from './session-title.ts'
export type { NewSession, Session, Sessions } from './sessions.ts'
export { readSessionEvent, readSessionHeader } from './stored-shapes.ts'

export const name = 'sessions'
export const inject = ['sessionPersistence']
export const Config = defineConfig({ search: live(z.boolean().default(true)) })

export function apply(ctx: Context, config: ConfigOf<typeof Config>): void {
  const projections = new ProjectionRegistry(ctx)
  const sessions = new SessionStore(ctx, projections)
  ctx.effect(() => () => sessions.closeAll(), 'open sessions')
  ctx.provide('sessions', sessions)
  ctx.provide('sessionProjections', projections)
  ctx.effect(() => projections.register(lastTurn), 'how turns end')
  ctx.provide('sessionTitle', new SessionTitle(ctx))
  ctx.provide('sessionQuery', new SessionQuery(ctx, config.search))
  ctx.provide('sessionController', new SessionController(ctx))
  ctx.inject(['remotes', 'agents', 'attachments', 'workspaceRegistry'], (scope) => offerSessions(scope, projections))
}
