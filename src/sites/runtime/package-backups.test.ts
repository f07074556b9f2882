import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { makePackageBackup } from './package-backups.ts'

test('of all former packages only the last are kept, and none are removed that may have to come back', async () => {
  const root = testFolder({ '.vlq-dependency-sync.json': '{}', 'node_modules/now': '' })
  const exchange = async (prefix: string) => {
    const backup = await makePackageBackup(root, prefix)
    writeFiles(backup, { 'RECOVERY.txt': '', 'original-node_modules/a/b': '', 'incomplete-node_modules/a': '' })
    return backup
  }
  const first = await exchange('.vlq-dependency-sync-')
  const second = await exchange('.vlq-editor-update-')
  expect(readdirSync(first)).toHaveLength(3)
  // The project is recovered.
  rmSync(path.join(root, '.vlq-dependency-sync.json'))
  const last = await exchange('.vlq-editor-update-')
  await expect
    .poll(() => [first, second].map((backup) => readdirSync(backup)))
    .toEqual([['RECOVERY.txt'], ['RECOVERY.txt']])
  expect([readdirSync(last).length, readdirSync(root).includes('node_modules')]).toEqual([3, true])
})
