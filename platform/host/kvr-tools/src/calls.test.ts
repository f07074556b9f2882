/*
 * Takes calls through the tools service, from the registration of a tool to the finished result,
 * with a new Context for each test. `add` registers small tools, `request` makes a call in the
 * name of a fake agent whose own tool set extends the root's, and `execute` leads it past guards
 * and permission to the tool and then to the rendering of its answer. An error in a tool or an
 * unfitting input comes back as a result marked `failed`, with the reason as text; a call stopped
 * through its own signal rejects instead.
 */
import type { Agent } from '@kestrove-ai/kvr-agent'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Tool, ToolCall, ToolRequest } from './index.ts'
import * as plugin from './index.ts'
import { defineTool, textOutput } from './index.ts'

let root: Context
let agent: Agent

beforeEach(async () => {
  root = new Context()
  await root.plugin(plugin)
  // Tools and guards added to this set belong to the agent, while those of the root still reach
  // it, so a call through `root.tools` finds both by the agent in its request.
  const ctx = root.isolate('agent').extend({ tools: root.tools.extend() })
  agent = { id: 'one', ctx, session: { header: { id: 'one' } } } as unknown as Agent
})
afterEach(() => root.fiber.dispose())

function request(name: string, more: Partial<ToolRequest> = {}): ToolRequest {
  return { callId: 'call', name, input: {}, agent, signal: new AbortController().signal, ...more }
}

/**
 * `more` is spread last and so can replace the default output, which renders JSON: the answer
 * `planned` arrives with its quotes.
 */
function add(name: string, execute: (call: ToolCall) => unknown, more: Partial<Tool> = {}, tools = root.tools) {
  const output: Tool['output'] = { render: (answer) => [{ type: 'text', text: JSON.stringify(answer) }] }
  tools.register({ name, description: '', parameters: {}, output, execute: (_input, call) => execute(call), ...more })
}

const text = (words: string) => [{ type: 'text', text: words }]

test('a tool makes calls of its own among the tools that it was found in, and hands on what they tell', async () => {
  const seen: ToolCall[] = []
  add(
    'inner',
    (call) => {
      seen.push(call)
      call.deferContext('There are rules in this folder.')
      call.concludeTurn()
      return 'inner'
    },
    { output: { ...textOutput, record: (words) => ({ kind: 'foreground', words }) } },
    agent.ctx.tools,
  )
  add('outer', async (call) => {
    const { agent, signal, rootCallId, token: parent, toolSet } = call
    const nested = {
      callId: `${call.callId}:inner`,
      rootCallId,
      parent,
      toolSet,
      agent,
      signal,
      name: 'inner',
      input: {},
    }
    // `prepare` gives either a dispatch still to be run or an outcome that is settled already;
    // `complete` turns both into a result.
    const { dispatch, outcome } = await root.tools.prepare(nested)
    const { result, contexts, concludesTurn } = await root.tools.complete(
      nested,
      dispatch ? await root.tools.dispatch(dispatch) : outcome,
    )
    // These belong to the nested call alone. If they were not handed on, the result of `outer`
    // would carry neither the context nor the end of the turn.
    for (const context of contexts) call.deferContext(context)
    if (concludesTurn) call.concludeTurn()
    return result.value
  })
  // The text is the JSON of the record that `inner` made of its answer, as `outer` returns `value`
  // and not the rendered content.
  expect(await root.tools.execute(request('outer'))).toEqual({
    result: { callId: 'call', name: 'outer', content: text('{"kind":"foreground","words":"inner"}'), failed: false },
    contexts: ['There are rules in this folder.'],
    concludesTurn: true,
  })
  expect(seen).toMatchObject([{ callId: 'call:inner', rootCallId: 'call', agent }])
})

