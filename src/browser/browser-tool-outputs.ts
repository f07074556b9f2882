import type { ImageAttachment } from '@kestrove-ai/kvr-session'
import type { Tool, ToolPart } from '@kestrove-ai/kvr-tools'
import type { AgentBrowserState } from './agent-browser.ts'
import type { TabwrightSessionState } from './tabwright/tabwright.ts'

/** What the browser tools answer, as data and for the model. */

const text = { type: 'string', required: true } as const
const count = { type: 'integer', required: true } as const
const flag = { type: 'boolean', required: true } as const
const optionalText = { type: 'string' } as const

const render = (answer: unknown): ToolPart[] => [{ type: 'text', text: JSON.stringify(answer) }]

/** Without it an agent would take a question that was refused for a click without effect. */
const questions = {
  type: 'array',
  items: { type: 'object', properties: { question: text, answer: text } },
} as const

export const sessionOutput = {
  schema: {
    type: 'object',
    properties: {
      sessionId: text,
      partition: optionalText,
      provider: optionalText,
      fallback_reason: optionalText,
      owner: text,
      status: text,
      generation: count,
      url: text,
      title: text,
      loading: flag,
      crashed: flag,
      page_asked: questions,
    },
  },
  render,
} satisfies Tool['output']

export function sessionResult(state: AgentBrowserState | TabwrightSessionState) {
  const { sessionId, owner, status, generation, url, title, loading, crashed } = state
  const where = 'partition' in state ? { partition: state.partition } : { provider: state.provider }
  return { sessionId, ...where, owner, status, generation, url, title, loading, crashed }
}

export const snapshotOutput = {
  schema: {
    type: 'object',
    properties: {
      snapshotId: text,
      generation: count,
      url: text,
      title: text,
      raw_text: optionalText,
      nodes: {
        type: 'array',
        required: true,
        items: { type: 'object', properties: { ref: text, role: text, name: text, description: optionalText } },
      },
      page_asked: questions,
    },
  },
  render,
} satisfies Tool['output']

export const actionOutput = {
  schema: { type: 'object', properties: { ok: flag, page_asked: questions } },
  render,
} satisfies Tool['output']

export const closeOutput = {
  schema: { type: 'object', properties: { closed: flag, session_id: text, page_asked: questions } },
  render,
} satisfies Tool['output']

const size = { width: count, height: count }

export const screenshotOutput = {
  schema: {
    type: 'object',
    properties: {
      image_base64: text,
      mime_type: text,
      attachment: {
        type: 'object',
        required: true,
        properties: {
          attachmentId: text,
          mediaType: text,
          bytes: count,
          ...size,
          name: optionalText,
          originalDimensions: { type: 'object', properties: size },
        },
      },
    },
  },
  render: ({ attachment }: { attachment: ImageAttachment }): ToolPart[] => [{ type: 'image', attachment }],
} satisfies Tool['output']
