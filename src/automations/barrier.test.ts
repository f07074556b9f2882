import type { Agent } from '@kestrove-ai/kvr-agent'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { UserMessage } from '@kestrove-ai/kvr-session'
import { defineTool, textOutput } from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { scriptedHome, startHost } from '../../platform/host/kvr-agent/src/scripted-host.ts'
import type { Reply } from '../../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { AutomationGate } from './gate.ts'
import { protectAutomationExecution } from './protection.ts'

const OUTDATED = '账号状态变化，本次排队任务已撤回；当前登录上下文就绪后将按原计划继续。'

const say = (text: string, source: UserMessage['source'] = { kind: 'user' }) =>
  createUserMessage({ content: [{ type: 'text', text }], source })

async function openGate() {
  const identity = { accountId: 'mei', tenantId: 'tea' }
  const gate = new AutomationGate(() => identity, { read: async () => undefined, write: async () => undefined })
  await gate.ready
  return {
    gate,
    changeTenant() {
      identity.tenantId += '-house'
      gate.refresh()
    },
    /** A task's message under the approval of this moment. */
    task: (text: string) =>
      say(text, { kind: 'desktop-automations', runId: 'run', executionApproval: gate.snapshot().revision }),
  }
}

/** A host with one conversation, behind a gate. */
async function start(...replies: Reply[]) {
  const { endpoint } = await scriptedHome(...replies)
  const { root } = await startHost()
  const opened = await openGate()
  const release = await protectAutomationExecution(root, opened.gate)
  const { agent } = await root.agents.create({ meta: {} })
  return { ...opened, endpoint, root, release, agent, rejected: rejectionsOf(root) }
}

function rejectionsOf(root: Context) {
  const reasons: string[] = []
  root.on('desktop/automation-rejected', ({ reason }) => reasons.push(reason))
  return reasons
}

/** What the turns of the conversation took, and how each ended. */
function story({ session }: Agent) {
  return session.events.flatMap(({ type, data }) => {
    if (type === 'user/message') return data.content.map((part) => (part.type === 'text' ? part.text : part.type))
    if (type !== 'turn/end') return []
    return data.reason.kind === 'error' ? data.reason.error.message : data.reason.kind
  })
}

test('a task runs under its approval only, and its user whenever he likes', async () => {
  const { agent, task, changeTenant, gate, rejected } = await start(
    { text: ['Done.'] },
    { hang: true },
    { text: ['Yes.'] },
  )
  agent.followup(task('Water the plants'))
  await agent.whenIdle()
  const outdated = task('Water them again')
  changeTenant()
  await vi.waitFor(() => expect(gate.isOpen()).toBe(true))
  agent.followup(outdated)
  await agent.whenIdle()

  agent.followup(task('Feed the cat'))
  agent.followup(task('Feed the dog'))
  agent.followup(say('Am I heard?'))
  await vi.waitFor(() => expect(agent.inbox.nextTurn).toHaveLength(2))
  await vi.waitFor(() => expect(story(agent)).toContain('Feed the cat'))
  changeTenant()
  await agent.whenIdle()
  expect(story(agent)).toEqual([
    'Water the plants',
    'completed',
    'aborted',
    'Feed the cat',
    '任务执行账号状态已变化，本次执行已停止。',
    'Am I heard?',
    'completed',
  ])
  expect(rejected).toEqual([OUTDATED, OUTDATED])
})

test('a tool of a task ends with the approval, and no question to the model follows', async () => {
  const { root, agent, task, changeTenant, endpoint } = await start({ calls: [{ name: 'wait', input: {} }] })
  const wait = (_input: unknown, { signal }: { signal: AbortSignal }) => {
    const ended = new Promise<string>((_resolve, reject) =>
      signal.addEventListener('abort', () => reject(signal.reason)),
    )
    changeTenant()
    return ended
  }
  root.tools.register(defineTool({ name: 'wait', description: '', parameters: {}, output: textOutput, execute: wait }))
  agent.followup(task('Wait'))
  await expect(agent.whenIdle()).rejects.toThrow('任务执行账号已变化，本次执行已停止。')
  const result = agent.session.events.find(({ type }) => type === 'tool/result')
  expect(JSON.stringify(result)).toContain('任务执行账号状态已变化，本次执行已停止。')
  expect(endpoint.requests).toHaveLength(1)
})