test('an object with named members takes others only where its tool allows them', async () => {
  const properties = { mode: { type: 'string', required: true } } as const
  const parameters = {
    strict: { type: 'object', properties },
    open: { type: 'object', properties, additionalProperties: true },
  } as const
  add('plan', () => 'planned', { parameters })
  const plan = async (input: object) => (await root.tools.execute(request('plan', { input }))).result.failed
  const target = { mode: 'new', path: '/' }
  expect(await plan({ open: target })).toBe(false)
  expect(await plan({ open: { path: '/' } })).toBe(true)
  expect(await plan({ strict: target })).toBe(true)
  // The described schema tells the same: where the tool leaves `additionalProperties` out, it is
  // given as false.
  expect(root.tools.describe(agent).at(-1)!.parameters).toMatchObject({
    properties: { strict: { additionalProperties: false }, open: { additionalProperties: true } },
  })
})

test('a call ends with the one that made it', async () => {
  let left: Promise<plugin.CompletedCall> | undefined
  add('slow', ({ signal }) => new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))))
  add('hasty', ({ token: parent }) => {
    // The request brings a signal that nobody aborts, so only the end of `hasty`, known through
    // `parent`, can make `slow` reject.
    left = root.tools.execute(request('slow', { parent }))
    return vi.waitFor(() => expect(left).toBeDefined())
  })
  await root.tools.execute(request('hasty'))
  expect((await left)!.result).toMatchObject({ failed: true, content: text('hasty has ended, and its calls with it.') })
})

test('a call whose question depends on a drive that never answers ends with a stop', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const name = 'far'
  const permission = vi.fn(() => new Promise<never>(() => undefined))
  root.tools.register({
    name,
    description: '',
    parameters: {},
    output: plugin.textOutput,
    permission,
    execute: () => '',
  })
  const stop = new AbortController()
  const call = root.tools.execute(request(name, { signal: stop.signal }))
  // `call` may reject while the timers run below, before the last line awaits it; without a
  // handler that would count as an unhandled rejection.
  call.catch(() => undefined)
  await vi.waitFor(() => expect(permission).toHaveBeenCalled())
  stop.abort(new Error('stopped'))
  await vi.runAllTimersAsync()
  await expect(call).rejects.toThrow('stopped')
})

test('whoever guards the tools refuses a call before anybody is asked, or ends it without ending the turn', async () => {
  const permission = vi.fn()
  const lease = new AbortController()
  // The lease ends while the tool runs. Its reason reaches the tool through the call's signal and
  // becomes the text of the result, whereas an abort of the request's own signal makes `execute`
  // reject.
  add('work', ({ signal }) => {
    lease.abort(new Error('The account has changed.'))
    signal.throwIfAborted()
  })
  add('plan_more', () => 'planned', { permission })
  const answerOf = async (name: string) => (await root.tools.execute(request(name))).result.content
  // A guard answers with a text to refuse the call, with a signal to bind it to something that may
  // end, or with nothing to let it pass. One sits on the agent's tools and one on the root's, and
  // both apply to this agent.
  const releases = [
    agent.ctx.tools.guard(({ name }) => (name.startsWith('plan_') ? 'Not now.' : undefined)),
    root.tools.guard(({ name }) => (name === 'work' ? { signal: lease.signal } : undefined)),
  ]
  expect(await answerOf('plan_more')).toEqual(text('Not now.'))
  expect(permission).not.toHaveBeenCalled()
  expect(await answerOf('work')).toEqual(text('The account has changed.'))
  for (const release of releases) release()
  expect(await answerOf('plan_more')).toEqual(text('"planned"'))
})

// In turn: an object in place of the function, a plain text in place of one per language, no
// language at all, and no `detail`.
test.each([
  [{ displayReason: { en: 'Roll' }, detail: 'all' }, '"permission" is no function'],
  [() => ({ displayReason: 'Roll', detail: 'all' }), 'at displayReason'],
  [() => ({ displayReason: {}, detail: 'all' }), 'a text in "en" or "zh"'],
  [() => ({ displayReason: { en: 'Roll' } }), 'at detail'],
])('whoever writes a plugin reads what is wrong with its "permission"', async (permission, problem) => {
  add('roll', () => 'rolled', { permission: permission as never })
  const { content, failed } = (await root.tools.execute(request('roll'))).result
  expect([failed, content]).toEqual([true, [{ type: 'text', text: expect.stringContaining(problem) }]])
})

