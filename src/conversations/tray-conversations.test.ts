/*
 * Checks how the parser cleans, merges, orders and refuses what a page tells of its conversations.
 */
import { expect, test } from 'vitest'
import { parseDesktopTrayConversationSnapshot } from './tray-conversations.ts'

const conversation = (sessionId: string, updatedAt: number, more = {}) => ({
  sessionId,
  title: `Title of ${sessionId}`,
  workspaceId: 'work',
  workspaceTitle: 'Work',
  updatedAt,
  ...more,
})

test('what the page tells of its conversations fits into a menu, the newest first', () => {
  // Trimmed, ' one ' and 'one' are the same id. The first entry wins, so the one with time 9 is
  // dropped and 'one' comes last with its time 1. 'two' and 'three' share time 3 and keep their
  // given order.
  const { conversations } = parseDesktopTrayConversationSnapshot({
    conversations: [
      conversation(' one ', 1, { title: ' two\r\n\twords ' }),
      conversation('two', 3, { title: '\n', workspaceTitle: 7 }),
      conversation('one', 9),
      conversation('three', 3, { title: `${'x'.repeat(159)}😀` }),
    ],
  })
  // The emoji takes two code units and only its first would fit into 160, so 159 letters remain.
  expect(conversations.map(({ sessionId, title, workspaceTitle }) => [sessionId, title, workspaceTitle])).toEqual([
    ['two', 'two', 'work'],
    ['three', 'x'.repeat(159), 'Work'],
    ['one', 'two words', 'Work'],
  ])
  const refused = [null, { conversations: Array(21).fill(conversation('one', 1)) }]
  for (const value of refused)
    expect(() => parseDesktopTrayConversationSnapshot(value)).toThrow('conversation snapshot')
  for (const entry of [null, conversation('x'.repeat(513), 1), conversation(' ', 1), conversation('one', Number.NaN)])
    expect(() => parseDesktopTrayConversationSnapshot({ conversations: [entry] })).toThrow(
      'Invalid desktop tray conversation',
    )
})
