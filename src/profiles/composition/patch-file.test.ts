/*
 * Writes small patch files into a test folder and checks what loadDesktopOverlayPatches answers or
 * throws. A mistake has to be reported with the file name and the word that is wrong.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { loadDesktopOverlayPatches } from './patch-file.ts'

// The last case is no list, so mistakeIn finds nothing to name and the loader's own error has to
// come through.
test.each([
  ['- inserts: [{ id: dice, name: dice }]', 'a patch has "insert" or "id", and "inserts" means nothing'],
  ['- insert: [{ id: dice, nam: dice }]', 'the row "dice" has no "name" of a module to load, and "nam" means nothing'],
  ['- insert: [{ config: {} }]', 'a row has no "name" of a module to load'],
  ['only: words', 'must hold a list'],
])('what is wrong with the patch file %j is said by its word', (text, mistake) => {
  const folder = testFolder({ 'rows.yml': text })
  expect(() => loadDesktopOverlayPatches(path.join(folder, 'rows.yml'))).toThrow(
    expect.objectContaining({ message: expect.stringMatching(`rows\\.yml.*${mistake}`) }),
  )
})

// "since" does no harm because the patch also has "id", a key that means something.
test('comments alone are no patches, and keys of other versions do no harm', () => {
  const folder = testFolder({ 'none.yml': '# later\n', 'rows.yml': '- { id: dice, since: 2, config: { sides: 6 } }' })
  expect(loadDesktopOverlayPatches(path.join(folder, 'none.yml'))).toEqual([])
  expect(loadDesktopOverlayPatches(path.join(folder, 'rows.yml'))).toMatchObject([{ id: 'dice', config: { sides: 6 } }])
})
