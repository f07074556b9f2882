import type { Played } from './played-server.ts'

/** What a model has to say; each service puts it in its own words. */
export interface Speech {
  thought?: string
  text?: string
  calls?: { name: string; input: unknown }[]
  /** It never comes to an end. */
  isEndless?: boolean
}

/** For tests: a service that refuses what the real ones of its kind refuse, and answers in their way. */
export interface Service {
  /** Why it takes no such conversation. */
  objection(body: any): Played | undefined
  answer(speech: Speech): string
}

const refuse = (message: string, status = 400): Played => ({ status, body: JSON.stringify({ error: { message } }) })
const event = (chunk: object) => `data: ${JSON.stringify(chunk)}\n\n`
const piece = (delta: object, finish_reason: string | null = null) =>
  event({ choices: [{ index: 0, delta, finish_reason }] })
const end = ({ calls, isEndless }: Speech) =>
  isEndless ? '' : `${piece({}, calls ? 'tool_calls' : 'stop')}data: [DONE]\n\n`
const partsOf = ({ content }: any): any[] => (Array.isArray(content) ? content : [])
const hasImage = ({ messages }: any) =>
  messages.some((message: any) => partsOf(message).some(({ type }) => type === 'image_url'))

let calls = 0
function nextId(): string {
  calls += 1
  return String(calls).padStart(9, 'c')
}

/** Speakers alternate, ids are nine letters and digits, and no field is there that the service doesn't know. */
export function pedantic(): Service {
  return {
    objection({ messages }) {
      const [first, ...rest] = messages
      if (first.role !== 'system') return refuse('The first role must be system')
      let last = 'system'
      for (const message of rest) {
        const { role, tool_calls = [], tool_call_id = 'abcdefghi', content } = message
        const next: Record<string, string[]> = {
          system: ['user'],
          user: ['assistant'],
          assistant: ['user', 'tool'],
          tool: ['tool', 'assistant'],
        }
        if (!next[last]!.includes(role)) return refuse(`Unexpected role '${role}' after role '${last}'`)
        const ids = [tool_call_id, ...tool_calls.map(({ id }: any) => id)]
        if (!ids.every((id) => /^[a-zA-Z0-9]{9}$/.test(id)))
          return refuse('Tool call id must be a-z, A-Z, 0-9, with a length of 9')
        const known = ['role', 'content', 'tool_calls', 'tool_call_id']
        const extra = Object.keys(message).find((field) => !known.includes(field))
        if (extra)
          return {
            status: 422,
            body: JSON.stringify({ detail: [{ loc: [extra], msg: 'Extra inputs are not permitted' }] }),
          }
        if (!content?.length && !tool_calls.length) return refuse('Message must have either content or tool_calls')
        last = role
      }
      return last === 'assistant' ? refuse('Expected last role User or Tool') : undefined
    },
    answer(speech) {
      const thinking = { type: 'thinking', thinking: [{ type: 'text', text: speech.thought ?? 'Hm.' }] }
      return [
        piece({ role: 'assistant', content: [thinking] }),
        piece({ content: [{ type: 'text', text: speech.text ?? '' }] }),
        ...(speech.calls ?? []).map(({ name, input }, index) =>
          piece({ tool_calls: [{ index, id: nextId(), function: { name, arguments: JSON.stringify(input) } }] }),
        ),
        end(speech),
      ].join('')
    },
  }
}

/** Wants its own thoughts back with each of its calls, and a field for them with those of others. */
export function thoughtful(): Service {
  const thoughts = new Map<string, string>()
  return {
    objection({ messages }) {
      for (const { tool_calls, reasoning_content } of messages) {
        if (!tool_calls) continue
        const expected = thoughts.get(tool_calls[0].id)
        const isRight = expected === undefined ? reasoning_content !== undefined : reasoning_content === expected
        if (!isRight) return refuse('Missing `reasoning_content` field in an assistant message with tool calls')
      }
      return undefined
    },
    answer(speech) {
      const thought = `\n${speech.thought ?? 'Hm, let me see.'}\n`
      const made = (speech.calls ?? []).map((call) => ({ ...call, id: `functions.${call.name}:${nextId()}` }))
      for (const { id } of made) thoughts.set(id, thought)
      return [
        ...Array.from(thought, (reasoning_content) => piece({ reasoning_content, content: null })),
        piece({ content: speech.text ?? '' }),
        ...made.map(({ id, name, input }, index) =>
          piece({
            tool_calls: [{ index, id, type: 'function', function: { name, arguments: JSON.stringify(input) } }],
          }),
        ),
        end(speech),
      ].join('')
    },
  }
}

/** Signs the first of its calls, numbers all of them 0, and refuses in a list. */
export function signing(): Service {
  const signatures = new Set(['skip_thought_signature_validator'])
  return {
    objection({ messages }) {
      const isSigned = ({ tool_calls }: any) =>
        !tool_calls || signatures.has(tool_calls[0].extra_content?.google?.thought_signature)
      if (messages.every(isSigned)) return undefined
      const error = { code: 400, message: 'Function call is missing a thought_signature in functionCall parts.' }
      return { status: 400, body: JSON.stringify([{ error }]) }
    },
    answer(speech) {
      const made = (speech.calls ?? []).map(({ name, input }, index) => {
        const thought_signature = `signature ${nextId()}`
        signatures.add(thought_signature)
        const part = { index: 0, id: '', type: 'function', function: { name, arguments: JSON.stringify(input) } }
        return index ? part : { ...part, extra_content: { google: { thought_signature } } }
      })
      return [
        piece({ content: speech.text ?? '' }),
        ...made.map((call) => piece({ tool_calls: [call] })),
        end(speech),
      ].join('')
    },
  }
}

/** Takes everything but images, which it calls a fault of its own, and speaks as it likes. */
export function careless(): Service {
  return {
    objection: (body) =>
      hasImage(body) ? refuse('image input is not supported - hint: provide the mmproj', 500) : undefined,
    answer(speech) {
      const made = (speech.calls ?? []).map(({ name, input }) => ({ function: { name, arguments: input } }))
      return [
        'data:\n\n: still here\n\n',
        piece({ content: `<think>${speech.thought ?? 'Hm.'}</think>${speech.text ?? ''}` }),
        ...(made.length ? [piece({ tool_calls: made })] : []),
        end(speech),
      ].join('')
    },
  }
}

/** Wants words in every message and schemas without details, sees nothing, and never says what was wrong. */
export function sullen(): Service {
  return {
    objection(body) {
      const isWordless = body.messages.some(({ content }: any) => !content?.length)
      const hasDetails = JSON.stringify(body.tools ?? []).includes('additionalProperties')
      return isWordless || hasDetails || hasImage(body) ? refuse('No.') : undefined
    },
    answer: careless().answer,
  }
}

/** Stands behind a filter that cuts the connection wherever it finds certain words. */
export function filtered(words: string): Service {
  return {
    objection: ({ messages }) => (JSON.stringify(messages).includes(words) ? { isCut: true, body: '' } : undefined),
    answer: careless().answer,
  }
}

/** Has no time for every third request, and says so in place of an answer. */
export function crowded(): Service {
  let asked = 0
  return {
    objection() {
      asked += 1
      return asked % 3 ? undefined : refuse('The queue is long, please try again later.', 200)
    },
    answer: careless().answer,
  }
}
