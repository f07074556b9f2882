/*
 * Turns a notice about another plugin's task into a card or a plain system notice, in the language
 * of the runtime. The settings decide first whether the kind of notice is wanted, then the wording
 * is chosen, then the card is shown and awaited. A card that brings no outcome is followed by a
 * plain notice with a more general text. The outcome goes back to the task registry, which checks
 * ownership once more before the plugin gets it.
 */
import { plainText } from '@kestrove-ai/kvr-api-remotes'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopAttentionOutcome } from '../window/notification-window.ts'
import type { AttentionParts } from './attention-requests.ts'
import { APPROVAL_CARD_TIMEOUT_MS, decisions } from './attention-requests.ts'
import { onOneLine, truncate } from './short-text.ts'
import type { TaskNotice } from './task-notifications.ts'
import { ATTENTION_COPY, NOTIFICATION_COPY } from './texts.ts'
import { TURN_CARD_TIMEOUT_MS } from './turn-attention.ts'

/**
 * Limits the task's own title; the heading is added after the cut, so the full title can be
 * longer.
 */
const LONGEST_TITLE = 80

/**
 * A blocked task has no switch of its own and follows the one for failures.
 */
const GOVERNED_BY = {
  approval: 'notifyOnApprovalRequest',
  question: 'notifyOnQuestion',
  completed: 'notifyOnTurnCompletion',
  failed: 'notifyOnTurnFailure',
  blocked: 'notifyOnTurnFailure',
} as const

/** Tells of another plugin's task, and answers what the user made of it. */
export async function presentTaskNotice(
  { runtime, settings }: Pick<AttentionParts, 'runtime' | 'settings'>,
  notice: TaskNotice,
  signal: AbortSignal,
): Promise<DesktopAttentionOutcome | undefined> {
  const { key, kind } = notice
  // The computed key picks the one switch for this kind: for `question`, `isWanted` is the value
  // of `notifyOnQuestion`.
  const { enabled, quickReplyOnTurnCompletion, [GOVERNED_BY[kind]]: isWanted } = settings()
  if (!enabled || !isWanted || signal.aborted) return undefined
  const { heading, body, plainBody = body, canAllow } = wordsFor(notice, runtime.locale)
  const title = `${truncate(onOneLine(notice.title), LONGEST_TITLE)} · ${heading}`
  // A blocked task has not ended, so it still gets a card when quick replies are turned off.
  const hasEnded = kind === 'completed' || kind === 'failed'
  if (hasEnded && !quickReplyOnTurnCompletion) {
    runtime.notifyAttention({ title, body: plainBody })
    return undefined
  }
  const { open, replyPlaceholder, replySubmit } = ATTENTION_COPY[runtime.locale]
  // `canAllow` has three states: undefined offers just the button that opens the app, while true
  // and false both lead to the decision buttons, which are told whether allowing is possible.
  const card = {
    key,
    title,
    body,
    actions: canAllow === undefined ? [{ id: 'open', label: open, primary: true }] : decisions(runtime, canAllow),
    reply: kind === 'completed' ? { placeholder: replyPlaceholder, submitLabel: replySubmit } : undefined,
    timeoutMs: kind === 'approval' ? APPROVAL_CARD_TIMEOUT_MS : TURN_CARD_TIMEOUT_MS,
    isAwaited: kind === 'approval' || kind === 'question',
  }
  const outcome = await runtime.notifyInteractive(card, signal)
  // Comes before the fallback, so a notice withdrawn while its card was up does not return as a
  // plain one.
  if (signal.aborted) return undefined
  if (!outcome) runtime.notifyAttention({ title, body: plainBody })
  return outcome ?? undefined
}

interface Words {
  heading: string
  body: string
  /** Where nothing can be decided or answered. */
  plainBody?: string
  /** Only where something can be decided. */
  canAllow?: boolean
}

function wordsFor({ kind, text = '', toolName, displayReason }: TaskNotice, locale: DesktopLocale): Words {
  const copy = ATTENTION_COPY[locale]
  const { 'turn-completed': completed, 'turn-failed': failed } = NOTIFICATION_COPY[locale]
  switch (kind) {
    case 'approval': {
      // A reason that is blank in the user's language counts as missing, and the English one is
      // tried next.
      const reason = displayReason?.[locale]?.trim() || displayReason?.en?.trim()
      const ofTool = (what: string) => [toolName, what].filter(Boolean).join(' · ')
      const whole = ofTool(reason || copy.approvalFallback)
      const body = truncate(whole)
      const plainBody = truncate(ofTool(copy.approvalFallback))
      // Allowing needs the whole reason in view: a text of 300 characters is cut to 240, differs
      // from `whole`, and gives false. Without a reason it is undefined.
      return { heading: copy.approvalTitle, body, plainBody, canAllow: reason ? body === whole : undefined }
    }
    case 'question':
      return { heading: copy.questionTitle, body: copy.questionBody }
    case 'blocked':
      return { heading: copy.blockedTitle, body: copy.blockedBody }
    // Text that comes down to nothing gives way to the standard sentence, and the plain notice
    // leaves the task's words out.
    case 'completed':
      return {
        heading: completed.title,
        body: truncate(onOneLine(plainText(text))) || completed.body,
        plainBody: completed.body,
      }
    case 'failed':
      return { heading: failed.title, body: failed.body }
  }
}
