import { linkSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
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

test('a folder that somebody else has prepared is removed, and nothing that its files lead to', async () => {
  const folder = testFolder({ mine: 'mine\n', 'work-a/a': '', 'work-b/a': '' })
  const mine = path.join(folder, 'mine')
  symlinkSync(mine, path.join(folder, 'work-a/owner'))
  linkSync(mine, path.join(folder, 'work-b/owner'))
  expect(await removeAbandonedFolders(path.join(folder, 'work-'))).toBe(false)
  expect([readdirSync(folder), readFileSync(mine, 'utf8')]).toEqual([['mine'], 'mine\n'])
})
