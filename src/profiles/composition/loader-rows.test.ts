/*
 * Checks two rules for loader rows: a switch is evaluated for the platform asked about rather than
 * the one running the test, and ids must be unique within a list.
 */
import { expect, test } from 'vitest'
import { assertUniqueEntryIds, rowDisabledOnPlatform } from './loader-rows.ts'

test('an expression sees the asked platform and the rest of this process', () => {
  const row = (text: string) => ({ disabled: { __jsExpr: text } })
  const platforms = ['linux', 'win32', 'darwin'] as const
  // Gives the platforms on which the expression switches the row off.
  const disabledOn = (text: string) => platforms.filter((platform) => rowDisabledOnPlatform(row(text), platform))
  expect(disabledOn('process.platform === "linux"')).toEqual(['linux'])
  // Everything but the platform comes from the real process, so the answer is the same for all
  // three.
  expect(disabledOn(`process.cwd() === ${JSON.stringify(process.cwd())} && process.pid === ${process.pid}`)).toEqual(
    platforms,
  )
  // Without an expression only the boolean true disables a row; the text 'true' does not.
  expect([true, 'true' as never, undefined].map((disabled) => rowDisabledOnPlatform({ disabled }, 'linux'))).toEqual([
    true,
    false,
    false,
  ])
})

test('an id stands for one row of its list', () => {
  const group = { id: 'g', group: true, config: [{ id: 'a' }] }
  // The same id may appear at the top and inside a group, and rows without an id never clash.
  assertUniqueEntryIds([{ id: 'a' }, group, {}, {}])
  const twice = 'kvr-plugin-desktop: duplicate loader entry id "a" in the composed profile'
  expect(() => assertUniqueEntryIds([{ id: 'a' }, { id: 'a' }])).toThrow(twice)
  expect(() => assertUniqueEntryIds([{ ...group, config: [{ id: 'a' }, { id: 'a' }] }])).toThrow(twice)
})
