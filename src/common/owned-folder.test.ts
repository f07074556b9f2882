import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { makeOwnedFolder, removeAbandonedFolders } from './owned-folder.ts'
import { testFolder } from './test-folder.ts'

test('what is under way is never taken for abandoned, be the path too long for a lock', async () => {
  const prefix = path.join(testFolder(), ...Array<string>(3).fill('网'.repeat(80)), 'work-')
  mkdirSync(path.dirname(prefix), { recursive: true })
  const { release } = await makeOwnedFolder(prefix)
  expect(await removeAbandonedFolders(prefix)).toBe(true)
  release()
})
