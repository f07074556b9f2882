/*
 * Feeds hand-made session states to chatReader and checks the turns and nodes that come out. A
 * reader remembers the state before, so some tests call the same one repeatedly to see what is
 * kept, extended or dropped, while others take a fresh one for each state. Identity matters as
 * much as content here: toBe shows that an untouched turn or node is the same object as before.
 */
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
  // The time is the index in epoch milliseconds, so a startedAt or heardAt of 3 below means the
  // fourth event. Each call of events counts from 0 again.
  return bodies.map((body, seq) => ({ seq, time: new Date(seq).toISOString(), ...body }))
}

const question = (turn: string, text: string): SessionEventBody[] => [
  { type: 'turn/start', data: { turn } },
  {
    type: 'user/message',
    data: { turn, id: `${turn}-q`, role: 'user', content: [{ type: 'text', text }], source: { kind: 'user' } },
  },
]

/**
 * One array for all states, as the reader compares requests by identity: a new one each time would
 * count as a change of the last turn.
 */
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
  // Open because it is the last part of an answer still being written.
  expect(first.turns.b!.nodes[1]).toMatchObject({ kind: 'reasoning', open: true })

  const partial = answer('m', { type: 'reasoning', text: 'hm' }, call)
  const second = read(state(before, { partial }))
  // Only the partial answer differs, and that belongs to the last turn, so turn a is not built
  // again.
  expect(second.turns.a).toBe(first.turns.a)
  // Turn b is built again, but a node whose fields are all equal is replaced by the old object.
  expect(second.turns.b!.nodes[0]).toBe(first.turns.b!.nodes[0])
  expect(second.turns.b!.nodes.map(({ kind }) => kind)).toEqual(['user-message', 'reasoning', 'tool-call'])

  // The finished message arrives while the partial one is still there.
  const settled = [...before, ...events({ type: 'assistant/message', data: { turn: 'b', message: partial } })]
  const [prompt, reasoning, asked] = second.turns.b!.nodes
  // Still three nodes, as a partial answer whose id is already among the finished messages is left
  // out. The call gets a startedAt of 0, the time of the first event in its own events call.
  expect(read(state(settled, { partial })).turns.b!.nodes).toEqual([prompt, reasoning, { ...asked, startedAt: 0 }])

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
  // The result joins the node of its call and adds none of its own.
  expect(third.turns.b).toMatchObject({ end: 'completed', nodes: [{}, { open: false }, { result }] })
})

test('a state that begins anew, as after a lost connection, replaces the old one', () => {
  const read = chatReader()
  read(state(events(...question('a', 'one'), ...question('b', 'two'))))
  // The first event is another object than before, so the reader drops all that it has gathered
  // instead of reading on.
  const chat = read(state(events(...question('c', 'three'))))
  expect(chat.order).toEqual(['c'])
  expect(Object.keys(chat.turns)).toEqual(['c'])
})

test('calls of one answer run one after the other, and each of them tells what it waits for', () => {
  const call = (id: string) => ({ type: 'tool-call', id, name: 'bash', input: {} }) as const
  const message = answer('m', call('a'), call('b'), call('c'))
  const result: ToolResult = { callId: 'a', name: 'bash', content: [], failed: false }
  // A message from this source is meant for the model and makes no node, so three calls are all
  // that is left after the prompt.
  const context = { kind: 'tool-context', callId: 'a' }
  const list = events(
    ...question('t', 'go'),
    { type: 'assistant/message', data: { turn: 't', message } },
    { type: 'tool/result', data: { turn: 't', result } },
    { type: 'user/message', data: { turn: 't', id: 'x', role: 'user', content: [], source: context } },
  )
  const request = { id: 'r', callId: 'b', kind: 'question', questions: [] } as const
  const nodes = (rest: Partial<SessionState>) => chatReader()(state(list, rest)).turns.t!.nodes.slice(1)
  // The message has time 2 and the result of a has time 3. With a done, b starts at 3, and c waits
  // for its turn behind it.
  expect(nodes({})).toMatchObject([{ result }, { startedAt: 3 }, { waitsFor: 'turn' }])
  // The request names call b, which has no result yet, so b waits for the user.
  expect(nodes({ requests: [{ ...request, questions: [] }] })[1]).toMatchObject({ waitsFor: 'user' })
})

test('a turn that is taken up where the application ended runs again', () => {
  const end: SessionEventBody = { type: 'turn/end', data: { turn: 't', reason: { kind: 'aborted' } } }
  const read = (...more: SessionEventBody[]) =>
    chatReader()(state(events(...question('t', 'go'), end, ...more))).turns.t
  expect(read()).toMatchObject({ end: 'aborted' })
  // The second start clears the end, and a turn without an end tells when it was last heard of:
  // its fourth event, at 3.
  expect(read({ type: 'turn/start', data: { turn: 't' } })).toMatchObject({ end: undefined, heardAt: 3 })
})
