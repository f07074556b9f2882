/*
 * Tests createWorkspaceAvailability with real snapshot stores and a fake request whose answers are
 * held back until a test releases them. Holding them back lets a test change the lists, ask for a
 * single folder or dispose the instance while a check is under way. The answer helper builds its
 * reply from the list and the host's folders as they are at that moment, not as they were when the
 * request was sent.
 */
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createWorkspaceAvailability } from './workspace-availability.ts'

interface Listed {
  workspaceId: string
  path: string
  sessionIds: string[]
}

const CHECKING = '正在检查目录，暂不可使用'
const MISSING = '目录不存在，不可使用'
const UNAVAILABLE = '目录无法访问或检测失败，不可使用'

/** A page with these workspaces, and a host whose answers wait until `answer` is called. */
function start(...items: Listed[]) {
  const workspaces = createSnapshotStore({ items })
  const sessions = createSnapshotStore<{ ids: string[]; byId: Record<string, object> }>({ ids: [], byId: {} })
  // Requests in the order in which they were sent, each with its parsed body and the means to
  // settle it.
  const waiting: { wish: any; settle: (answer: Response | Promise<never>) => void }[] = []
  const request = vi.fn((_path: unknown, { body }: RequestInit = {}) => {
    const { promise, resolve } = Promise.withResolvers<Response>()
    waiting.push({ wish: JSON.parse(String(body)), settle: resolve })
    return promise
  })
  // Only the folders given at the start are known to the host. One added to the list later has no
  // status until the test sets it.
  const host = { folders: Object.fromEntries(items.map(({ path }) => [path, 'available'])) }
  const answer = async () => {
    await vi.waitFor(() => expect(waiting).not.toHaveLength(0))
    const { wish, settle } = waiting.shift()!
    const all = workspaces.getSnapshot().items
    const meant = wish.workspaceId ? all.filter(({ workspaceId }) => workspaceId === wish.workspaceId) : all
    // A folder without a status is left out of the reply, as if the host had not mentioned it.
    const directories = meant.flatMap(({ workspaceId, path }) =>
      host.folders[path] ? { workspaceId, path, status: host.folders[path] } : [],
    )
    settle(new Response(JSON.stringify({ directories })))
    return wish.action
  }
  const availability = createWorkspaceAvailability(
    { list: sessions } as never,
    { list: workspaces } as never,
    request as never,
  )
  onTestFinished(() => availability.dispose())
  const seen = () => Object.fromEntries([...availability.getSnapshot()].map(([id, { status }]) => [id, status]))
  return { availability, workspaces, sessions, waiting, host, answer, seen }
}

const a = { workspaceId: 'a', path: '/a', sessionIds: ['one'] }
const b = { workspaceId: 'b', path: '/b', sessionIds: ['two'] }

test('every folder is looked at, again when the list changes, and what came meanwhile waits for its turn', async () => {
  const { availability, workspaces, sessions, waiting, host, answer, seen } = start(a)
  const told = vi.fn()
  window.addEventListener('velquarin:workspace-availability', told)
  onTestFinished(() => window.removeEventListener('velquarin:workspace-availability', told))
  const [first] = waiting
  expect(first!.wish).toEqual({ action: 'check-directories' })
  workspaces.set({ items: [a, b] })
  // The changed list sends no second request while the first is out; the next check starts when
  // that one ends.
  expect(waiting).toHaveLength(1)
  await answer()
  // Workspace b is listed by now, but the host has said nothing of it, so it has no entry yet.
  await vi.waitFor(() => expect(seen()).toEqual({ a: 'available' }))
  host.folders['/b'] = 'missing'
  await answer()
  await vi.waitFor(() => expect(seen()).toEqual({ a: 'available', b: 'missing' }))
  // One event for each of the two checks. The events of the creation itself came before this
  // listener was added.
  expect(told).toHaveBeenCalledTimes(2)
  expect(availability.getSnapshot().get('b')!.reason).toBe(MISSING)

  // A title is nothing to look for; another conversation in the main view is.
  const rows = { one: { retainedBy: {} } }
  // Neither the folders nor the conversation in the main view differ from before, so no request
  // goes out.
  sessions.set({ ids: ['one'], byId: rows })
  expect(waiting).toHaveLength(0)
  sessions.set({ ids: ['one'], byId: { one: { retainedBy: { mainView: 1 } } } })
  // The request was sent synchronously by the change above, so it can be taken without waiting. A
  // failed bulk check marks every listed workspace as unavailable.
  waiting.shift()!.settle(new Response('', { status: 500 }))
  await vi.waitFor(() => expect(seen()).toEqual({ a: 'unavailable', b: 'unavailable' }))
  // Focus asks again although nothing in the lists has changed.
  window.dispatchEvent(new Event('focus'))
  await answer()
  await vi.waitFor(() => expect(seen()).toEqual({ a: 'available', b: 'missing' }))
})

