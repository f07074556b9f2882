import type { Agent } from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-approval'
import type { Context } from '@kestrove-ai/ravlin'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import type { DesktopAttentionRequest } from '../window/notification-window.ts'
import type { DesktopNotificationSettings } from './notification-settings.ts'
import { truncate } from './short-text.ts'
import type { DesktopTaskNotifications } from './task-notifications.ts'
import { ATTENTION_COPY } from './texts.ts'

/** What notifications need of the desktop's window runtime. */
export type AttentionRuntime = Pick<
  DesktopRuntime,
  'locale' | 'notifyAttention' | 'notifyInteractive' | 'show' | 'showsConversation'
>

/** Where notifications come from, and what decides about them. */
export interface AttentionParts {
  runtime: AttentionRuntime
  settings(): DesktopNotificationSettings
  tasks: Pick<DesktopTaskNotifications, 'ownsSession' | 'ownsApproval'>
}

/** Tools that put a text of the agent into a file. */
const WRITING = ['write', 'edit']

export const APPROVAL_CARD_TIMEOUT_MS = 120_000
const QUESTION_CARD_TIMEOUT_MS = 15_000

/** What an agent waits for is asked on a card first, while the user is somewhere else; then in the conversation. */
export function askOnCards(ctx: Context, { runtime, settings, tasks }: AttentionParts): void {
  let cards = 0
  ctx.on('conversation/opened', (id) => runtime.showsConversation(id))

  ctx.on(
    'approval/request',
    async ({ agent, toolName, displayReason, detail, isForGood, signal }, next) => {
      const { enabled, notifyOnApprovalRequest } = settings()
      if (!enabled || !notifyOnApprovalRequest || tasks.ownsApproval(agent?.id ?? '')) return next()
      const copy = ATTENTION_COPY[runtime.locale]
      const reason = displayReason[runtime.locale] ?? displayReason.en ?? copy.approvalFallback
      const asked = `${toolName} · ${reason}`
      const text = asked.includes(detail) ? asked : `${asked}\n${detail}`
      const body = truncate(text)
      // Where only the path is known, nobody sees here what would stand in the file.
      const isShown = body === text && !(WRITING.includes(toolName) && !detail.includes('\n'))
      cards += 1
      const card = {
        key: `approval:${cards}`,
        title: copy.approvalTitle,
        body,
        // The user can't allow here what the card has no room for, or more than once. Its page looks again at what can
        // be seen.
        actions: decisions(runtime, isShown && !isForGood),
        timeoutMs: APPROVAL_CARD_TIMEOUT_MS,
        isAwaited: true,
        conversation: conversationOf(agent),
      }
      const answer = runtime.notifyInteractive(card, signal)
      ctx.get('userRequests')?.waitElsewhere(agent, 'approval', answer)
      const outcome = await answer
      const decision = outcome?.kind === 'action' ? outcome.id : undefined
      if (decision === 'allow') return 'allowed-once'
      return decision === 'reject' ? 'rejected' : next()
    },
    { prepend: true },
  )

  ctx.on(
    'user-questions/request',
    async ({ agent, signal }, next) => {
      const { enabled, notifyOnQuestion } = settings()
      if (!enabled || !notifyOnQuestion) return next()
      const { questionTitle: title, questionBody: body, open } = ATTENTION_COPY[runtime.locale]
      cards += 1
      const actions = [{ id: 'open', label: open, primary: true }]
      const card = {
        key: `question:${cards}`,
        title,
        body,
        actions,
        timeoutMs: QUESTION_CARD_TIMEOUT_MS,
        isAwaited: true,
        conversation: conversationOf(agent),
      }
      const answer = runtime.notifyInteractive(card, signal)
      ctx.get('userRequests')?.waitElsewhere(agent, 'question', answer)
      await answer
      return next()
    },
    { prepend: true },
  )
}

/** A subagent asks in the conversation that has started it. */
function conversationOf(agent: Agent | undefined): string | undefined {
  const header = agent?.session.header
  return header?.origin === 'subagent' ? header.parentSession : header?.id
}

/** The buttons below something to be decided. */
export function decisions({ locale }: AttentionRuntime, canAllow: boolean): DesktopAttentionRequest['actions'] {
  const { allow, reject, open } = ATTENTION_COPY[locale]
  const others = [
    { id: 'reject', label: reject },
    { id: 'open', label: open },
  ]
  return canAllow ? [{ id: 'allow', label: allow, primary: true }, ...others] : others
}
