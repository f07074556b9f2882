import type { SessionState } from '@kestrove-ai/kvr-api-remotes/client'
import type { AssistantMessage, SessionEvent, SessionEventBody, ToolResult } from '@kestrove-ai/kvr-session'
import { expect, test } from 'vitest'
import { chatReader } from './chat.ts'

const answer = (id: string, ...content: AssistantMessage['content']): AssistantMessage => ({
  id,
  role: 'assistant',
  provider: 'p',
  model: 'm',
  content,
})

function events(...bodies: SessionEventBody[]): SessionEvent[] {
  return bodies.map((body, seq) => ({ seq, time: new Date(seq).toISOString(), ...body }))
}

const question = (turn: string, text: string): SessionEventBody[] => [
  { type: 'turn/start', data: { turn } },
  {
    type: 'user/message',
    data: { turn, id: `${turn}-q`, role: 'user', content: [{ type: 'text', text }], source: { kind: 'user' } },
  },
]

const NOTHING: SessionState['requests'] = []

const state = (list: readonly SessionEvent[], rest: Partial<SessionState> = {}): SessionState => ({
  phase: 'ready',
  removed: false,
  events: list,
  running: false,
  queued: [],
  requests: NOTHING,
  ...rest,
})

test('an answer grows, settles and leaves everything else untouched', () => {
  const read = chatReader()
  const before = events(
    ...question('a', 'one'),
    { type: 'turn/end', data: { turn: 'a', reason: { kind: 'error', error: { message: 'no model' } } } },
    ...question('b', 'two'),
  )
  const call = { type: 'tool-call', id: 'c', name: 'bash', input: { command: 'ls' } } as const
  const first = read(state(before, { partial: answer('m', { type: 'reasoning', text: 'hm' }) }))
  expect(first.order).toEqual(['a', 'b'])
  expect(first.turns.a).toMatchObject({ end: 'error', nodes: [{}, { kind: 'turn-error', message: 'no model' }] })
  expect(first.turns.b!.nodes[1]).toMatchObject({ kind: 'reasoning', open: true })

  const partial = answer('m', { type: 'reasoning', text: 'hm' }, call)
  const second = read(state(before, { partial }))
  expect(second.turns.a).toBe(first.turns.a)
  expect(second.turns.b!.nodes[0]).toBe(first.turns.b!.nodes[0])
  expect(second.turns.b!.nodes.map(({ kind }) => kind)).toEqual(['user-message', 'reasoning', 'tool-call'])

  // The finished message arrives while the partial one is still there.
  const settled = [...before, ...events({ type: 'assistant/message', data: { turn: 'b', message: partial } })]
  const [prompt, reasoning, asked] = second.turns.b!.nodes
  expect(read(state(settled, { partial })).turns.b!.nodes).toEqual([prompt, reasoning, { ...asked, askedAt: 0 }])

  const result: ToolResult = { callId: 'c', name: 'bash', content: [{ type: 'text', text: 'a.txt' }], failed: false }
  const third = read(
    state([
      ...settled,
      ...events(
        { type: 'tool/result', data: { turn: 'b', result } },
        { type: 'turn/end', data: { turn: 'b', reason: { kind: 'completed' } } },
      ),
    ]),
  )
  expect(third.turns.b).toMatchObject({ end: 'completed', nodes: [{}, { open: false }, { result }] })
})

test('a state that begins anew, as after a lost connection, replaces the old one', () => {
  const read = chatReader()
  read(state(events(...question('a', 'one'), ...question('b', 'two'))))
  const chat = read(state(events(...question('c', 'three'))))
  expect(chat.order).toEqual(['c'])
  expect(Object.keys(chat.turns)).toEqual(['c'])
})
