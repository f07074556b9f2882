import type { SessionHeader, SessionProjection, UserMessage } from '@kestrove-ai/kvr-session'
import { z } from 'zod'
import { isRecord } from '../common/records.ts'

/** What subagents and jobs of a task say with their messages, beside other things. */
export const DELIVERY_KEY = 'desktopAutomation'

/** Nobody has written the message: it comes from a task, or from something that a task has started. */
export function isAutomatic({ source }: UserMessage): boolean {
  if (source.kind === 'schedule' || deliveryOf(source)) return true
  // Without a run it is the user's wish for a new task.
  return source.kind === 'desktop-automations' && source.runId !== undefined
}

/** The approval under which the work began; nothing when the message names none. */
export function stampOf({ source }: UserMessage): string | undefined {
  const { executionApproval } = deliveryOf(source) ?? source
  return typeof executionApproval === 'string' ? executionApproval : undefined
}

function deliveryOf({ deliveryContext }: UserMessage['source']): Record<string, unknown> | undefined {
  if (!isRecord(deliveryContext) || !Object.hasOwn(deliveryContext, DELIVERY_KEY)) return undefined
  const delivery = deliveryContext[DELIVERY_KEY]
  return isRecord(delivery) ? delivery : {}
}

const TurnOwnerState = z.object({
  /** Events before it happened in another conversation, from which this one goes on. */
  inherited: z.number(),
  /** The turn belongs to a task. */
  active: z.boolean(),
  /** The turn belongs to the user. */
  manual: z.boolean(),
  stamp: z.string().nullable(),
})

export type TurnOwner = z.infer<typeof TurnOwnerState>

const NOBODY = { active: false, manual: false, stamp: null }

export function ownerBy(message: UserMessage): Omit<TurnOwner, 'inherited'> {
  const active = isAutomatic(message)
  return { active, manual: !active, stamp: active ? (stampOf(message) ?? null) : null }
}

/** Whose the present turn of a conversation is: its first message says so. */
export const turnOwner: SessionProjection<TurnOwner> = {
  name: 'desktopAutomationExecution',
  version: 2,
  isInternal: true,
  schema: TurnOwnerState,
  initial: ({ firstOwnSeq = 0 }: SessionHeader) => ({ inherited: firstOwnSeq, ...NOBODY }),
  follow(state, event) {
    if (event.seq < state.inherited) return state
    if (event.type === 'turn/start' || event.type === 'turn/end') {
      return state.active || state.manual ? { ...state, ...NOBODY } : state
    }
    if (event.type !== 'user/message' || state.active || state.manual) return state
    return { ...state, ...ownerBy(event.data) }
  },
}
