import { flushSync } from 'react-dom'
import { expect, test, vi } from 'vitest'
import type { ComposerAttachmentsProps } from '../../../client-packages/attachment/composer-attachments.tsx'
import { draw } from '../../../client-packages/workspace/model/test-page.tsx'
import type { DesktopFilePathBridge, DesktopPickedAttachment } from '../../folders/file-paths-contract.ts'
import { FolderDropAttachments } from './composer-folder-drop.tsx'
import { composerDraftEnd } from './composer-references.ts'
import { testComposer } from './test-composer.ts'

/** Files lie in "/d" by their names; those without an extension are folders. */
function show(bridge: Partial<DesktopFilePathBridge> = {}) {
  const composer = testComposer('See ')
  const sent = vi.fn()
  const isFolder = ({ name }: File) => !name.includes('.')
  const given = {
    onAddFiles: (files: readonly File[]) => sent(files.map(({ name }) => name)),
    folderInput: composer.input,
    // Gives "added 1" with a count; without one the join leaves a space at the end, which trim
    // removes.
    folderNotice: (key: string, count?: number) => [key, count].join(' ').trim(),
    bridge: {
      // An empty path is how the fake bridge says that a file lies nowhere on the disk.
      getPathForFile: ({ name }: File) => (name.startsWith('nowhere') ? '' : `/d/${name}`),
      // The folder "nowhere" is missing from the answer, so it remains a folder without a path.
      directoryPathsForFiles: async (files: Iterable<File>) =>
        [...files].filter((file) => isFolder(file) && file.name !== 'nowhere').map(({ name }) => `/d/${name}`),
      ...bridge,
    } as DesktopFilePathBridge,
    NativeAttachments: ({ onAddFiles }: ComposerAttachmentsProps) => {
      add = onAddFiles
      return null
    },
  }
  let add: ComposerAttachmentsProps['onAddFiles'] = () => undefined
  const element = (canAcceptDrop: boolean) => (
    <>
      <section data-conversation-content data-composer-card>
        <input type="file" multiple hidden />
        <FolderDropAttachments {...({} as ComposerAttachmentsProps)} {...given} canAcceptDrop={canAcceptDrop} />
      </section>
      <aside data-conversation-content />
    </>
  )
  const again = draw(element(true))
  return {
    ...composer,
    sent,
    // Flushed at once, so that the next drop in a test already meets the new canAcceptDrop.
    accept: (canAcceptDrop: boolean) => flushSync(() => again(element(canAcceptDrop))),
    drop(names: string[], place = 'section') {
      // The event must come before add: the wrapper decides on it whether the files that follow
      // belong to its conversation.
      document.querySelector(place)!.dispatchEvent(new Event('drop', { bubbles: true }))
      const files = names.map((name) => new File([], name))
      add(files, new Set(files.filter(isFolder)))
    },
    /** Answers whether the page's own chooser would open. */
    pick: () =>
      document.querySelector('input')!.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true })),
  }
}

const soon = (check: () => void) => vi.waitFor(check)
const FOLDER = '[Local folder (absolute path): "/d/my docs"]'

test('folders and documents are named in the text, once each, and everything else is sent along', async () => {
  const { draft, notices, sent, drop, input } = show()
  // Sending fails with a notice of its own, which must come after the one about the added folder.
  sent.mockImplementationOnce(() => input.notify('error', 'a.png is too large'))
  drop(['my docs', 'a.png', 'Plan 1.PDF', 'my docs', 'nowhere.pdf'])
  await soon(() => expect(notices).toEqual(['info: added 1', 'error: a.png is too large']))
  expect(draft()).toBe(`See ${FOLDER}@"/d/Plan 1.PDF"`)
  // Each reference counts as one character, however long its text is: 4 for "See " plus 2 makes 6.
  expect(composerDraftEnd(input.state.getSnapshot())).toBe('See '.length + 2)
  expect(sent).toHaveBeenCalledExactlyOnceWith(['a.png', 'nowhere.pdf'])
  // The body lies in no conversation, so the drop falls to the first one, the section. The folder
  // is already named, and the draft stays as it was.
  drop(['my docs'], 'body')
  await soon(() => expect(notices).toHaveLength(3))
  expect(draft()).toBe(`See ${FOLDER}@"/d/Plan 1.PDF"`)
})

