import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { SessionArchiveRequest, SessionRenameRequest, WorkspaceActionRequest } from './model/requests.ts'
import { draw, hook, t } from './model/test-page.tsx'
import { WorkspaceDialogs } from './projects/WorkspaceDialogs.tsx'
import { SessionArchiveConfirmDialog, SessionRenameDialog } from './sessions/SessionDialogs.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = page.getByRole('textbox')
const alert = page.getByRole('alert')

/** The dialogs of a sidebar with two workspaces, one of which is being renamed or deleted. */
function dialogsFor(action: WorkspaceActionRequest['action']) {
  const request = { action, workspaceId: 'a', displayTitle: 'Default workspace', storedTitle: 'default-workspace' }
  const renameWorkspace = vi.fn()
  const deleteWorkspace = vi.fn()
  const settled = vi.fn(() => show(null))
  const sidebar = (...workspaces: { workspaceId: string; title: string; path: string }[]) => (
    <WorkspaceDialogs
      request={request}
      workspaces={workspaces}
      renameWorkspace={renameWorkspace}
      deleteWorkspace={deleteWorkspace}
      t={t}
      renderSlot={(name, owner) => (name === 'workspace.delete.notice' ? `Tasks in ${owner?.path}` : null)}
      settleWorkspaceAction={settled}
    />
  )
  const other = { workspaceId: 'b', title: 'Site', path: '/site' }
  const show = draw(sidebar({ workspaceId: 'a', title: 'Default workspace', path: '/default' }, other))
  return { renameWorkspace, deleteWorkspace, settled, drop: () => show(sidebar(other)) }
}

test('a workspace gets a name that no other one has; what the host refuses can be corrected', async () => {
  const { renameWorkspace, settled } = dialogsFor('rename')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard(' Site ')
  await expect.element(alert).toHaveTextContent('A workspace named “Site” already exists.')
  await userEvent.keyboard('{Enter}')
  for (const name of ['site', '  ', 'default-workspace']) {
    await field.fill(name)
    expect(alert.query()).toBeNull()
    expect([name, (button('Rename').element() as HTMLButtonElement).disabled]).toEqual([name, name !== 'site'])
  }
  expect(renameWorkspace).not.toHaveBeenCalled()

  const answer = Promise.withResolvers<void>()
  renameWorkspace.mockReturnValueOnce(answer.promise)
  await field.fill('New')
  field.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true }))
  expect(renameWorkspace).not.toHaveBeenCalled()
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toBeDisabled()
  await userEvent.keyboard('{Escape}')
  answer.reject(new Error('no disk'))
  await expect.element(alert).toHaveTextContent('no disk')
  await expect.element(field).toHaveFocus()
  await expect.element(field).toHaveValue('New')
  expect(settled).not.toHaveBeenCalled()

  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(settled).toHaveBeenCalledTimes(1))
  expect(renameWorkspace.mock.calls).toEqual(Array(2).fill(['a', 'New']))
})

test('a workspace is being deleted until the list has lost it', async () => {
  const { deleteWorkspace, settled, drop } = dialogsFor('delete')
  await expect.element(page.getByText('This removes “Default workspace” from')).toBeVisible()
  await expect.element(page.getByText('Tasks in /default')).toBeVisible()
  deleteWorkspace.mockRejectedValueOnce(new Error('not now'))
  await button('Delete workspace').click()
  await expect.element(alert).toHaveTextContent('not now')
  await button('Delete workspace').click()
  await expect.element(page.getByRole('status')).toHaveTextContent('Deleting workspace…')
  await userEvent.keyboard('{Escape}')
  expect(settled).not.toHaveBeenCalled()
  drop()
  await vi.waitFor(() => expect(settled).toHaveBeenCalledTimes(1))
  expect(deleteWorkspace).toHaveBeenCalledTimes(2)
})

test('a session without a title gets one', async () => {
  const request = createSnapshotStore<SessionRenameRequest | null>({ sessionId: 's', currentTitle: '' })
  const renameSession = vi.fn(async () => undefined)
  const settleSessionRename = () => request.set(null)
  const props = { useRenameRequest: hook(request), settleSessionRename, renameSession, t }
  draw(<SessionRenameDialog {...(props as any)} />)
  await expect.element(button('Rename')).toBeDisabled()
  await userEvent.keyboard(' Plans {Enter}')
  await vi.waitFor(() => expect(request.getSnapshot()).toBeNull())
  expect(renameSession.mock.calls).toEqual([['s', 'Plans']])
  expect(page.getByRole('dialog').query()).toBeNull()
})

test('archiving lists the work that it stops, and does not close the question about another session', async () => {
  const items = (...labels: (string | undefined)[]) => labels.map((label, at) => ({ id: `id${at}`, label }))
  const first: SessionArchiveRequest = {
    sessionId: 'a',
    displayTitle: 'Plans',
    activity: [
      { kind: 'turn' },
      { kind: 'subagent', items: items('Ann', undefined) },
      { kind: 'job', items: items('build') },
      { kind: 'constructor', items: items('x', 'y', 'z') },
    ],
  }
  const request = createSnapshotStore<SessionArchiveRequest | null>(first)
  const answer = Promise.withResolvers<void>()
  const stopAndArchiveSession = vi.fn(() => answer.promise)
  const settleSessionArchive = () => request.set(null)
  const props = { useArchiveRequest: hook(request), settleSessionArchive, stopAndArchiveSession, t }
  draw(<SessionArchiveConfirmDialog {...(props as any)} />)
  const work = page.getByRole('list', { name: 'Work that will be stopped' })
  expect([...work.element().children].map((line) => line.textContent)).toEqual([
    'The turn in progress',
    '2 running subagents: Ann, id1',
    '1 background job: build',
    '3 other items of work (constructor)',
  ])
  await button('Stop and archive').click()
  await expect.element(page.getByRole('status')).toHaveTextContent('Stopping and archiving…')

  request.set({ ...first, sessionId: 'b', displayTitle: 'Site' })
  answer.resolve()
  await expect.element(page.getByText('“Site” still has work')).toBeVisible()
  await answer.promise
  expect(request.getSnapshot()?.sessionId).toBe('b')
  await userEvent.keyboard('{Escape}')
  expect([request.getSnapshot(), stopAndArchiveSession.mock.calls]).toEqual([null, [['a']]])
})
