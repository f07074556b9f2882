import { registerScheduleExecutionGate } from '@kestrove-ai/kvr-schedule'
import type { Context } from '@kestrove-ai/ravlin'
import type { RequestIdentity } from 'kvr-plugin-velquarin-provider'
import { messageOf } from '../common/message-of.ts'
import type { ApprovalStorage } from './approval.ts'
import { approvalFile } from './approval.ts'
import { AutomationGate } from './gate.ts'
import { isHostEnding } from './host-end.ts'
import { protectAutomationExecution } from './protection.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopAutomationGate: AutomationGate
  }
}

/** A sign-in can run out without a word. */
const REFRESH_MS = 1000

/** Lets work that nobody watches run only for whoever is signed in. `file` keeps the approval between starts. */
export function installAutomationGate(ctx: Context, file: string): AutomationGate {
  const provider = () => ctx.get('velquarinProvider')
  const gate = new AutomationGate(
    untilHostEnds(ctx, () => provider()?.auth.automationIdentity()),
    withLog(ctx, approvalFile(file)),
    untilHostEnds(ctx, accountLoading(ctx)),
    untilHostEnds(ctx, () =>
      provider()?.auth.automationIdentity() ? MODELS_MISSING[provider()!.catalogSnapshot().status] : undefined,
    ),
  )
  ctx.provide('desktopAutomationGate', gate)
  ctx.effect(() => registerScheduleExecutionGate(ctx, gate), 'desktop shared schedule execution gate')

  const refresh = () => gate.refresh()
  ctx.inject(['velquarinProvider'], (scope) => {
    refresh()
    scope.effect(() => scope.velquarinProvider.subscribeAuthChanges(refresh), 'automations: changes of the sign-in')
    scope.effect(() => scope.velquarinProvider.subscribeCatalogChanges(refresh), 'automations: changes of models')
  })
  ctx.inject(['sessionProjections', 'llm', 'agents', 'tools', 'sessions'], (scope) => {
    scope.effect(() => protectAutomationExecution(scope, gate), 'desktop automatic execution signals')
  })
  ctx.effect(() => {
    const timer = setInterval(refresh, REFRESH_MS).unref()
    return () => clearInterval(timer)
  }, 'desktop execution identity expiry')
  ctx.effect(() => () => gate.close(), 'desktop execution approval lifetime')
  return gate
}

const MODELS_MISSING: Partial<Record<string, string>> = {
  error: '当前账号模型权限暂不可用，恢复后任务将按原计划继续。',
  empty: '当前账号暂无可用模型，任务暂不可执行。',
}

/** A host that ends takes one service after the other away. That is no sign-out: what was known before still counts. */
function untilHostEnds<Value>(ctx: Context, read: () => Value): () => Value {
  let known = read()
  return () => {
    if (!isHostEnding(ctx)) known = read()
    return known
  }
}

/** Whether it is still open who is signed in, or what models they have. */
function accountLoading(ctx: Context): () => boolean {
  let hasSeenProvider = false
  /** With this sign-in the models were there. */
  let known: RequestIdentity | undefined
  return () => {
    const provider = ctx.get('velquarinProvider')
    hasSeenProvider ||= provider !== undefined
    const isLoading = provider?.auth.automationIdentityLoading() ?? !hasSeenProvider
    if (!provider || isLoading || !provider.auth.automationIdentity()) {
      known = undefined
      return isLoading
    }
    const { status } = provider.catalogSnapshot()
    const isKnown = known !== undefined && provider.auth.isCurrentRequest(known)
    if (status === 'ready') {
      if (!isKnown) known = provider.auth.requestIdentity()
      return false
    }
    // Models that are read once more are no reason to stop.
    if (status === 'loading' && isKnown) return false
    known = undefined
    return true
  }
}

/** The gate says only that it failed. */
function withLog(ctx: Context, { read, write }: ApprovalStorage): ApprovalStorage {
  const failed = (error: unknown) => {
    ctx.logger.error(`automation approval: ${messageOf(error)}`)
    throw error
  }
  return { read: () => read().catch(failed), write: (approval) => write(approval).catch(failed) }
}
