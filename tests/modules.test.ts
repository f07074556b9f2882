import { expect, test } from 'vitest'
import { machine } from './desktop.ts'

test('a start goes without the `fetch` of Node, which takes as long to load as a third of the host', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  // It comes with the first `import` of `node:http` or `undici`; `process.getBuiltinModule` goes without.
  const loaded = await desktop.run(() => (process as unknown as { moduleLoadList: string[] }).moduleLoadList)
  expect(loaded.filter((name) => name.includes('undici'))).toEqual([])
})
