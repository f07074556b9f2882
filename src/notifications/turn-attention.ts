/*
 * Watches session events and tells the user when a turn that he started himself has ended. A map
 * keeps one open turn for each session, collects the agent's latest words, and gives the turn up
 * when its end arrives. The end then becomes a card with a reply field or a plain notice,
 * depending on the settings. A reply goes back to the agent of that session as a new user message.
 * While a card is pending, its session is reported as in use.
 */
import type {} from '@kestrove-ai/kvr-agent'
import { plainText } from '@kestrove-ai/kvr-api-remotes'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { AssistantMessage, TurnEndReason } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { messageOf } from '../common/message-of.ts'
import type { AttentionParts } from './attention-requests.ts'
import { onOneLine, truncate } from './short-text.ts'
import { ATTENTION_COPY, NOTIFICATION_COPY } from './texts.ts'

/**
 * Also used by the cards for other plugins' tasks, apart from approvals.
 */
export const TURN_CARD_TIMEOUT_MS = 15_000

interface OpenTurn {
  turn: string
  userInitiated: boolean
  /** What the agent said last. */
  reply: string
}

type TurnOutcome = 'turn-completed' | 'turn-failed'

interface SettledTurn {
  sessionId: string
  outcome: TurnOutcome
  reply: string
}

/**
 * Reasons that are not listed here give no outcome, and `settle` then stays silent. Running out of
 * tokens counts as a failure.
 */
const OUTCOMES: { [reason in TurnEndReason['kind']]?: TurnOutcome } = {
  completed: 'turn-completed',
  error: 'turn-failed',
  'max-tokens': 'turn-failed',
}

/** Tells of the end of what the user has asked for himself. */
export function followTurns(ctx: Context, parts: AttentionParts): void {
  const { settings, tasks } = parts
  const turns = new Map<string, OpenTurn>()
  /** Whose cards may still bring an answer. */
  const asked = new Set<SettledTurn>()

  ctx.on('session/event', ({ id, header }, event) => {
    // The provider that owns a session tells of it itself. This is asked at each event, so a
    // session claimed in the middle of a turn loses its open turn and is not announced twice.
    if (tasks.ownsSession(id)) turns.delete(id)
    else if (settings().enabled && header.origin !== 'subagent') {
      const open = turns.get(id)
      // A turn counts as the user's own once a message of his arrives after its start; `||=` keeps
      // that through later messages from other sources.
      if (event.type === 'turn/start') turns.set(id, { turn: event.data.turn, userInitiated: false, reply: '' })
      else if (event.type === 'user/message' && open) open.userInitiated ||= event.data.source.kind === 'user'
      else if (event.type === 'assistant/message' && open?.turn === event.data.turn)
        open.reply = textOf(event.data.message)
      else if (event.type === 'turn/end' && open?.turn === event.data.turn) {
        // Removed before settling, so a repeated end of the same turn finds nothing to announce.
        turns.delete(id)
        if (open.userInitiated) settle(id, event.data.reason, open.reply)
      }
    }
  })
  ctx.on('session/disposed', ({ id }) => void turns.delete(id))
  ctx.on('session/in-use', ({ id }) => [...asked].some(({ sessionId }) => sessionId === id) || undefined)

  function settle(sessionId: string, { kind }: TurnEndReason, reply: string): void {
    const outcome = OUTCOMES[kind]
    const { notifyOnTurnCompletion, notifyOnTurnFailure } = settings()
    // A missing outcome lands in the failure branch here, but the next line drops it whatever the
    // switch says.
    const isWanted = outcome === 'turn-completed' ? notifyOnTurnCompletion : notifyOnTurnFailure
    if (!outcome || !isWanted) return
    const settled = { sessionId, outcome, reply }
    // Added before the card is shown and removed in `finally`, so a failed card does not keep the
    // session in use.
    asked.add(settled)
    notifyTurnSettled(ctx, parts, settled)
      .catch((error) => ctx.logger.warn(`kvr-plugin-desktop: turn attention failed: ${messageOf(error)}`))
      .finally(() => asked.delete(settled))
  }
}

async function notifyTurnSettled(
  ctx: Context,
  { runtime, settings }: AttentionParts,
  { sessionId, outcome, reply }: SettledTurn,
): Promise<void> {
  const notice = NOTIFICATION_COPY[runtime.locale][outcome]
  const { open, replyPlaceholder, replySubmit } = ATTENTION_COPY[runtime.locale]
  if (!settings().quickReplyOnTurnCompletion) return runtime.notifyAttention(notice)
  const answer = await runtime.notifyInteractive({
    key: `turn:${sessionId}`,
    title: notice.title,
    body: reply || notice.body,
    actions: [{ id: 'open', label: open }],
    reply: { placeholder: replyPlaceholder, submitLabel: replySubmit },
    timeoutMs: TURN_CARD_TIMEOUT_MS,
    conversation: sessionId,
  })
  // No answer came, so a plain notice follows, with the standard text instead of the agent's
  // words.
  if (!answer) return runtime.notifyAttention(notice)
  if (answer.kind !== 'reply') return
  // Looked up after the wait, since the agent may have gone while the card was open.
  const agent = ctx.get('agents')?.get(sessionId)
  if (agent)
    return agent.followup(
      createUserMessage({ content: [{ type: 'text', text: answer.text }], source: { kind: 'user' } }),
    )
  ctx.logger.warn('kvr-plugin-desktop: quick reply could not reach its session')
  runtime.show()
}

/**
 * Parts other than text add just blank lines, which are folded away. A message without text gives
 * an empty string, for which the card shows the standard body.
 */
function textOf({ content }: AssistantMessage): string {
  return truncate(onOneLine(plainText(content.map((part) => (part.type === 'text' ? part.text : '')).join('\n'))))
}
