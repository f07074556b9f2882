/*
 * Drives two conversations, a and b, through hand-made sessions, composers and uploads, and reads
 * from `retained` which of them are held open after each step.
 */
import type { SessionBinding } from '@kestrove-ai/kvr-api-remotes/client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { expect, test, vi } from 'vitest'
import { retainComposerAttachmentDrafts } from './composer-attachment-drafts.ts'
import { testComposer } from './test-composer.ts'

test('a conversation stays open exactly as long as its next message carries something', async () => {
  const composers = { a: testComposer(), b: testComposer() }
  const bindings: Record<string, SessionBinding | undefined> = {}
  const removed = new Set<string>()
  for (const id of ['a', 'b']) {
    const session = { getSnapshot: () => ({ removed: removed.has(id) }) }
    bindings[id] = { sessionId: id, session, scope: id } as unknown as SessionBinding
  }
  const list = createSnapshotStore({ ids: ['a', 'b'] }) as any
  const touch = () => list.set({ ids: ['a', 'b'] })
  const retained: string[] = []
  const sessions = {
    list,
    binding: (id: string) => bindings[id],
    retain(id: string, { source }: { source: string }) {
      expect(source).toBe('desktopAttachmentDraft')
      retained.push(id)
      // Retaining changes the list while a scan may be going through it, which must not start a
      // scan within the scan.
      touch()
      const release = () => void retained.splice(retained.indexOf(id), 1)
      // A failed loading must neither end the hold nor surface as an unhandled rejection.
      return { sessionId: id, ready: Promise.reject(new Error('unreadable')), release }
    },
  }
  const uploads = createSnapshotStore(new Map())
  const drafts = new Set(['one', 'two'])
  const dispose = retainComposerAttachmentDrafts(sessions as never, {
    input: (scope) => composers[scope as unknown as 'a'].input,
    resolveDraftAttachments: (ids) => ids.filter((id) => drafts.has(id)).map((id) => ({ id })) as never,
    fileUploads: uploads,
  })
  const holds = (...ids: string[]) => vi.waitFor(() => expect(retained).toEqual(ids))
  await holds()

  composers.a.change({ attachmentIds: ['one'] })
  await holds('a')
  // Taken out of the composer, and still on its way.
  composers.a.change({ attachmentIds: [] })
  // Gives the queued pass its turn; 'one' still resolves, so a keeps its hold.
  await Promise.resolve()
  await holds('a')
  // Now b owns the id, and a, which only remembered it, lets go.
  composers.b.change({ attachmentIds: ['one'] })
  await holds('b')
  // Nobody hears of this deletion by itself; the new upload map sets off the pass that notices it.
  drafts.delete('one')
  uploads.set(new Map())
  await holds()

  composers.a.change({ attachmentIds: ['two'] })
  await holds('a')
  removed.add('a')
  touch()
  await holds()
  composers.b.change({ attachmentIds: ['two'] })
  await holds('b')
  // Disposing releases at once, without waiting for a microtask.
  dispose()
  expect(retained).toEqual([])
})
