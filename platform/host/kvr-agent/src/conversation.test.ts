import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import * as credentials from '@kestrove-ai/kvr-credentials'
import * as llm from '@kestrove-ai/kvr-llm'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { SessionEvent } from '@kestrove-ai/kvr-session'
import * as sessions from '@kestrove-ai/kvr-session'
import * as persistence from '@kestrove-ai/kvr-session-persistence-jsonl'
import subprocess from '@kestrove-ai/kvr-subprocess-local'
import * as tools from '@kestrove-ai/kvr-tools'
import * as workspaces from '@kestrove-ai/kvr-workspace'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Reply } from '../../kvr-llm/src/scripted-endpoint.ts'
import { scriptedEndpoint } from '../../kvr-llm/src/scripted-endpoint.ts'
import type { Agent } from './index.ts'
import * as agents from './index.ts'

let home: string
let release: (() => unknown)[]

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'agent-'))
  vi.stubEnv('KVR_HOME', path.join(home, 'kvr'))
  release = [() => rmSync(home, { recursive: true }), () => vi.unstubAllEnvs()]
})
afterEach(async () => {
  for (const step of release.reverse()) await step()
})

async function startEndpoint(...replies: Reply[]) {
  const endpoint = await scriptedEndpoint(...replies)
  release.push(endpoint.close)
  vi.stubEnv('KVR_LLM_BASE_URL', endpoint.baseUrl)
  vi.stubEnv('KVR_LLM_MODEL', 'scripted')
  vi.stubEnv('KVR_LLM_API_KEY', 'secret-key')
  return endpoint
}

async function startHost(): Promise<Context> {
  const root = new Context()
  root.provide('agentPresets', { mount: async () => undefined } as never)
  for (const plugin of [credentials, subprocess, llm, tools, persistence, sessions, workspaces, agents]) {
    await root.plugin(plugin as never)
  }
  release.push(() => root.fiber.dispose())
  return root
}

function say(agent: Agent, text: string) {
  const message = createUserMessage({ content: [{ type: 'text', text }], source: { kind: 'user' } })
  agent.followup(message)
  return message
}

/** The log in short: types, and what was said. */
function story(events: readonly SessionEvent[]): string[] {
  return events.map((event) => {
    switch (event.type) {
      case 'user/message':
        return `user: ${event.data.content.map((part) => part.type === 'text' && part.text).join()}`
      case 'assistant/message':
        return `assistant: ${event.data.message.content.map((part) => ('text' in part ? part.text : part.name)).join()}`
      case 'tool/result':
        return `${event.data.result.failed ? 'failed' : 'result'}: ${event.data.result.text}`
      case 'turn/end':
        return event.data.reason.kind === 'error' ? `error: ${event.data.reason.error.message}` : event.data.reason.kind
      default:
        return event.type
    }
  })
}

test('an agent works with its tools until it has an answer', async () => {
  writeFileSync(path.join(home, 'notes.txt'), 'the plan\n')
  const endpoint = await startEndpoint(
    { text: ['I look.'], calls: [{ name: 'read', input: { path: 'notes.txt' } }] },
    {
      calls: [
        { name: 'bash', input: { command: 'echo more >> notes.txt; exit 3' } },
        { name: 'fly', input: {} },
      ],
    },
    { reasoning: 'So be it.', text: ['It is ', 'a plan.'] },
  )
  const root = await startHost()
  const agent = await root.agents.create({ cwd: home })
  const claimed: string[] = []
  root.on('agent/inbox/claimed', ({ turn }) => claimed.push(turn), { global: true })

  say(agent, 'What do my notes say?')
  expect(agent.status).toBe('running')
  await agent.whenIdle()
  expect(agent.status).toBe('idle')

  expect(story(agent.session.events)).toEqual([
    'turn/start',
    'user: What do my notes say?',
    'session/title',
    'assistant: I look.,read',
    'result: the plan\n',
    'assistant: bash,fly',
    'result: [Failed with exit code 3.]',
    'failed: There is no tool named fly.',
    'assistant: So be it.,It is a plan.',
    'completed',
  ])
  expect(readFileSync(path.join(home, 'notes.txt'), 'utf8')).toBe('the plan\nmore\n')
  expect(agent.session.info.title).toBe('What do my notes say?')
  expect(claimed).toEqual([(agent.session.events[0] as any).data.turn])

  const { body, authorization } = endpoint.requests.at(-1)!
  expect(authorization).toBe('Bearer secret-key')
  expect(body.messages[0].content).toContain(home)
  expect(body.messages.slice(1).map((message: any) => message.role)).toEqual([
    'user',
    'assistant',
    'tool',
    'assistant',
    'tool',
    'tool',
  ])
  expect(body.tools.find((tool: any) => tool.function.name === 'read').function.parameters.required).toEqual(['path'])
})

test('a stop keeps what was said, and the next message has its own turn', async () => {
  await startEndpoint({ text: ['A long '], hang: true }, { text: ['Yes.'] })
  const root = await startHost()
  const agent = await root.agents.create({})
  const reasons: unknown[] = []
  root.on(
    'agent/pre-step',
    ({ signal }, next) => {
      signal.addEventListener('abort', () => reasons.push(signal.reason))
      return next()
    },
    { global: true },
  )
  const speaking = new Promise<void>((resolve) => root.on('agent/partial', () => resolve()))

  say(agent, 'Tell me a story.')
  say(agent, 'Another thing?')
  const third = say(agent, 'Never mind.')
  await speaking
  expect(agent.inbox.nextTurn).toHaveLength(2)
  expect(agent.inbox.remove(third.id)).toBe(true)
  agent.cancel({ kind: 'user' })
  await agent.whenIdle()

  expect(reasons).toEqual([{ kind: 'user' }])
  expect(story(agent.session.events).filter((line) => line !== 'session/title')).toEqual([
    'turn/start',
    'user: Tell me a story.',
    'assistant: A long ',
    'aborted',
    'turn/start',
    'user: Another thing?',
    'assistant: Yes.',
    'completed',
  ])
})

test('a failed turn says why, and the conversation goes on after a restart', async () => {
  const endpoint = await startEndpoint({ refuse: { status: 401, message: 'bad key secret-key' } })
  const first = await startHost()
  const agent = await first.agents.create({ cwd: home })
  say(agent, 'Hello?')
  await expect(agent.whenIdle()).rejects.toThrow('refused the key: bad key ***.')
  endpoint.reply({ text: ['Wait'], hang: true })
  const speaking = new Promise<void>((resolve) => first.on('agent/partial', () => resolve()))
  say(agent, 'And now?')
  await speaking
  await first.fiber.dispose()

  endpoint.reply({ text: ['Here I am.'] })
  const second = await startHost()
  expect(await second.sessions.list()).toMatchObject([{ title: 'Hello?', blank: false, header: { cwd: home } }])
  const again = await second.agents.open(agent.id)
  say(again, 'Still there?')
  await again.whenIdle()
  expect(story(again.session.events).slice(-8)).toEqual([
    'turn/start',
    'user: And now?',
    'assistant: Wait',
    'aborted',
    'turn/start',
    'user: Still there?',
    'assistant: Here I am.',
    'completed',
  ])
  expect(endpoint.requests.at(-1)!.body.messages.slice(1)).toEqual([
    { role: 'user', content: 'Hello?\n\nAnd now?' },
    { role: 'assistant', content: 'Wait' },
    { role: 'user', content: 'Still there?' },
  ])
})
