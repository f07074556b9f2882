import { AsyncLocalStorage } from 'node:async_hooks'
import type { Agent } from '@kestrove-ai/kvr-agent'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { SessionEvent } from '@kestrove-ai/kvr-session'
import { defineTool, textOutput } from '@kestrove-ai/kvr-tools'
import type { Context, LogRecord } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { scriptedHome, startHost } from './scripted-host.ts'

const message = (text: string) => createUserMessage({ content: [{ type: 'text', text }], source: { kind: 'user' } })

/** What was said in each turn, and how it ended. */
function turns(events: readonly SessionEvent[]): string[] {
  const said: string[] = []
  for (const { type, data } of events) {
    if (type === 'turn/start') said.push('')
    if (type === 'user/message')
      said[said.length - 1] += `${JSON.stringify(data.content[0]).match(/"text":"(.*)"/)![1]} `
    if (type === 'turn/end') said[said.length - 1] += data.reason.kind
  }
  return said
}

const lastWords = ({ messages }: { messages: { content: string }[] }) => messages.at(-1)!.content

/** Two models, the first of which is that of new conversations. */
async function offerModels(root: Context, baseUrl: string, current = 'small') {
  const llm = [...root.registry].find(({ name }) => name === 'llm')!.fibers[0]!
  const models = [{ id: 'small' }, { id: 'big' }]
  await llm.update({
    providers: [{ id: 'own', name: 'Own', baseUrl, models }],
    current: { provider: 'own', model: current },
  })
}

test('an agent is prepared before it wakes, and answers with its own model, also after a restart', async () => {
  const { endpoint } = await scriptedHome()
  endpoint.answer(({ model }) => ({ text: [model] }))
  const { root: first } = await startHost()
  await offerModels(first, endpoint.baseUrl)
  const agentOptions = { provider: 'own', model: 'big', reasoningEffort: 'high' }
  const { agent } = await first.agents.create({
    sessionId: 'prepared',
    meta: {},
    agentOptions,
    setup(ctx) {
      ctx.systemPrompt.section({ name: 'policy', order: 90, text: 'Only today.' })
      expect(first.agents.get('prepared')).toBeUndefined()
    },
  })
  expect(agent.model.current()).toEqual(agentOptions)
  agent.followup(message('Go'))
  await agent.whenIdle()
  expect(endpoint.requests[0]!.body).toMatchObject({ model: 'big', reasoning_effort: 'high' })
  expect(endpoint.requests[0]!.body.messages[0].content).toContain('Only today.')
  const { agent: other } = await first.agents.create({ meta: {} })
  expect(other.model.current()).toBeUndefined()
  await first.fiber.dispose()

  const { root: second } = await startHost()
  await offerModels(second, endpoint.baseUrl)
  const again = await second.agents.open('prepared')
  expect(again.model.current()).toEqual(agentOptions)
  again.model.choose({ provider: 'own', model: 'small' })
  again.followup(message('On'))
  await again.whenIdle()
  expect(endpoint.requests[1]!.body.model).toBe('small')
  expect(endpoint.requests[1]!.body.reasoning_effort).toBeUndefined()
  again.model.choose(null)
  expect(again.model.current()).toEqual(agentOptions)
})

test('an answer tells which effort was asked of its model, and whether anybody chose that', async () => {
  const { endpoint } = await scriptedHome()
  endpoint.answer(() => ({ text: ['Yes.'] }))
  const { root } = await startHost()
  const llm = [...root.registry].find(({ name }) => name === 'llm')!.fibers[0]!
  const models = [{ id: 'deep', reasoningEfforts: ['low', 'high'], defaultEffort: 'high' }]
  const current = { provider: 'own', model: 'deep' }
  await llm.update({ providers: [{ id: 'own', name: 'Own', baseUrl: endpoint.baseUrl, models }], current })
  const { agent } = await root.agents.create({ meta: {} })
  const ask = async () => {
    agent.followup(message('Go'))
    await agent.whenIdle()
    return [endpoint.requests.at(-1)!.body.reasoning_effort, agent.session.request]
  }
  expect(await ask()).toEqual(['high', { ...current, reasoningEffort: 'high', isDefaultEffort: true }])
  agent.model.choose({ ...current, reasoningEffort: 'low' })
  expect(await ask()).toEqual(['low', { ...current, reasoningEffort: 'low' }])
  agent.model.choose(null)
  expect(await ask()).toEqual(['high', { ...current, reasoningEffort: 'high', isDefaultEffort: true }])
})

