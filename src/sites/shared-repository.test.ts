/*
 * Checks on real folders how the shared texts of a repository are changed. One test holds that the
 * user's own rules keep their bytes, their place at the end and their permissions. The other leads
 * parts of ".git" elsewhere and holds that nothing changes there.
 */
import { chmodSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { keepOwnFilesFromGit } from './own-files.ts'
import { changeSharedText } from './shared-repository.ts'

test('what Git leaves out stays as its user has written it, and for whom', async () => {
  const gitDir = testFolder({ 'info/exclude': '' })
  const file = path.join(gitDir, 'info/exclude')
  // A name in GBK.
  const rules = '\xb2\xe8\n!.env.test\n'
  // In latin1 each character is one byte, so "\xb2\xe8" lands as two bytes that are not valid
  // UTF-8. Reading them as UTF-8 and writing them back would lose them.
  writeFileSync(file, rules, 'latin1')
  chmodSync(file, 0o600)
  const { mode } = statSync(file)
  await keepOwnFilesFromGit(gitDir)
  const text = readFileSync(file, 'latin1')
  // What comes last counts.
  expect(text.split('.env.*\n')[1]).toBe(`!.env.example\n${rules}`)
  // A second run must find its own lines and add nothing.
  await keepOwnFilesFromGit(gitDir)
  expect(readFileSync(file, 'latin1')).toBe(text)
  expect(statSync(file).mode).toBe(mode)
})

posixTest('nothing is written where a project leads out of its repository', async () => {
  for (const name of ['config', 'info/exclude'] as const) {
    for (const way of ['.git', '.git/info', `.git/${name}`, '.git/commondir']) {
      const root = testFolder({ '.git/info/exclude': 'a', '.git/config': 'a' })
      const elsewhere = testFolder({ 'info/exclude': 'a', config: 'a' })
      rmSync(path.join(root, way), { recursive: true, force: true })
      // For ".git/info" the link leads to "info" in the other folder, and for ".git" to that
      // folder itself.
      if (way === '.git/commondir') writeFiles(root, { [way]: elsewhere })
      else symlinkSync(path.join(elsewhere, path.relative('.git', way)), path.join(root, way))
      await changeSharedText(path.join(root, '.git'), name, () => 'b')
      expect(readFileSync(path.join(elsewhere, name), 'utf8'), `${name} by ${way}`).toBe('a')
    }
  }
})
