/*
 * Checks how repeated keys are refused.
 */
import { expect, test } from 'vitest'
import { parseYaml } from './yaml-document.ts'

test('a key that is there twice is told by its line, in a long document soon enough', () => {
  const keys = Array.from({ length: 50_000 }, (_, index) => `key${index}: secret\n`).join('')
  // The anchored pattern also proves that no value is quoted.
  expect(() => parseYaml(`${keys}key7: secret`)).toThrow(/^line 50001: Map keys must be unique$/)
  expect(() => parseYaml('a: { b: 1, "b": 2 }')).toThrow('unique')
  expect(parseYaml('a: { b: 1 }\nb: 2')).toEqual({ a: { b: 1 }, b: 2 })
})
