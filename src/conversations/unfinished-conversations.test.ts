import type { UserMessage } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { describeUnfinished } from './unfinished-conversations.ts'

/**
 * Builds just those parts of an agent that `describeUnfinished` reads. The title is the id as
 * well, so `of` names a parent by its title.
 */
const agent = (
  title: string | null,
  status: string,
  { kinds = ['user'], unsaved, of }: { kinds?: string[]; unsaved?: string; of?: string },
) => ({
  id: title,
  status,
  session: {
    header: of ? { origin: 'subagent', parentSession: of } : {},
    info: { title },
    unsaved,
    events: kinds.map((kind) => ({ type: 'user/message', data: { source: { kind } } })),
  },
})

test('whoever quits hears what is not on the disk yet, and which answers of theirs break off', () => {
  // 'With a tool' ends with a tool-context message, which is skipped in favour of the user's
  // before it. 'Which port?' is running too, but has a pending question and so counts as waiting,
  // not answering.
  const agents = [
    agent('Tea', 'idle', { unsaved: 'The disk is full.' }),
    agent(null, 'running', {}),
    agent('Done', 'idle', {}),
    agent('Of a task', 'running', { kinds: ['desktop-automations'] }),
    agent('With a tool', 'running', { kinds: ['user', 'tool-context'] }),
    agent('Which port?', 'running', {}),
    agent('Shared out', 'idle', {}),
    agent('Half', 'running', { kinds: ['parent-agent'], of: 'Shared out' }),
    agent('Other half', 'running', { kinds: ['parent-agent'], of: 'Shared out' }),
    agent('Away', 'idle', { unsaved: 'Its file cannot be written (EIO).' }),
  ]
  const services: Record<string, object> = {
    agents: { list: () => agents },
    userRequests: { pending: (id: string) => (id === 'Which port?' ? [{ kind: 'question' }] : []) },
  }
  const isOfTask = ({ source }: UserMessage) => source.kind === 'desktop-automations'
  const host = { get: (name: string) => services[name] } as unknown as Context
  // 'Shared out' is idle itself. Its two running halves both count for the parent's id, which
  // gives one sentence for the parent and none for the halves.
  expect(describeUnfinished(host, 'en', isOfTask)).toEqual([
    '“Tea”: the last messages are not on disk yet. The disk is full.',
    '“New conversation”: an answer is being written.',
    '“With a tool”: an answer is being written.',
    '“Shared out”: an answer is being written.',
    '“Away”: the last messages are not on disk yet. Its file cannot be written (EIO).',
  ])
  // The reason is translated along with the sentence: a known one by lookup, the one about the
  // file by a pattern that keeps the code in brackets.
  const inChinese = describeUnfinished(host, 'zh', isOfTask)
  expect(inChinese[0]).toBe('“Tea”：最近的消息尚未写入磁盘。磁盘已满。')
  expect(inChinese.at(-1)).toBe('“Away”：最近的消息尚未写入磁盘。无法写入其文件（EIO）。')
})
