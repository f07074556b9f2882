/*
 * Plays the user and the folder chooser against WorkspacePickFlow, then checks the path endings
 * that tell equal titles apart. The picker helper draws a button and the flow, opens and closes it
 * by drawing again, and returns the stores and mocks that a test changes or asks. No chooser is
 * drawn: a test takes the flow's latest props from flow() and calls onPicked or onCancel itself.
 * The desktop's side is stubbed as globals, which are taken back when the test finishes.
 */
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { createRef } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { distinguishingPathSuffixes } from '../model/path-suffixes.ts'
import { workspace } from '../model/test-lists.ts'
import { draw, hook, t } from '../model/test-page.tsx'
import {
  DESKTOP_CREATE_PROJECT_AVAILABILITY_EVENT,
  type DesktopCreateProjectRequest,
} from '../model/workspace-folders-contract.ts'
import { type DirectoryFlowOwner, WorkspacePickFlow } from './WorkspacePicker.tsx'

type Listed = ReturnType<typeof workspace>

/** A button that opens the flow, and somebody who finds folders for it. */
function picker(items: Listed[], options: { phase?: string; addOnly?: boolean; canBrowse?: boolean } = {}) {
  // Stores and not plain values, so that a test can change the list or the ability to browse while
  // the flow is open.
  const list = createSnapshotStore({ phase: options.phase ?? 'ready', items })
  const canBrowse = createSnapshotStore(options.canBrowse ?? true)
  // The id names the path, so a pick of 'made of /some' shows that the new workspace was handed
  // on.
  const createWorkspace = vi.fn(async ({ path }: { path: string }) => workspace(`made of ${path}`))
  const onPick = vi.fn()
  const onBusyChange = vi.fn()
  const anchorRef = createRef<HTMLButtonElement>()
  let owner!: DirectoryFlowOwner
  const surface = (open: boolean) => (
    <>
      <button type="button" ref={anchorRef} onClick={() => show(surface(true))}>
        Where
      </button>
      <WorkspacePickFlow
        t={t}
        open={open}
        anchorRef={anchorRef}
        createWorkspace={createWorkspace}
        onPick={onPick}
        onBusyChange={onBusyChange}
        useWorkspaces={hook(list) as never}
        useDirectoryFlow={hook(canBrowse)}
        renderDirectoryFlow={(given) => {
          // Each drawing brings new props, so flow() has to be called anew for each look; a kept
          // result would show an old open or busy.
          owner = given
          return null
        }}
        addOnly={options.addOnly}
        selectedId="b"
        onClose={() => show(surface(false))}
      />
    </>
  )
  const show = draw(surface(false))
  const open = () => page.getByRole('button', { name: 'Where' }).click()
  return { list, canBrowse, createWorkspace, onPick, onBusyChange, open, flow: () => owner }
}

const items = () =>
  [...page.getByRole('menu').element().querySelectorAll('button, [role=status]')].map((item) => item.textContent)

test('workspaces are picked by keys; equal titles and folders that are gone can be told', async () => {
  const folders = new Map([
    ['a', { workspaceId: 'a', path: '', status: 'available' as const, reason: undefined as never }],
    ['b', { workspaceId: 'b', path: '', status: 'available' as const, reason: undefined as never }],
    ['c', { workspaceId: 'c', path: '', status: 'missing' as const, reason: '目录不存在，不可使用' }],
  ])
  // The same Map is answered each time: useDesktopWorkspaces reads it through
  // useSyncExternalStore, which takes another object for a change and would draw without end.
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', { getSnapshot: () => folders })
  onTestFinished(() => void vi.unstubAllGlobals())
  const { open, onPick } = picker([
    workspace('a', [], { title: 'site', path: '/work/a/site' }),
    workspace('b', [], { title: 'site', path: '/home/b/site' }),
    workspace('c', [], { title: 'default-workspace' }),
  ])
  await open()
  // b is the selectedId that picker gives, so the focus starts there and one step up is a.
  await expect.element(page.getByRole('menuitemradio', { name: 'site b/site' })).toHaveFocus()
  expect(items()).toEqual(['site a/site', 'site b/site', 'Default workspace · 目录不存在，不可使用', 'Add workspace…'])
  await expect.element(page.getByRole('menuitemradio', { name: 'Default workspace' })).toBeDisabled()
  await userEvent.keyboard('{ArrowUp}{Enter}')
  expect(onPick.mock.calls).toEqual([['a']])
  expect(page.getByRole('menu').query()).toBeNull()
})

test('a menu that is open while the list loads turns into adding, or into the list without losing the keys', async () => {
  const { open, list, flow } = picker([], { phase: 'pending' })
  await open()
  expect(items()).toEqual(['Add workspace…', 'Loading workspaces…'])
  // With nothing to choose from, the menu gives way to the folder chooser; with one workspace, as
  // below, it stays and the focus goes to that.
  list.set({ phase: 'ready', items: [] })
  await vi.waitFor(() => expect(flow().open).toBe(true))
  expect(page.getByRole('menu').query()).toBeNull()
  flow().onCancel()
  await vi.waitFor(() => expect(flow().open).toBe(false))

  list.set({ phase: 'pending', items: [] })
  await open()
  list.set({ phase: 'ready', items: [workspace('a')] })
  await expect.element(page.getByRole('menuitemradio', { name: 'Room a' })).toHaveFocus()
})

