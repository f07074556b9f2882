import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { GitCleanUps } from './clean-up.ts'
import { runLocalSiteGit } from './runner.ts'
import { testCloud, testGitRuntime } from './test-git.ts'

test('what has gathered in a repository is packed once nobody works there, and never while somebody waits', async () => {
  const runtime = await testGitRuntime()
  const { copy } = testCloud()
  const { root, git, commit } = copy()
  for (const page of ['1', '2', '3']) {
    commit({ page })
    git('repack', '--quiet')
  }
  git('config', 'gc.autoPackLimit', '1')
  // As two downloads leave them: one broke off, and one goes on.
  writeFiles(root, { '.git/objects/pack/tmp_pack_left': '', '.git/objects/pack/tmp_pack_now': '' })
  utimesSync(path.join(root, '.git/objects/pack/tmp_pack_left'), 0, 0)
  const packs = () => Number(/^packs: (\d+)$/m.exec(git('count-objects', '--verbose'))![1])
  const gathered = packs()
  let isBusy = true
  const cleanUps = new GitCleanUps({ git: () => runtime, isBusy: () => isBusy, pauseMs: 1 })
  await cleanUps.around(root, () => runLocalSiteGit(runtime, ['-C', root, 'fetch', 'origin'], root))
  expect(packs()).toBe(gathered)
  isBusy = false
  await vi.waitFor(() => expect(packs()).toBe(1))
  git('fsck', '--full')
  expect(readdirSync(path.join(root, '.git/objects/pack')).filter((name) => name.startsWith('tmp'))).toEqual([
    'tmp_pack_now',
  ])
})

test('whoever comes back does not wait for a clean-up', async () => {
  const { bootstrap, ...runtime } = await testGitRuntime()
  const folder = testFolder()
  const begun = path.join(folder, 'begun')
  const ended = path.join(folder, 'ended')
  const slow = path.join(folder, 'git')
  const script = `#!/bin/sh\ntrap "echo >> '${ended}'; exit 1" TERM\necho >> '${begun}'\nsleep 60 & wait\n`
  writeFileSync(slow, script, { mode: 0o700 })
  const git = () => ({ ...runtime, bootstrap: { ...bootstrap, gitExecutable: slow } })
  const cleanUps = new GitCleanUps({ git, isBusy: () => false, pauseMs: 1 })
  // Two works that end at the same time leave one clean-up.
  await Promise.all([1, 2].map(() => cleanUps.around(folder, async () => undefined)))
  await vi.waitFor(() => expect(existsSync(begun)).toBe(true))
  const [all, gone] = await cleanUps.around(folder, async () =>
    [begun, ended].map((file) => readFileSync(file, 'utf8')),
  )
  expect(gone).toBe(all)
})
