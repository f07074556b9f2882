/*
 * Tests the drop of folders on the workspace list with drag events made by script on a real
 * element. Each test installs the handlers with fake actions, sends events from a button inside
 * the target, and reads the state attribute and the text shown there. The file path global is
 * stubbed, so a file named one has the path /one.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { installWorkspaceFolderDrop } from './workspace-folder-drop.ts'

/** A list of workspaces that takes folders. A drag made by a script never tells whether its files are folders. */
function start(validateDirectory?: (path: string) => Promise<boolean>) {
  const create = vi.fn(async ({ path }: { path: string }) => ({ workspaceId: path }))
  const startSession = vi.fn()
  vi.stubGlobal('__KVR_DESKTOP_FILE_PATH__', { getPathForFile: ({ name }: File) => `/${name}` })
  const translate = (said: string) => (said === 'The disk is full.' ? '磁盘已满。' : said)
  const remove = installWorkspaceFolderDrop({
    translate,
    create,
    startSession,
    ...(validateDirectory && { validateDirectory }),
  })
  const target = document.body.appendChild(document.createElement('div'))
  // The attribute by which the code under test finds its target, starting from the button inside
  // it.
  target.dataset.kvrWorkspaceDropTarget = ''
  target.style.width = '300px'
  const row = target.appendChild(document.createElement('button'))
  onTestFinished(() => {
    remove()
    target.remove()
    vi.unstubAllGlobals()
  })
  /** Answers whether the page took it. */
  const drag = (type: string, names: string[], fill?: (data: DataTransfer) => void) => {
    const dataTransfer = new DataTransfer()
    for (const name of names) dataTransfer.items.add(new File([''], name))
    fill?.(dataTransfer)
    // dispatchEvent returns false when a listener has prevented the default, so the negation means
    // that the page took the drag.
    return !row.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  }
  // The button is empty, so the text of the target is the feedback alone.
  const said = () => target.textContent
  return { create, startSession, target, drag, said, remove }
}

test('a folder becomes a workspace once it is allowed, one at a time', async () => {
  const allowed = Promise.withResolvers<boolean>()
  const { create, startSession, target, drag, said } = start(() => allowed.promise)
  const below = vi.fn()
  // Must stay uncalled: the handlers run in the capture phase and stop the drop before it gets
  // here, even the one that comes while busy.
  target.addEventListener('drop', below)
  // A drag without files is left to the page.
  expect(drag('dragover', [], (data) => data.setData('text/plain', 'a row'))).toBe(false)
  expect(drag('dragover', ['one'])).toBe(true)
  expect([target.dataset.kvrDesktopDropState, said()]).toEqual(['ready', 'Drop to add workspace'])
  // A pointer that moves means the drag is over, which clears the invitation to drop.
  target.dispatchEvent(new PointerEvent('pointermove', { bubbles: true }))
  expect(said()).toBe('')
  // Below the 120 pixels that words need, so only a plus sign is shown.
  target.style.width = '100px'
  drag('dragover', ['one'])
  expect(said()).toBe('+')
  target.style.width = '300px'
  drag('drop', ['one'])
  expect([target.dataset.kvrDesktopDropState, said()]).toEqual(['busy', 'Adding workspace…'])
  // The first folder still waits for its validation. Neither event may change the text or queue a
  // second folder.
  drag('dragover', ['two'])
  drag('drop', ['two'])
  expect(said()).toBe('Adding workspace…')
  allowed.resolve(true)
  await vi.waitFor(() => expect(said()).toBe(''))
  expect([create.mock.calls, startSession.mock.calls, below.mock.calls]).toEqual([[[{ path: '/one' }]], [['/one']], []])
})

test('what cannot become a workspace is told for a while', async () => {
  const { create, drag, said, target, remove } = start(async (path) => path !== '/refused')
  drag('dragover', ['one', 'two'])
  expect([target.dataset.kvrDesktopDropState, said()]).toEqual(['error', 'Drop exactly one folder'])
  // What the browser sends in place of a drop that it was told to refuse.
  drag('dragleave', ['one', 'two'])
  expect(said()).toBe('Drop exactly one folder')
  // With a validator present an ambiguous item passes the first look, and the validator decides.
  drag('drop', ['refused'])
  await vi.waitFor(() => expect(said()).toBe('Velquarin rejected this workspace location'))
  create.mockRejectedValueOnce(new Error('The disk is full.'))
  drag('drop', ['full'])
  await vi.waitFor(() => expect(said()).toBe('磁盘已满。'))
  vi.stubGlobal('__KVR_DESKTOP_FILE_PATH__', undefined)
  drag('drop', ['one'])
  await vi.waitFor(() => expect(said()).toBe('Velquarin could not read this folder path'))
  // No further event comes: the timer of the last failure takes the text away after 3000 ms.
  await vi.waitFor(() => expect(said()).toBe(''))
  remove()
  expect(drag('dragover', ['one'])).toBe(false)
})

test('where the main process can’t tell, only a known folder is taken', async () => {
  // Without a validator an ambiguous item is refused, and a drag made by script is ambiguous even
  // with a single item.
  const { drag, said, create } = start()
  drag('drop', ['one'])
  await vi.waitFor(() => expect(said()).toBe('Drop exactly one folder'))
  expect(create).not.toHaveBeenCalled()
})
