import type { ContextMenuSource, PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { draw, hook, t } from '../model/test-page.tsx'
import { ArchiveSessionRowButton, PinSessionRowButton, registerSessionMenus } from './session-menu-items.tsx'

const actionsOf = () => {
  const done: string[] = []
  // A missing title becomes an empty array, which flat drops, so a call with only an id records
  // "pin,s" without a trailing comma.
  const action = (name: string) => (id: string, title?: string) => void done.push([name, id, title ?? []].flat().join())
  return {
    done,
    pinSession: action('pin'),
    unpinSession: action('unpin'),
    archiveSession: action('archive'),
    unarchiveSession: action('unarchive'),
    requestSessionRename: action('rename'),
    forkSession: action('fork'),
    copySessionId: action('copy'),
  }
}

test('the menu of a session offers what can be done to it now, in order', () => {
  const ctx = new Context('page') as unknown as PageContext
  const sources: ContextMenuSource[] = []
  // Read each time a source is asked for, so a right refused after registration counts from the
  // next resolve on.
  const refused = new Set<string>()
  const list = createSnapshotStore({ pinnedSessionIds: ['pinned'], archivedSessionIds: ['archived'] })
  const brought: { options: { id: string } }[] = []
  const source = (kind: string, _id: string, action: string) => createSnapshotStore(!refused.has(`${kind} ${action}`))
  ctx.provide('workspaces', { list } as never)
  ctx.provide('remoteAccess', { source } as never)
  ctx.provide('locale', { ...createSnapshotStore('en'), bind: () => t } as never)
  ctx.provide('slots', { entriesOfSlot: () => brought, subscribe: () => () => undefined } as never)
  ctx.provide('contextMenus', { register: (one: ContextMenuSource) => sources.push(one) } as never)
  const actions = actionsOf()
  registerSessionMenus(ctx, actions)
  // Sorts by order before resolving, so the expected labels test the order values and not the
  // sequence of registration.
  const items = (sessionId: string) =>
    sources
      .toSorted((one, other) => one.order - other.order)
      .flatMap((one) => one.resolve({ value: { sessionId, displayTitle: 'Plans' } }))
  const labels = (sessionId: string) => items(sessionId).map(({ label }) => label)
  const rest = ['Rename', 'Fork session', 'Copy Session ID']

  expect(labels('s')).toEqual(['Pin session', ...rest, 'Archive session'])
  expect(labels('pinned')).toEqual(['Unpin session', ...rest, 'Archive session'])
  expect(labels('archived')).toEqual([...rest, 'Unarchive session'])
  // The shortcut's command belongs to archiving only; the item that unarchives must carry none.
  expect([items('s').at(-1), items('archived').at(-1)].map((item) => item?.commandId)).toEqual([
    'session.archive',
    undefined,
  ])
  // Runs all five items of a plain session, then only the first of the pinned and the last of the
  // archived one, which gives the seven entries below.
  for (const { run } of [...items('s'), items('pinned')[0]!, items('archived').at(-1)!]) run()
  expect(actions.done).toEqual([
    'pin,s',
    'rename,s,Plans',
    'fork,s',
    'copy,s',
    'archive,s',
    'unpin,pinned',
    'unarchive,archived',
  ])

  // Each entry is the kind, a space and the action, the same key that source looks up.
  refused.add('session workspace/unpinSession').add('session session/fork').add('session workspace/archiveSession')
  expect(labels('pinned')).toEqual(['Rename', 'Copy Session ID'])
  // Unarchiving has a right of its own, so refusing to archive leaves it in place.
  expect(labels('archived').at(-1)).toBe('Unarchive session')
  // Pinning is still allowed for this session, so only the entry brought by another package can
  // take the item away.
  brought.push({ options: { id: 'pin' } })
  expect(labels('s')).toEqual(['Rename', 'Copy Session ID'])
})

test('the buttons of a row turn with the state of its session', async () => {
  const pinned = createSnapshotStore<ReadonlySet<string>>(new Set())
  const archived = createSnapshotStore<ReadonlySet<string>>(new Set())
  const actions = actionsOf()
  const props = {
    ...actions,
    sessionId: 's',
    t,
    usePinned: hook(pinned),
    useArchived: hook(archived),
    // Refuses unpinning alone, so the pin button must vanish once the session is pinned.
    useSessionAccess: (_id: string, action: string) => action !== 'workspace/unpinSession',
  } as any
  draw([<ArchiveSessionRowButton key="archive" {...props} />, <PinSessionRowButton key="pin" {...props} />])
  const buttons = () => [...document.querySelectorAll('button')].map((button) => button.getAttribute('aria-label'))
  expect(buttons()).toEqual(['Archive session', 'Pin session'])
  await page.getByRole('button', { name: 'Pin session' }).click()
  pinned.set(new Set(['s']))
  await vi.waitFor(() => expect(buttons()).toEqual(['Archive session']))
  // Emptied first, so that the archived state alone accounts for the missing pin button.
  pinned.set(new Set())
  archived.set(new Set(['s']))
  await vi.waitFor(() => expect(buttons()).toEqual(['Unarchive session']))
  await page.getByRole('button', { name: 'Unarchive session' }).click()
  expect(actions.done).toEqual(['pin,s', 'unarchive,s'])
})
