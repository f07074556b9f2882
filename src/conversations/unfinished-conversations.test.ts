import type { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { describeUnfinished } from './unfinished-conversations.ts'

const agent = (
  title: string | null,
  status: string,
  { kind = 'user', unsaved }: { kind?: string; unsaved?: string },
) => ({
  status,
  session: { info: { title }, unsaved, events: [{ type: 'user/message', data: { source: { kind } } }] },
})

test('whoever quits hears what is not on the disk yet, and which answers of theirs break off', () => {
  const agents = [
    agent('Tea', 'idle', { unsaved: 'The disk is full.' }),
    agent(null, 'running', {}),
    agent('Done', 'idle', {}),
    agent('Of a task', 'running', { kind: 'desktop-automations' }),
  ]
  const host = { get: () => ({ list: () => agents }) } as unknown as Context
  expect(describeUnfinished(host, 'en')).toEqual([
    '“Tea”: the last messages are not on disk yet. The disk is full.',
    '“New conversation”: an answer is being written.',
  ])
  expect(describeUnfinished(host, 'zh')[0]).toBe('“Tea”：最近的消息尚未写入磁盘。磁盘已满。')
})
