import type {
  AssistantMessage,
  ConversationStatus,
  ConversationUpdate,
  SessionEvent,
  SessionHeader,
} from '@kestrove-ai/kvr-session'
import { grownPart } from './index.ts'

/** A conversation as it stands. */
export interface Conversation extends ConversationStatus {
  /** "unavailable" when it cannot be opened; `problem` says why in one sentence. */
  phase: 'loading' | 'ready' | 'unavailable'
  problem?: string
  header?: SessionHeader
  events: readonly SessionEvent[]
  /** The answer under way. */
  partial?: AssistantMessage
}

export const LOADING: Conversation = { phase: 'loading', events: [], running: false, queued: [], requests: [] }

export function follow(conversation: Conversation, update: ConversationUpdate): Conversation {
  switch (update.type) {
    case 'snapshot': {
      const { type: _, ...whole } = update
      return { phase: 'ready', ...whole }
    }
    case 'event': {
      const { event } = update
      const finished = event.type === 'turn/end' || event.type === 'assistant/message'
      return {
        ...conversation,
        events: [...conversation.events, event],
        partial: finished ? undefined : conversation.partial,
      }
    }
    case 'partial': {
      const { message, parts } = update
      const content = conversation.partial?.id === message.id ? [...conversation.partial.content] : []
      for (const { index, part } of parts) content[index] = grownPart(content[index], part)
      return { ...conversation, partial: { ...message, role: 'assistant', content } }
    }
    case 'status': {
      const { type: _, ...status } = update
      const { phase, problem, header, events, partial } = conversation
      // What a status no longer says is over.
      return { phase, problem, header, events, partial, ...status }
    }
    case 'unavailable':
      return { ...conversation, phase: 'unavailable', problem: update.message }
  }
}
