import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { testSaving } from './test-saving.ts'

test('a save that is refused leaves nothing behind, and brings no folder back that is gone', async () => {
  const { agent, saves, register } = await testSaving()
  const home = testFolder({ 'local/index.html': '' })
  const [local, gone] = [path.join(home, 'local'), path.join(home, 'gone')]
  register({ root: local })
  for (const root of [local, gone]) {
    await saves.start(root, agent.id)
    await vi.waitFor(async () => expect(await saves.inspect(root)).toMatchObject({ state: 'failed' }))
  }
  expect([readdirSync(local), existsSync(gone)]).toEqual([['index.html'], false])
})