test('an outdated report ends no task that it joins, and no task plans another', async () => {
  const calls = [{ name: 'automation_create', input: {} }]
  const { root, agent, task, changeTenant, gate, rejected } = await start({ calls }, { calls }, { text: ['Done.'] })
  const outdated = task('An old report')
  changeTenant()
  await vi.waitFor(() => expect(gate.isOpen()).toBe(true))
  const create = vi.fn(() => 'Planned.')
  root.tools.register(
    defineTool({ name: 'automation_create', description: '', parameters: {}, output: textOutput, execute: create }),
  )
  root.on('session/event', (_session, { type }) => void (type === 'assistant/message' && agent.join(outdated)), {
    global: true,
  })
  agent.followup(task('Water the plants'))
  await agent.whenIdle()
  expect(story(agent).slice(0, 2)).toEqual(['Water the plants', 'completed'])
  expect(rejected[0]).toBe(OUTDATED)
  expect(create).not.toHaveBeenCalled()
})

test('in a conversation that both use, the user and a task have turns of their own', async () => {
  const calls = [{ name: 'pause', input: {} }]
  const replies = [{ calls }, { text: ['1'] }, { calls }, { text: ['2'] }, { text: ['3'] }]
  const { root, agent, task, rejected } = await start(...replies)
  const joining = [task('A report'), say('By the way')]
  const pause = () => {
    agent.join(joining.shift()!)
    return 'Go on.'
  }
  root.tools.register(
    defineTool({ name: 'pause', description: '', parameters: {}, output: textOutput, execute: pause }),
  )
  agent.followup(say('Look around'))
  await agent.whenIdle()
  expect(story(agent)).toEqual(['Look around', 'completed', 'A report', 'completed', 'By the way', 'completed'])

  const messages = [task('A report'), say('Hello')]
  const step = { agent, messages, signal: new AbortController().signal }
  await agent.ctx.waterfall('agent/pre-step', step, async () => ({ kind: 'continue' }))
  expect(messages).toMatchObject([{ source: { kind: 'user' } }])
  expect(rejected).toEqual(['该轮包含手动输入，本次自动任务已撤回，手动输入将继续执行。'])
})

test('a run that waited when the host stopped never begins', async () => {
  const first = await start({ hang: true })
  first.agent.followup(say('A long story'))
  first.agent.followup(first.task('Water the plants'))
  await vi.waitFor(() => expect(first.endpoint.requests).toHaveLength(1))
  await first.root.fiber.dispose()

  const { root } = await startHost()
  const { gate } = await openGate()
  await protectAutomationExecution(root, gate)
  const rejected = rejectionsOf(root)
  const agent = await root.agents.open(first.agent.id)
  await agent.whenIdle()
  expect(rejected).toEqual(['上次 Desktop 执行已中断，恢复时撤回旧排队输入；不会重新执行。'])
  expect(story(agent)).toEqual(['A long story', 'aborted'])
})

test('what a task has started reports under its approval, and to nobody once the desktop is gone', async () => {
  const { root, agent, task, gate, release, rejected, endpoint } = await start()
  const speaking = Promise.withResolvers<string>()
  endpoint.answer(({ messages }) => {
    const last = JSON.stringify(messages.at(-1))
    if (last.includes('Ask somebody'))
      return { calls: [{ name: 'subagent', input: { title: 'Help', prompt: 'Think' } }] }
    return { text: [last.includes('Think') ? speaking.promise : 'Fine.'] }
  })
  agent.followup(task('Ask somebody'))
  await agent.whenIdle()
  const child = root.agents.list().find(({ id }) => id !== agent.id)!
  const [asked] = child.session.events.filter((event) => event.type === 'user/message')
  const { revision } = gate.snapshot()
  expect(asked?.data.source.deliveryContext).toEqual({ desktopAutomation: { executionApproval: revision } })

  release()
  speaking.resolve('A thought.')
  await vi.waitFor(() => expect(rejected).toEqual([OUTDATED]))
  expect(story(child)).toEqual(['Think', '自动化执行保护已变化，任务已暂停。'])
  // The next desktop finds the barrier in place.
  await protectAutomationExecution(root, gate)
  agent.followup(task('Ask nobody'))
  await agent.whenIdle()
  expect(story(agent).slice(-2)).toEqual(['Ask nobody', 'completed'])
})