test('a caller who needs a folder waits for the answer of now', async () => {
  const { availability, workspaces, host, waiting, answer, seen } = start(a)
  const wanted = availability.ensure('a')
  workspaces.set({ items: [a, b] })
  // The look under way, the one at the new list, and then the folder itself.
  expect([await answer(), await answer(), await answer()]).toEqual([
    'check-directories',
    'check-directories',
    'check-directory',
  ])
  await wanted
  // The store still says available; ensure has to ask the host again to notice this.
  host.folders['/a'] = 'missing'
  const refused = availability.ensure('a')
  // The expectation is attached before the answer is released, so that the rejection finds a
  // handler.
  const gone = expect(refused).rejects.toThrow(MISSING)
  await answer()
  await gone
  expect(seen()).toEqual({ a: 'missing' })

  // Both requests will fail. Workspace b is in the list and so counts as unavailable, while c is
  // in no list and gets the text for an unknown workspace.
  const unknown = [
    expect(availability.ensure('b')).rejects.toThrow(UNAVAILABLE),
    expect(availability.ensure('c')).rejects.toThrow('工作区不存在，不可使用'),
  ]
  for (const { settle } of await vi.waitFor(() => {
    expect(waiting).toHaveLength(2)
    return waiting.splice(0)
  }))
    settle(Promise.reject(new Error('no host')))
  await Promise.all(unknown)
})

test('a conversation is told of the folder in which it works', async () => {
  const { availability, sessions, host, answer, seen } = start(a, b)
  const row = (more: object = {}) => ({ retainedBy: {}, projectionValues: {}, ...more })
  sessions.set({
    ids: [],
    byId: {
      one: row(),
      two: row({ cwd: '/a' }),
      moved: row({ cwd: '/a', projectionValues: { workingDirectory: '/b' } }),
      elsewhere: row({ cwd: '/a/' }),
      helper: row({ cwd: '/a', origin: 'subagent' }),
    },
  })
  const reasons = () =>
    ['one', 'two', 'moved', 'elsewhere', 'helper', 'none'].map((id) => availability.sessionReason(id))
  // Session one has no folder and is found through the session ids of a. Two works in /a although
  // b lists it, and moved follows its workingDirectory to /b. Elsewhere has /a/, which is not
  // exactly /a; helper is a subagent; none has no row.
  expect(reasons()).toEqual([CHECKING, CHECKING, CHECKING, undefined, undefined, undefined])
  host.folders['/b'] = 'missing'
  await answer()
  await vi.waitFor(() => expect(seen()).toEqual({ a: 'available', b: 'missing' }))
  // An available folder gives no reason, just like a conversation that belongs to no workspace.
  expect(reasons()).toEqual([undefined, undefined, MISSING, undefined, undefined, undefined])
  expect(availability.forSession('two')).toEqual({ workspaceId: 'a', path: '/a', status: 'available' })
})

test('one that has ended leaves the page to the next, and tells nothing more', async () => {
  const old = start(a)
  // Created while the first is still published, so the first must later withdraw without taking
  // this one away.
  const next = start(b)
  const told = vi.fn()
  old.availability.subscribe(told)
  old.availability.dispose()
  expect(globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__).toBe(next.availability)
  // The answer to a check that began before the disposal arrives after it and must not be
  // published.
  await old.answer()
  await old.availability.refresh()
  expect([told.mock.calls, old.waiting]).toEqual([[], []])
  next.availability.dispose()
  // The second had remembered the first as the value before it. As the first has been withdrawn,
  // it must not come back here.
  expect(globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__).toBeUndefined()
})