test('what is pasted goes the same way, unless it comes with its text', async () => {
  const { draft, sent } = show()
  const paste = (...kinds: string[]) => {
    const clipboardData = new DataTransfer()
    for (const name of ['a.png', 'b.pdf']) clipboardData.items.add(new File([''], name))
    for (const kind of kinds) clipboardData.setData(kind, 'words')
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    return document.querySelector('input')!.dispatchEvent(event)
  }
  // dispatchEvent answers false when the default was prevented: the paste with text is left to the
  // page, the one with files alone is taken over.
  expect([paste('text/plain'), paste()]).toEqual([true, false])
  await soon(() => expect(sent).toHaveBeenCalledExactlyOnceWith(['a.png']))
  expect(draft()).toBe('See @/d/b.pdf')
})

test('what is dropped on another conversation, or comes too late, changes nothing', async () => {
  const way = Promise.withResolvers<string[]>()
  const { draft, notices, sent, drop, change, accept } = show({ directoryPathsForFiles: () => way.promise })
  // Three drops, of which only the last is taken up: the first lands on the aside, the second
  // comes while the composer accepts nothing.
  drop(['a.png'], 'aside')
  accept(false)
  drop(['a.png'])
  accept(true)
  drop(['my docs', 'a.png'])
  // The message leaves while the folder lookup is still waiting. Going back to editing does not
  // revive the drop, which ends in a single stale notice.
  change({ phase: 'sending', draft: '' })
  change({ phase: 'editing' })
  way.resolve(['/d/my docs'])
  await soon(() => expect(notices).toEqual(['error: stale']))
  expect([draft(), sent.mock.calls]).toEqual(['', []])
})

test('a path that no text can name, a folder without one, and hundreds of folders fail as a whole', async () => {
  const { draft, notices, sent, drop } = show()
  drop(['a.png', 'my "plan".pdf'])
  drop(['a.png', 'nowhere'])
  // String receives the missing element first, so all 257 files are called "undefined"; without a
  // dot in the name, each counts as a folder.
  drop(Array.from({ length: 257 }, String))
  await soon(() => expect(notices).toEqual(Array(3).fill('error: failed')))
  // Not even a.png is sent, although nothing is wrong with it: one bad entry stops its whole drop.
  expect([draft(), sent.mock.calls]).toEqual(['See ', []])
})

test("the system's dialog opens in place of the page's, one at a time", async () => {
  const way = Promise.withResolvers<DesktopPickedAttachment[]>()
  const pickAttachments = vi.fn(() => way.promise)
  const { draft, notices, sent, pick } = show({ pickAttachments })
  // Both clicks are kept from the page, but the second finds the first dialog still open and
  // starts none.
  expect([pick(), pick()]).toEqual([false, false])
  expect(pickAttachments).toHaveBeenCalledOnce()
  way.resolve([
    { path: '/d/my docs', name: 'my docs', directory: true },
    { path: '/d/a.png', name: 'a.png', directory: false, image: { type: 'image/png', bytes: new Uint8Array(1) } },
    { path: '/d/b.txt', name: 'b.txt', directory: false },
  ])
  await soon(() => expect(sent).toHaveBeenCalledExactlyOnceWith(['a.png']))
  expect([draft(), notices]).toEqual([`See ${FOLDER}@/d/b.txt`, []])

  // This also shows that the picker is free again after the first dialog has ended.
  pickAttachments.mockRejectedValue(new Error('Too many selected attachments'))
  pick()
  await soon(() => expect(notices).toEqual(['error: failed']))
})

test("where there is none, the page's own opens", () => {
  // The bridge has no pickAttachments here, so the click is not prevented and dispatchEvent
  // answers true.
  expect(show().pick()).toBe(true)
})
