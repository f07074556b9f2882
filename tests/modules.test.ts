import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { machine } from './desktop.ts'

test('a start goes without the `fetch` of Node, which takes as long to load as a third of the host', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  // It comes with the first `import` of `node:http` or `undici`; `process.getBuiltinModule` goes without.
  const loaded = await desktop.run(() => (process as unknown as { moduleLoadList: string[] }).moduleLoadList)
  expect(loaded.filter((name) => name.includes('undici'))).toEqual([])
})

test('the browser starts before the cryptography of Node is loaded, which would hold it up by a tenth', () => {
  const script = "await import('desktop-webview/app'); console.log(process.moduleLoadList.join())"
  const loaded = execFileSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' }).split(',')
  expect(loaded).toContain('NativeModule child_process')
  expect(loaded).not.toContain('NativeModule crypto')
})