test('a turn is told of before its first step is prepared, and its message once the step has kept it', async () => {
  await scriptedHome({ text: ['Yes.'] }, { text: ['Yes.'] })
  const { root } = await startHost()
  const { agent } = await root.agents.create({ meta: {} })
  const told: string[] = []
  const tell = (what: string) => void told.push(what)
  root.on('session/event', (_, { type }) => (/^(turn|user)/.test(type) ? tell(type) : undefined))
  root.on('agent/pre-step', (_, next) => next().finally(() => tell('agent/pre-step')), { global: true })
  root.on('agent/inbox/claimed', () => tell('agent/inbox/claimed'), { global: true })
  for (const text of ['One', 'Two']) agent.followup(message(text))
  await agent.whenIdle()
  const turn = ['turn/start', 'agent/pre-step', 'agent/inbox/claimed', 'user/message', 'turn/end']
  expect(told).toEqual([...turn, ...turn])
})

test('work on behalf of nobody knows nothing of its caller, nor does what it starts', async () => {
  await scriptedHome()
  const { root } = await startHost()
  const caller = new AsyncLocalStorage<string>()
  const look = async () => {
    await null
    return caller.getStore()
  }
  expect(await caller.run('a tool', look)).toBe('a tool')
  expect(await caller.run('a tool', () => root.agents.withoutInitiator(look))).toBeUndefined()
})

test('whoever sets another model because one has failed goes on with that', async () => {
  const { endpoint } = await scriptedHome({ text: ['Yes.'] }, { refuse: { status: 402, message: 'No money left.' } })
  endpoint.answer(() => ({ text: ['Yes.'] }))
  const { root } = await startHost()
  await offerModels(root, endpoint.baseUrl)
  const { agent } = await root.agents.create({ meta: {} })
  const answeredBy = async (work: () => void) => {
    work()
    await agent.whenIdle().catch(() => undefined)
    return endpoint.requests.at(-1)!.body.model
  }
  await answeredBy(() => agent.followup(message('Go')))
  expect(await answeredBy(() => agent.followup(message('On')))).toBe('small')
  await offerModels(root, endpoint.baseUrl, 'big')
  expect(await answeredBy(() => agent.resume())).toBe('big')
  await offerModels(root, endpoint.baseUrl)
  expect(await answeredBy(() => agent.followup(message('More')))).toBe('big')
})

test('whoever sets another model while one keeps him waiting, and stops that one, goes on with the other', async () => {
  const { endpoint } = await scriptedHome({ text: ['Yes.'] })
  endpoint.answer(({ model }) => (model === 'big' ? { text: ['Yes.'] } : { refuse: { status: 429, message: 'Busy.' } }))
  const { root } = await startHost()
  await offerModels(root, endpoint.baseUrl)
  const { agent } = await root.agents.create({ meta: {} })
  agent.followup(message('Go'))
  await agent.whenIdle()
  agent.followup(message('On'))
  await vi.waitFor(() => expect(agent.delay).toContain('no more requests'))
  await offerModels(root, endpoint.baseUrl, 'big')
  agent.cancel({ kind: 'user' })
  await agent.whenIdle()
  agent.resume()
  await agent.whenIdle()
  expect(agent.session.request).toMatchObject({ model: 'big' })
})

test('a message joins the turn under way, or has one of its own when it comes too late', async () => {
  const { endpoint } = await scriptedHome()
  const { root } = await startHost()
  const { agent } = await root.agents.create({ meta: {} })
  const tool = { description: '', parameters: {}, output: textOutput }
  agent.ctx.tools.register(
    defineTool({
      ...tool,
      name: 'wait',
      execute: (_, { deferContext }) => {
        agent.join(message('Faster'))
        expect(agent.inbox.nextStep).toHaveLength(1)
        deferContext('It rains.')
        return 'done'
      },
    }),
  )
  agent.ctx.tools.register(
    defineTool({
      ...tool,
      name: 'leave',
      presentCall: () => ({ title: 'Leaves', kind: 'other' }),
      execute: (_, { concludeTurn }) => {
        agent.join(message('Late'))
        concludeTurn()
        return 'gone'
      },
    }),
  )
  endpoint.answer((body) => {
    if (lastWords(body) === 'Work') return { calls: [{ name: 'wait', input: {} }] }
    return lastWords(body).endsWith('Faster') ? { calls: [{ name: 'leave', input: {} }] } : { text: ['Yes.'] }
  })
  agent.join(message('Work'))
  await agent.whenIdle()
  expect(turns(agent.session.events)).toEqual(['Work It rains. Faster completed', 'Late completed'])
  expect(endpoint.requests[1]!.body.messages.slice(-3)).toMatchObject([
    { role: 'tool', content: 'done' },
    { role: 'assistant' },
    { role: 'user', content: 'It rains.\n\nFaster' },
  ])
  const calls = agent.session.events.flatMap((event) =>
    event.type === 'assistant/message' ? event.data.message.content : [],
  )
  expect(calls).toContainEqual(expect.objectContaining({ name: 'leave', card: { title: 'Leaves', kind: 'other' } }))
})

