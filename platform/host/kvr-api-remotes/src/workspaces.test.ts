/*
 * Runs `createWorkspaces` against a fake page whose remote answers calls at once, while the list
 * changes only when a test calls the captured `tell`. This holds the answer to a creation apart
 * from the update that lists the workspace. Each test builds its own page, so no list state passes
 * between them.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type { WorkspaceListUpdate } from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { createWorkspaces } from './workspaces.ts'

const item = { workspaceId: 'w', path: '/work', title: 'work', createdAt: '', sessionIds: [] }
const activity = [{ kind: 'turn' }]

/** A page that hears of its workspaces only when the test says so. */
function startPage() {
  const page = new Context('page') as unknown as PageContext
  let tell!: (update: WorkspaceListUpdate) => void
  page.provide('remote', {
    $watch: (_name: string, _stream: string, _args: unknown[], listener: typeof tell) => {
      tell = listener
      return () => undefined
    },
    workspaces: {
      create: async () => ({ ok: true, value: item }),
      archiveSession: async (_id: string, { stopActivity = false } = {}) =>
        stopActivity ? { ok: true } : { ok: false, error: { code: 'workspace/session-active', details: { activity } } },
    },
  } as unknown as PageContext['remote'])
  const { workspaces } = createWorkspaces(page)
  // `tell` is handed out by value, so the `$watch` call has to have happened inside
  // `createWorkspaces`; a later one would leave it undefined here.
  return { workspaces, tell }
}

test('a new workspace is in the list, and everybody has heard of it, before its creation settles', async () => {
  const { workspaces, tell } = startPage()
  const order: string[] = []
  workspaces.list.subscribe(() => order.push(`list of ${workspaces.list.getSnapshot().items.length}`))
  const created = workspaces.create({ path: '/work' }).then(() => order.push('created'))
  // The empty list must leave the creation pending; only the second update ends it. The wait
  // before each lets the promise steps of `create` run.
  for (const items of [[], [item]]) {
    await new Promise(setImmediate)
    tell({ items, pinnedSessionIds: [], archivedSessionIds: [] })
  }
  await created
  expect(order).toEqual(['list of 0', 'list of 1', 'created'])
  // An attached session moves to the front without a duplicate: a, then b a, then a b.
  for (const sessionId of ['a', 'b', 'a']) tell({ attached: { workspaceId: 'w', sessionId } })
  expect(workspaces.list.getSnapshot().items).toEqual([{ ...item, sessionIds: ['a', 'b'] }])
})

test('a session that works is archived only by whoever stops it', async () => {
  const { workspaces } = startPage()
  await expect(workspaces.archiveSession('a')).rejects.toMatchObject({
    name: 'WorkspaceArchiveError',
    rpcError: { code: 'workspace/session-active', details: { activity } },
  })
  await workspaces.archiveSession('a', { stopActivity: true })
})
