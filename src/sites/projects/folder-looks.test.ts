/*
 * Tests `FolderLooks` with reads that are held back until a test releases them, and a patience of
 * 20 ms. They check that lists go on without late folders and later take in what these hold.
 */
import { expect, test, vi } from 'vitest'
import { FolderLooks } from './folder-looks.ts'

test('a drive that does not answer keeps no list waiting, and nobody else who reads files', async () => {
  const waiting = new Map<string, () => void>()
  let isGone = true
  const read = async (folder: string) => {
    if (folder.startsWith('lost') && isGone) await new Promise<void>((answer) => waiting.set(folder, answer))
    return [`in ${folder}`]
  }
  const looks = new FolderLooks(read, 20)
  const folders = ['first', 'lost 1', 'lost 2', 'lost 3', 'last']
  const answerLate = () => {
    for (const [folder, answer] of waiting) {
      waiting.delete(folder)
      answer()
    }
  }
  const look = async () => [...(await looks.look(folders)).keys()]
  expect(await look()).toEqual(['first'])
  expect(await look()).toEqual(['first'])
  // Two late looks are the limit, so `lost 3` and even `last` aren't begun until these have
  // answered.
  expect([...waiting.keys()]).toEqual(['lost 1', 'lost 2'])
  answerLate()
  await expect.poll(look).toContain('last')
  // Now only `lost 3` is late. The folders that were slow before aren't tried again while it keeps
  // a look waiting.
  expect([...waiting.keys()]).toEqual(['lost 3'])
  isGone = false
  answerLate()
  await expect.poll(look).toHaveLength(5)
})

test('several lists at once keep one look at such a folder waiting, and hear what it holds now', async () => {
  let names = ['former']
  const answers: (() => void)[] = []
  const read = vi.fn(async () => {
    const found = names
    // `found` was taken before the wait, so this first read brings `former` even after the change;
    // the lists must read once more to hear `now`.
    if (answers.length < 1) await new Promise<void>((answer) => answers.push(answer))
    return found
  })
  const looks = new FolderLooks(read, 20)
  const lists = () => Promise.all(['one', 'two', 'three'].map(async () => (await looks.look(['lost'])).get('lost')))
  expect(await lists()).toEqual([undefined, undefined, undefined])
  expect(await lists()).toEqual([undefined, undefined, undefined])
  expect(read).toHaveBeenCalledOnce()
  names = ['now']
  answers[0]!()
  await expect.poll(lists).toEqual([['now'], ['now'], ['now']])
})

test('a folder that is gone, or in the home of another user, is not there', async () => {
  const codes: Record<string, string> = { gone: 'ENOENT', closed: 'EACCES', broken: 'EIO' }
  const looks = new FolderLooks(async (folder) => Promise.reject(Object.assign(new Error(), { code: codes[folder] })))
  // An `EIO` says nothing about the folder, so `broken` is left out.
  expect([...(await looks.look(Object.keys(codes)))]).toEqual([
    ['gone', 'gone'],
    ['closed', 'gone'],
  ])
})
