/*
 * Checks the context menu of a workspace through its registered sources, without rendering
 * anything. `menu()` builds a context of stubs with just what the registration reads. The tests
 * then change rights or the state of the desktop and look at the items and calls that follow.
 */
import type { ContextMenuSource, PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, expect, test, vi } from 'vitest'
import { workspace } from '../model/test-lists.ts'
import type { WorkspaceDirectoryAvailability } from '../model/workspace-folders-contract.ts'
import { registerWorkspaceMenu } from './workspace-menu.ts'

// The body and the global outlive a test, so the desktop of one would otherwise show up in the
// next.
afterEach(() => {
  delete document.body.dataset.kvrDesktopMode
  globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__ = undefined
})

/**
 * `items()` resolves the sources anew at each call. Items kept from an earlier call stand for a
 * menu that was open before something changed.
 */
function menu() {
  const ctx = new Context('page') as unknown as PageContext
  const sources: ContextMenuSource[] = []
  const rights = new Map<string, ReturnType<typeof createSnapshotStore<boolean>>>()
  const source = (_kind: string, _id: string, action: string) => {
    // There is one store per action, allowed at first. The same one must come back each time, so
    // that a test which sets it reaches the code that reads it later.
    const right = rights.get(action) ?? createSnapshotStore(true)
    rights.set(action, right)
    return right
  }
  ctx.provide('workspaces', { list: createSnapshotStore({ items: [workspace('w')] }) } as never)
  ctx.provide('remoteAccess', { source } as never)
  ctx.provide('locale', { bind: () => (key: string) => key } as never)
  ctx.provide('contextMenus', { register: (one: ContextMenuSource) => sources.push(one) } as never)
  const request = vi.fn()
  registerWorkspaceMenu(ctx, request)
  const items = (workspaceId = 'w') =>
    sources
      .toSorted((one, other) => one.order - other.order)
      .flatMap((one) => one.resolve({ value: { workspaceId, displayTitle: 'Shown' } }))
  return { sources, rights, request, items, ids: () => items().map(({ id }) => id) }
}

test('a workspace offers what its user may do, and only for as long', () => {
  const { rights, request, items, ids } = menu()
  // No `open-folder` here, as the body has no desktop mode.
  expect(ids()).toEqual(['rename', 'delete'])
  const [rename, remove] = items()
  rename!.run()
  const asked = { workspaceId: 'w', displayTitle: 'Shown', storedTitle: 'Room w' }
  expect(request).toHaveBeenLastCalledWith({ action: 'rename', ...asked })
  rights.get('workspace/delete')!.set(false)
  expect(ids()).toEqual(['rename'])
  // This item was resolved while deleting was still allowed. Neither it nor the items of a
  // workspace missing from the list may ask for anything, so the rename stays the only request.
  remove!.run()
  for (const { run } of items('gone')) run()
  expect(request).toHaveBeenCalledOnce()
})

test('its folder opens in the desktop, where it can be reached', () => {
  const { sources, items } = menu()
  document.body.dataset.kvrDesktopMode = 'compatibility'
  const opened = vi.fn()
  const hear = (event: Event) => opened((event as CustomEvent).detail)
  window.addEventListener('velquarin:open-workspace-folder', hear)
  const item = () => items()[0]!
  expect(item()).toMatchObject({ id: 'open-folder', disabled: false })

  const folders = new Map<string, WorkspaceDirectoryAvailability>()
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', { getSnapshot: () => folders })
  // The desktop now reports folders, but not this one. Running the disabled item must do nothing
  // either, which the single opening at the end proves.
  expect(item().disabled).toBe(true)
  item().run()
  const changed = vi.fn()
  // The first source is the one for the folder. It also observes the locale, whose stub has no
  // `subscribe`, hence the optional calls.
  const releases = sources[0]!.observe!({}).map((store) => store.subscribe?.(changed))
  folders.set('w', { workspaceId: 'w', path: '/w', status: 'available' })
  window.dispatchEvent(new Event('velquarin:workspace-availability'))
  expect([changed.mock.calls.length, item().disabled]).toEqual([1, false])
  item().run()
  expect(opened.mock.calls).toEqual([['w']])
  for (const release of releases) release?.()
  window.removeEventListener('velquarin:open-workspace-folder', hear)
})
