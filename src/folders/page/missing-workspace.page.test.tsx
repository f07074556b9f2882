/*
 * Covers the notice for a conversation whose folder is gone, from reading the path out of the last
 * turn's error to choosing another folder. The table feeds made-up conversations to the parser.
 * The other tests draw the component with a stubbed availability global and a conversation that
 * always reports /reported, so the path on screen tells which of the two sources won.
 */
import type { Chat } from '@kestrove-ai/kvr-client-ui-conversation/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { draw } from '../../../client-packages/workspace/model/test-page.tsx'
import type { WorkspaceDirectoryAvailability } from '../../../client-packages/workspace/model/workspace-folders-contract.ts'
import { latestMissingWorkspace, WorkspaceRecovery } from './missing-workspace.tsx'

/**
 * The path is quoted as JSON, so backslashes and quotes in it must survive the round trip.
 */
const lost = (path: unknown) => `working-directory: directory does not exist: ${JSON.stringify(path)}`

/** A conversation whose turns ended with these errors. */
function chat(...turns: string[][]): Chat {
  const entries = turns.map((messages, turn) => {
    const nodes = messages.map((message, index) => ({ kind: 'turn-error' as const, id: `${index}`, message }))
    return [`${turn}`, { id: `${turn}`, nodes }] as const
  })
  return { order: entries.map(([id]) => id), turns: Object.fromEntries(entries), requests: [] }
}

// Only the first error of the last turn counts, so "other" before a lost folder gives undefined,
// and after it changes nothing. Cutting off the last character removes the closing quote, which
// makes the JSON unreadable.
test.each([
  ['the last turn found no folder', chat(['other'], [lost('C:\\a "b"'), 'other']), 'C:\\a "b"'],
  ['a later turn went well', chat([lost('/a')], []), undefined],
  ['something else went wrong first', chat(['other', lost('/a')]), undefined],
  ['the path cannot be read', chat([lost('/a').slice(0, -1)]), undefined],
  ['there is no path', chat([lost('')]), undefined],
  ['nothing was said yet', chat(), undefined],
])('%s', (_, conversation, path) => {
  expect(latestMissingWorkspace(conversation)).toBe(path)
})

/**
 * Without a folder the desktop knows nothing yet and the notice falls back to the reported path.
 */
function notice(folder?: Partial<WorkspaceDirectoryAvailability>, running = false) {
  const refresh = vi.fn()
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', { forSession: () => folder, refresh })
  onTestFinished(() => void vi.unstubAllGlobals())
  const recover = vi.fn<(workspaceId?: string) => Promise<'no-dialog' | undefined>>(async () => undefined)
  draw(
    <WorkspaceRecovery
      t={(said) => (said === 'The disk is full.' ? '磁盘已满。' : said)}
      recoverySessionId="one"
      recover={recover}
      renderFactorySlot={(_name, props) => {
        const { open, onPick } = props as { open: boolean; onPick: (workspaceId: string) => void }
        // Stands in for the page's own picker: typing anything picks the workspace "found".
        return open && <input aria-label="folder" onChange={() => onPick('found')} />
      }}
      useRecoveryChat={((select: (chat: Chat) => unknown) => select(chat([lost('/reported')]))) as never}
      useRecoverySession={((select: (state: object) => unknown) => select({ running })) as never}
    />,
  )
  return Object.assign(recover, { refresh })
}

test('a look at the folder counts for more than the last turn', async () => {
  // An available folder has no reason, so no notice is drawn although the last turn reported one.
  const { refresh } = notice({ status: 'available', path: '/a' })
  // What the last turn says is reason enough to look again.
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledOnce())
  // Here the reported path would be shown, but a running session hides it.
  notice(undefined, true)
  expect(document.body.textContent).not.toContain('重新选择目录')
  notice({ status: 'missing', path: '/a', reason: '目录不存在，不可使用' })
  await expect.element(page.getByRole('status')).toHaveTextContent(/^目录不存在，不可使用\/a/)
})

test('another folder is chosen, as often as it takes', async () => {
  const recover = notice()
  await expect.element(page.getByRole('status')).toHaveTextContent(/^工作目录不存在，任务尚未开始\/reported/)
  const first = Promise.withResolvers<undefined>()
  // The first attempt hangs until the test rejects it, and the second fails with a plain string.
  // That has no message of its own, so the general text must appear.
  recover.mockReturnValueOnce(first.promise).mockRejectedValueOnce('odd')
  const button = page.getByRole('button')
  await button.click()
  await expect.element(button).toHaveTextContent('正在打开目录…')
  ;(button.element() as HTMLElement).click()
  // The click just before came while the button was busy and must not have started another
  // attempt.
  first.reject(new Error('The disk is full.'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('磁盘已满。')
  await button.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('无法打开所选目录，请重试。')
  await button.click()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  // One attempt for each of the three clicks on an idle button; the third succeeded and cleared
  // the alert.
  expect(recover).toHaveBeenCalledTimes(3)

  // Without a dialog of the system the page has its own.
  recover.mockResolvedValueOnce('no-dialog')
  // The answer "no-dialog" opens the picker, and the pick calls recover again, this time with the
  // workspace's id.
  await button.click()
  await page.getByLabelText('folder').fill('x')
  expect(recover).toHaveBeenLastCalledWith('found')
})