test('a folder that cannot be added is told, and another one is picked', async () => {
  const { open, flow, createWorkspace, onPick, onBusyChange, canBrowse } = picker([], { addOnly: true })
  await open()
  await vi.waitFor(() => expect(flow().open).toBe(true))
  // Fails once only; the second try gets the mock's usual answer.
  createWorkspace.mockRejectedValueOnce(new Error('no such folder'))
  flow().onPicked('/none')
  await expect.element(page.getByRole('alert')).toHaveTextContent('no such folder')
  expect(flow()).toMatchObject({ open: false, busy: false })

  await page.getByRole('button', { name: 'Choose again' }).click()
  await vi.waitFor(() => expect(flow().open).toBe(true))
  flow().onPicked('/some')
  await vi.waitFor(() => expect(onPick.mock.calls).toEqual([['made of /some']]))
  // One false at the start, then true and false for the try that fails and again for the one that
  // succeeds.
  await vi.waitFor(() => expect(onBusyChange.mock.calls.flat()).toEqual([false, true, false, true, false]))

  await open()
  await vi.waitFor(() => expect(flow().open).toBe(true))
  canBrowse.set(false)
  await vi.waitFor(() => expect(flow().open).toBe(false))
})

test('the desktop asks for a new project in its own dialog, and what comes too late is dropped', async () => {
  // Each request is kept with the means to settle it, so the test decides when the desktop
  // answers. The copy holds the same signal, which is why an abort can be seen in it later.
  const asked: (DesktopCreateProjectRequest & PromiseWithResolvers<{ workspaceId: string } | undefined>)[] = []
  const install = (dialog: object | undefined) => {
    vi.stubGlobal('__KVR_DESKTOP_CREATE_PROJECT__', dialog)
    // The event has to follow the change, as it is what tells listeners to read the global again.
    window.dispatchEvent(new Event(DESKTOP_CREATE_PROJECT_AVAILABILITY_EVENT))
  }
  const dialog = {
    open(request: DesktopCreateProjectRequest) {
      const answer = Promise.withResolvers<{ workspaceId: string } | undefined>()
      asked.push({ ...request, ...answer })
      return answer.promise
    },
  }
  onTestFinished(() => void vi.unstubAllGlobals())
  const { open, onPick, onBusyChange } = picker([], { addOnly: true, canBrowse: false })
  install(dialog)
  await open()
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  expect(asked[0]!.returnFocusTo).toBe(page.getByRole('button', { name: 'Where' }).element())
  // commit makes the workspace through createWorkspace, and the answer then carries its id; the
  // two together lead to a single pick.
  asked[0]!.resolve(await asked[0]!.commit({ path: '/new', title: 'New' }))
  await vi.waitFor(() => expect(onPick.mock.calls).toEqual([['made of /new']]))

  await vi.waitFor(() => expect(onBusyChange).toHaveBeenLastCalledWith(false))
  await open()
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  // The dialog goes while its request is open: the signal is aborted and the flow is no longer
  // busy, though the promise has not settled. The rejection comes only after that.
  install(undefined)
  await vi.waitFor(() => expect(onBusyChange).toHaveBeenLastCalledWith(false))
  expect(asked[1]!.signal.aborted).toBe(true)
  asked[1]!.reject(new Error('closed'))

  install(dialog)
  await open()
  await vi.waitFor(() => expect(asked).toHaveLength(3))
  asked[2]!.reject(new Error('no dialog'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('no dialog')
  // canBrowse is false here; in the test above, where it was true, the same button could be
  // clicked.
  await expect.element(page.getByRole('button', { name: 'Choose again' })).toBeDisabled()
  expect(onPick).toHaveBeenCalledTimes(1)
})

// An ending is only as long as it takes to differ: a/site and b/site need two names, while site/
// and page differ in the last one. A path that runs out first, as /site does, is given whole.
test.each([
  ['alone', ['/work/site'], [undefined]],
  ['nearest folders', ['/work/a/site', '/home/b/site', '/site'], ['a/site', 'b/site', '/site']],
  ['windows', ['C:\\w\\a\\site', 'C:\\w\\b\\site'], ['a\\site', 'b\\site']],
  ['an end without a name', ['/work/a/site/', '/work/b/page'], ['site/', 'page']],
  ['nothing tells them apart', ['/site', '/site'], ['/site', '/site']],
])('what tells equal titles apart: %s', (_name, paths, expected) => {
  // The position is the id, so that two equal paths still have an entry each.
  const suffixes = distinguishingPathSuffixes(paths.map((path, at) => ({ id: `${at}`, title: 'same', path })))
  expect(paths.map((_path, at) => suffixes.get(`${at}`))).toEqual(expected)
})