test('an image is kept as an attachment, and what cannot be kept says so beside the text', async () => {
  const attachment = { attachmentId: 'a', mediaType: 'image/png', bytes: 3, width: 1, height: 1 }
  // The three calls below take three ways: no attachments service yet, an image that is saved, and
  // a save that fails. Where there is no attachment, a text takes the place of the image and the
  // words before it stay.
  const saveImage = vi.fn().mockResolvedValueOnce(attachment).mockRejectedValueOnce(new Error('The disk is full.'))
  const data = new Uint8Array(3)
  const render = (words: string) => [
    { type: 'text' as const, text: words },
    { type: 'image' as const, data, name: 'page.png' },
  ]
  add('photograph', () => 'Here it is.', { output: { render } })
  const contentOf = async () => (await root.tools.execute(request('photograph'))).result.content
  const [words] = text('Here it is.')
  expect(await contentOf()).toEqual([words, ...text('[An image is missing here: This host keeps no images.]')])
  root.provide('attachments', { saveImage } as never)
  expect(await contentOf()).toEqual([words, { type: 'image', attachment }])
  expect(saveImage).toHaveBeenCalledWith(expect.objectContaining({ data, name: 'page.png' }))
  expect(await contentOf()).toEqual([words, ...text('[An image is missing here: The disk is full.]')])
})

test('calls and results have cards, and a tool that presents badly still works', async () => {
  const tool = defineTool({
    name: 'register',
    description: '',
    parameters: { paths: { type: 'array', items: { type: 'string' }, required: true } },
    output: textOutput,
    execute: ({ paths }) => {
      if (!paths.length) throw new Error('Nothing to register.')
      return 'x'.repeat(250_000)
    },
    presentCall: ({ paths }) => ({ title: 'Register', kind: 'edit', locations: paths.map((path) => ({ path })) }),
    presentResult: ({ paths }, { failed }) => {
      // This error costs the card only; the call still succeeds, as the end of the test shows.
      if (paths[0] === 'bad') throw new Error('no card')
      return failed ? undefined : { title: 'Registered', kind: 'edit' }
    },
  })
  root.tools.register(tool)
  const card = (input: unknown) => root.tools.present({ name: 'register', input, agent })
  expect(card({ paths: ['a'] })).toEqual({ title: 'Register', kind: 'edit', locations: [{ path: 'a' }] })
  expect(card({ path: 'a' })).toBeUndefined()
  // The step of a call that fails for its arguments has a name too.
  const search = { text: 'tea', path: 7 }
  expect(root.tools.present({ name: 'search', input: search, agent })).toEqual({
    title: 'Search files',
    kind: 'search',
  })
  const resultOf = async (...paths: string[]) =>
    (await root.tools.execute(request('register', { input: { paths } }))).result
  expect((await resultOf('a')).card).toEqual({ title: 'Registered', kind: 'edit' })
  expect(await resultOf()).not.toHaveProperty('card')
  const { content, failed } = await resultOf('bad')
  expect(failed).toBe(false)
  // Of 250,000 characters the first 200,000 stay, and the note comes on top of that limit.
  expect(content).toEqual(text(`${'x'.repeat(200_000)}\n[The rest is left out.]`))
})

test('an answer that is not what the tool promises is a failure', async () => {
  const schema = { type: 'object', properties: { ok: { type: 'boolean', required: true } } } as const
  const answers = [{ ok: true }, { ok: true, more: 1 }, {}]
  // `render` gives the same text whatever the answer, so the failures come from the schema: the
  // second answer has a member too many, the third lacks `ok`. The calls are awaited one by one,
  // as each takes the next answer from the list.
  add('act', () => answers.shift(), { output: { schema, render: () => [{ type: 'text', text: 'fine' }] } })
  const results = [await root.tools.execute(request('act')), await root.tools.execute(request('act'))]
  results.push(await root.tools.execute(request('act')))
  expect(results.map(({ result }) => result.failed)).toEqual([false, true, true])
})