test('what waits when the user stops goes on waiting, also after a restart, until he sends another message', async () => {
  const { endpoint } = await scriptedHome()
  endpoint.answer((body) => ({ text: ['Yes.'], hang: lastWords(body) === 'Long' }))
  const { root: first } = await startHost()
  const { agent } = await first.agents.create({ meta: {} })
  const speaks = (speaker: Agent) => vi.waitFor(() => expect(speaker.partial?.content).toHaveLength(1))
  for (const text of ['Long', 'Second', 'Third']) agent.followup(message(text))
  await speaks(agent)
  agent.cancel({ kind: 'user' }, { keepInbox: true })
  await agent.whenIdle()
  expect([agent.status, agent.inbox.nextTurn.length]).toEqual(['idle', 2])
  // What nobody has written, such as a task, has its turn all the same, and brings nothing else to its own.
  const comes = async (waiting: Agent, text: string) => {
    waiting.followup(createUserMessage({ content: [{ type: 'text', text }], source: { kind: 'schedule' } }))
    await waiting.whenIdle()
    expect(waiting.inbox.nextTurn).toHaveLength(2)
  }
  await comes(agent, 'Task')
  await first.fiber.dispose()

  const { root: second } = await startHost()
  const again = await second.agents.open(agent.id)
  expect([again.status, again.inbox.nextTurn.length]).toEqual(['idle', 2])
  await comes(again, 'Next task')
  again.followup(message('A click'), { alone: true })
  await again.whenIdle()
  expect(again.inbox.nextTurn).toHaveLength(2)
  // Sent again, a message that waits goes to the end, and is not there twice.
  again.followup(again.inbox.nextTurn[0]!)
  await again.whenIdle()
  expect(turns(again.session.events)).toEqual([
    'Long aborted',
    'Task completed',
    'Next task completed',
    'A click completed',
    'Third completed',
    'Second completed',
  ])
})

test('the log has one line for what the conversation says, and the stack of what nobody expected', async () => {
  const { endpoint } = await scriptedHome({ refuse: { status: 400, message: 'Bad request: "Hello?"' } })
  const { root } = await startHost()
  const records: LogRecord[] = []
  root.logger.exporter({ export: (record) => records.push(record) })
  const { agent } = await root.agents.create({ meta: {} })
  const fails = async () => {
    agent.followup(message('Hello?'))
    await agent.whenIdle().catch(() => undefined)
    return records.at(-1)!.content.at(-1)
  }
  expect(await fails()).toBe(
    `${new URL(endpoint.baseUrl).host} answered with the status 400. If this comes again, choose another model.`,
  )
  const bug = new TypeError('undefined is not a function')
  agent.ctx.on('agent/pre-step', () => Promise.reject(bug))
  expect(await fails()).toBe(bug)
})

test('messages between an agent and its children carry what others attach', async () => {
  const { endpoint } = await scriptedHome()
  endpoint.answer(() => ({ text: ['Done.'] }))
  const { root } = await startHost()
  const { agent: parent } = await root.agents.create({ meta: {} })
  root.subagents.deliverWith('stamp', (agent) => (agent === parent ? { value: 7 } : undefined))
  const child = await root.subagents.start(parent, { title: 'sums', prompt: 'Add' })
  await vi.waitFor(() => expect(turns(parent.session.events)).toHaveLength(1))
  for (const { session } of [parent, child]) {
    const first = session.events.find((event) => event.type === 'user/message')
    expect(first?.data.source.deliveryContext).toEqual({ stamp: { value: 7 } })
  }
})
