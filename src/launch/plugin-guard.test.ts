import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { guardAgainstPlugins } from './plugin-guard.ts'

test('while plugins load, an endless loop and an exit are errors that name their line', async () => {
  const folder = testFolder({ 'loop.mjs': '\nfor (;;) {}', 'exit.mjs': 'process.exit(3)' })
  const load = (name: string) => import(/* @vite-ignore */ pathToFileURL(path.join(folder, name)).href)
  let isEnding = false
  const guard = await guardAgainstPlugins(() => isEnding, 400)
  const { exit } = process
  await expect(load('exit.mjs')).rejects.toThrow('a plugin has called process.exit(3)')
  await expect(guard.during(load('loop.mjs'))).rejects.toThrow(/did not let the application go on .*\n.*loop\.mjs:2/)
  isEnding = true
  await guard.release()
  expect(process.exit).not.toBe(exit)
})
