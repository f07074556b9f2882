import { readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { haveGitSyncCommits } from './config.ts'

test('what a repository has set stays as it was written, and for whom', async () => {
  const gitDir = testFolder()
  const file = path.join(gitDir, 'config')
  // A name in GBK.
  const settings = Buffer.from('[user]\n\tname = \xd5\xc5\n', 'latin1')
  writeFileSync(file, settings, { mode: 0o600 })
  const { mode } = statSync(file)
  await haveGitSyncCommits(gitDir)
  expect(readFileSync(file, 'latin1')).toBe(`${settings.toString('latin1')}[core]\n\tfsync = all\n`)
  expect(statSync(file).mode).toBe(mode)
})
