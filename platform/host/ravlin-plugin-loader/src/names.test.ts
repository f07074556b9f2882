/*
 * Pins down how a package name is cut from a module name, and that an expression reads the process
 * object handed to it.
 */
import { evaluate, packageNameOf } from '@kestrove-ai/ravlin-plugin-loader'
import { expect, test } from 'vitest'

test('module names begin with a package, except for paths and addresses', () => {
  const names = ['a', 'a/b/c', '@s/a', '@s/a/b', '@s', '@s/', '', './a', '/a', '#a', 'node:fs', 'file:///a', 'C:\\a']
  expect(names.map(packageNameOf)).toEqual(['a', 'a', '@s/a', '@s/a', ...Array(9).fill(undefined)])
})

test('an expression sees the given process', () => {
  // On Linux the real `process` would make the expression false, so getting the pid shows that the
  // view was used.
  const view = new Proxy(process, { get: (target, key) => (key === 'platform' ? 'win32' : Reflect.get(target, key)) })
  expect(evaluate('!(process.platform === "linux") && process.pid', { process: view })).toBe(process.pid)
})
