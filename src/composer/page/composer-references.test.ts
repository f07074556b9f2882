/*
 * Checks that a folder's written text is found again with its path and label.
 */
import { expect, test } from 'vitest'
import { folderReferenceText } from '../../common/folder-reference-contract.ts'
import { folderReferenceSource } from './composer-references.ts'

test.each([
  ['/d/my "docs"', 'my "docs"'],
  ['C:\\Users\\Ann\\', 'Ann'],
  ['/', '/'],
])('the folder %s is found again in a text', (path, label) => {
  const words = folderReferenceText(path)
  // The words start at 4, behind "See ", and exclude the "!".
  expect(folderReferenceSource.codec!.find!(`See ${words}!`)).toEqual([
    { start: 4, words, ref: path, label, appearance: 'folder' },
  ])
})
