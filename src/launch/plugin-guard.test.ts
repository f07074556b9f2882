import { close, open } from 'node:inspector'
import { setImmediate } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { guardAgainstLoops, keepPluginsFromExiting } from './plugin-guard.ts'

test('while plugins load, an endless loop and an exit are errors that name their line', async () => {
  const loops = {
    'loop.mjs': '\nfor (;;) {}',
    'timer.mjs': 'await new Promise(() => setTimeout(() => {\nfor (;;) {} }))',
  }
  const memory = 'const all = []\nfor (;;) if (all.length < 200) all.push(new Array(1e5).fill(0.5))'
  const folder = testFolder({ ...loops, 'exit.mjs': 'process.exit(3)', 'memory.mjs': memory })
  const load = (name: string) => import(/* @vite-ignore */ `${pathToFileURL(folder)}/${name}`)
  onTestFinished(keepPluginsFromExiting())
  await expect(load('exit.mjs')).rejects.toThrow('a plugin has called process.exit(3)')
  for (const name of Object.keys(loops)) {
    const guard = await guardAgainstLoops(400)
    const hint = new RegExp(`did not let the application go on .*\\n.*${name}:2`)
    await expect(guard.during(load(name))).rejects.toThrow(hint)
    await guard.release()
  }
  const guard = await guardAgainstLoops(10_000, process.memoryUsage().heapUsed + 100e6)
  // The loop may be interrupted inside of `push`.
  await expect(guard.during(load('memory.mjs'))).rejects.toThrow(/took nearly all memory .*\n.*memory.mjs:2/s)
  await guard.release()
})

test('nobody is interrupted while a debugger may stop the process', async () => {
  open(0, '127.0.0.1')
  onTestFinished(close)
  const guard = await guardAgainstLoops(100)
  const stop = () => {
    const end = performance.now() + 500
    while (performance.now() < end);
    return 'went on'
  }
  expect(await guard.during(setImmediate().then(stop))).toBe('went on')
  await guard.release()
})
