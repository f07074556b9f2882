import { readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { writeFiles } from '../../../common/test-folder.ts'
import { testCloud, testGitRuntime, testSave } from '../test-git.ts'
import type { RunGit } from '../unfinished-operation.ts'
import { refillEmptied } from './emptied-folder.ts'

test('whoever fills an emptied folder anew meanwhile keeps just that', async () => {
  const runtime = await testGitRuntime()
  const { remoteUrl, copy } = testCloud({ 'index.html': 'first\n', 'kept.html': 'first\n' })
  const mine = copy()
  const { root } = mine
  const { run } = testSave(runtime, mine, remoteUrl).context
  for (const name of ['index.html', 'kept.html']) rmSync(path.join(root, name))
  const runSlowly: RunGit = async (args, options) => {
    const answer = await run(args, options)
    if (args.includes('checkout-index')) writeFiles(root, { 'index.html': 'mine\n' })
    return answer
  }
  expect(await refillEmptied(root, runSlowly)).toBe(false)
  expect([readdirSync(root), readFileSync(path.join(root, 'index.html'), 'utf8')]).toEqual([
    ['.git', 'index.html'],
    'mine\n',
  ])

  rmSync(path.join(root, 'index.html'))
  // What Git ignores is no file of the site, nor is a folder that is left empty.
  writeFiles(root, { '.git/info/exclude': 'node_modules\n', 'node_modules/a': '' })
  mine.git('add', '--all')
  // As an editor holds the index for a moment, over and over.
  writeFiles(root, { '.git/index.lock': '' })
  setTimeout(() => rmSync(path.join(root, '.git/index.lock')), 200)
  expect(await refillEmptied(root, run)).toBe(true)
  expect([
    mine.git('status', '--short'),
    readdirSync(path.join(root, '.git')).filter((name) => /^vlq/.test(name)),
  ]).toEqual(['', []])
})
