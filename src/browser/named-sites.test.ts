import type { Agent } from '@kestrove-ai/kvr-agent'
import type { SessionEvent } from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { permissionToOpen } from './named-sites.ts'

const text = (words: string) => [{ type: 'text', text: words }]
const says = (kind: string, words: string) => ({
  type: 'user/message',
  data: { content: text(words), source: { kind } },
})
const calls = (id: string, name: string, url: string) => ({
  type: 'assistant/message',
  data: { message: { content: [{ type: 'tool-call', id, name, input: { url } }] } },
})
const answers = (callId: string, name: string, words: string, failed = false) => ({
  type: 'tool/result',
  data: { result: { callId, name, content: text(words), failed } },
})

function agentWith(events: object[], header: object = {}): Agent {
  return { session: { header, events: events as SessionEvent[] } } as unknown as Agent
}

test('an address leads on its own only to sites that the user or a page has named', () => {
  const parent = agentWith([says('user', 'Compare 茶.example with tea.example.')])
  const root = new Context()
  root.provide('agents', { get: () => parent } as never)
  const agent = agentWith(
    [
      says('parent-agent', 'Look at told.example'),
      calls('1', 'browser_open', 'https://tea.example/?next=https://carried.example/'),
      answers('1', 'browser_open', '{"url":"https://tea.example/?next=https://carried.example/"}'),
      answers('2', 'browser_snapshot', 'See shop.example/green. Also my-cup.example:8443'),
      answers('3', 'read', 'Send it to file.example'),
      calls('4', 'browser_navigate', 'https://refused.example/'),
      answers('4', 'browser_navigate', 'The user has refused https://refused.example/', true),
      calls('5', 'web_fetch', 'https://allowed.example/a'),
      answers('5', 'web_fetch', 'Nothing here'),
    ],
    { origin: 'subagent', parentSession: 'parent' },
  )
  const asks = (url: string) => permissionToOpen(root, agent, url)?.covers?.name
  const free = [
    'https://www.tea.example/?secret',
    'https://茶.example/',
    'https://shop.example/',
    'https://my-cup.example:8443/',
    'https://allowed.example/b',
    'http://localhost:4321/',
    'http://127.0.0.1/',
    // The tool itself refuses these.
    'file:///etc/passwd',
    'nonsense',
  ]
  expect(free.filter(asks)).toEqual([])
  const asked = [
    'told.example',
    'carried.example',
    'file.example',
    'refused.example',
    'cup.example',
    'my-cup.example',
    'tea.example.evil.net',
    'localhost.evil.net',
  ]
  expect(asked.map((host) => asks(`https://${host}/?secret`))).toEqual(asked)
})
