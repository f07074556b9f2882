/*
 * Checks stored session data against zod schemas and hands it back typed, or gives undefined when
 * the shape is wrong. One reader takes a session's header, the other its events. An event passes
 * two checks: first the envelope that events have in common, then its `data`, by the schema that a
 * table holds for its type. Most objects are loose, so fields that a schema does not name survive
 * the reading.
 */
import { z } from 'zod'
import type { SessionEvent, SessionEventBody, SessionHeader } from './contract.ts'

const text = z.string()
/**
 * The value stays a string and only has to be something `Date.parse` understands.
 */
const time = text.refine((value) => !Number.isNaN(Date.parse(value)), 'no time')
const AgentOptions = z.looseObject({ provider: text, model: text, reasoningEffort: text.optional() })

const Header = z.looseObject({
  version: z.literal(4),
  id: text.min(1),
  createdAt: time,
  cwd: text.optional(),
  agentPreset: text.optional(),
  agentOptions: AgentOptions.optional(),
  parentSession: text.optional(),
  origin: z.literal('subagent').optional(),
  firstOwnSeq: z.number().optional(),
})

const TextPart = z.looseObject({ type: z.literal('text'), text })
const Image = z.looseObject({ attachmentId: text, mediaType: text, bytes: z.number() })
const content = z.array(
  z.discriminatedUnion('type', [TextPart, z.looseObject({ type: z.literal('image'), attachment: Image })]),
)
/**
 * A malformed `attached` becomes undefined instead of costing the whole message. Its entries are
 * no loose objects, so unknown keys in them are stripped.
 */
const UserMessage = z.looseObject({
  id: text,
  content,
  source: z.looseObject({ kind: text }),
  attached: z
    .array(z.object({ path: text, target: text, isFile: z.boolean() }))
    .optional()
    .catch(undefined),
})
const AssistantMessage = AgentOptions.extend({
  id: text,
  content: z.array(
    z.discriminatedUnion('type', [
      TextPart,
      z.looseObject({ type: z.literal('reasoning'), text }),
      z.looseObject({ type: z.literal('tool-call'), id: text, name: text }),
    ]),
  ),
})
/**
 * A result with only `text: 'done'` gets `content: [{ type: 'text', text: 'done' }]`. Where
 * `content` exists it wins, and `text` is dropped either way, so readers need to know one form
 * only.
 */
const ToolResult = z
  .looseObject({ callId: text, name: text, failed: z.boolean(), content: content.optional(), text: text.optional() })
  // Results were plain text before they had parts.
  .transform(({ text = '', ...result }) => ({ ...result, content: result.content ?? [{ type: 'text', text }] }))
const turn = text

/**
 * The `Record` over the union makes the compiler ask for a schema whenever an event type is added.
 */
const DATA: Record<SessionEventBody['type'], z.ZodType> = {
  'inbox/inserted': z.looseObject({ message: UserMessage }),
  'inbox/removed': z.looseObject({ messageId: text }),
  'turn/start': z.looseObject({ turn }),
  'user/message': UserMessage.extend({ turn }),
  'assistant/message': z.looseObject({ turn, message: AssistantMessage }),
  'tool/result': z.looseObject({ turn, result: ToolResult }),
  'turn/shortened': z.looseObject({ turn }),
  'turn/unseen': z.looseObject({ turn }),
  'turn/toolless': z.looseObject({ turn }),
  'turn/end': z.looseObject({
    turn,
    reason: z.discriminatedUnion('kind', [
      z.looseObject({ kind: z.enum(['completed', 'aborted', 'max-tokens']) }),
      z.looseObject({ kind: z.literal('error'), error: z.looseObject({ message: text }) }),
    ]),
  }),
  'session/title': z.looseObject({ title: text, source: z.looseObject({ kind: text }) }),
  'session/model': z.looseObject({ model: AgentOptions.nullable() }),
  'session/feedback': z.looseObject({ text: text.optional(), category: text.optional() }),
  'message/feedback': z.looseObject({
    messageId: text,
    feedback: z.looseObject({ rating: z.enum(['positive', 'negative']), note: text.optional() }).nullable(),
  }),
}

const Event = z.looseObject({ seq: z.number(), time, after: z.number().optional(), type: text, data: z.unknown() })

/** A stored header, or nothing when it is none. */
export function readSessionHeader(value: unknown): SessionHeader | undefined {
  return Header.safeParse(value).data as SessionHeader | undefined
}

/** A stored event, or nothing when it has not the shape of its type. What plugins log of their own stays as it is. */
export function readSessionEvent(value: unknown): SessionEvent | undefined {
  const event = Event.safeParse(value).data
  // `hasOwn` keeps a type such as `constructor` from finding something on the prototype. Events of
  // unlisted types leave here with only their envelope checked.
  if (!event || !Object.hasOwn(DATA, event.type)) return event as SessionEvent | undefined
  // The parsed `data` replaces the raw one below, or the conversion of older tool results would be
  // lost.
  const { success, data } = DATA[event.type as SessionEvent['type']].safeParse(event.data)
  return success ? ({ ...event, data } as SessionEvent) : undefined
}
