import { expect, test } from 'vitest'
import { openConversation } from './open-conversation.ts'

test('an archived conversation comes back before it is shown, and no other is touched', async () => {
  const done: string[] = []
  const page = {
    workspaces: { list: { getSnapshot: () => ({ archivedSessionIds: ['old'] }) } },
    uiWorkspace: {
      unarchiveSession: async (id: string) => void done.push(`unarchive ${id}`),
      openSession: (id: string) => done.push(`open ${id}`),
    },
  }
  for (const id of ['old', 'new']) await openConversation(page as never, id)
  expect(done).toEqual(['unarchive old', 'open old', 'open new'])
})
