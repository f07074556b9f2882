/*
 * Wires one RequestDesk into both Approvals and Questions, so approvals and questions wait in the
 * same per-conversation list and are answered through it. The `ask_user` tool is registered in a
 * scope that has `tools`, and the allowances are offered in one that has `remotes`.
 */
import type {} from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { Allowances } from './allowances.ts'
import { Approvals } from './approvals.ts'
import { askUserTool } from './ask-user-tool.ts'
import { Questions } from './questions.ts'
import { RequestDesk } from './request-desk.ts'

export type { ApprovalRequest, Approvals } from './approvals.ts'
export type { QuestionRequest } from './questions.ts'

export const name = 'approval'

export function apply(ctx: Context): void {
  const desk = new RequestDesk(ctx)
  ctx.provide('userRequests', desk)
  const allowances = new Allowances()
  ctx.provide('approvals', new Approvals(ctx, desk, allowances))
  ctx.inject(['remotes'], (scope) => allowances.offer(scope))
  const questions = new Questions(ctx, desk)
  ctx.inject(['tools'], (scope) => {
    scope.effect(() => scope.tools.register(askUserTool(questions), { first: true }), 'tool ask_user')
  })
}
