import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { guardAgainstPlugins } from './plugin-guard.ts'

test('while plugins load, an endless loop and an exit are errors that name their line', async () => {
  const loops = {
    'loop.mjs': '\nfor (;;) {}',
    'timer.mjs': 'await new Promise(() => setTimeout(() => {\nfor (;;) {} }))',
  }
  const folder = testFolder({ ...loops, 'exit.mjs': 'process.exit(3)' })
  const load = (name: string) => import(/* @vite-ignore */ `${pathToFileURL(folder)}/${name}`)
  for (const name of Object.keys(loops)) {
    let isEnding = false
    const guard = await guardAgainstPlugins(() => isEnding, 400)
    const { exit } = process
    await expect(load(`exit.mjs?beside=${name}`)).rejects.toThrow('a plugin has called process.exit(3)')
    const hint = new RegExp(`did not let the application go on .*\\n.*${name}:2`)
    await expect(guard.during(load(name))).rejects.toThrow(hint)
    isEnding = true
    await guard.release()
    expect(process.exit).not.toBe(exit)
  }
})
