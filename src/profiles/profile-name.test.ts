/*
 * Checks which names assertDesktopProfileName accepts, and that its refusal quotes the name as
 * JSON.
 */
import { expect, test } from 'vitest'
import { assertDesktopProfileName } from './profile-name.ts'

test('a profile name can be a directory everywhere and leads nowhere else', () => {
  const refused = (name: unknown) => {
    try {
      assertDesktopProfileName(name)
      return false
    } catch {
      return true
    }
  }
  // "配" takes three bytes in UTF-8, so 85 of them make exactly 255 bytes, the longest name that
  // passes.
  const good = ['desktop', 'COM0', 'CONSOLE', 'NODE_MODULES', '.hidden', '配'.repeat(85), 'a b']
  const bad = [
    '',
    '.',
    '..',
    'node_modules',
    'a'.repeat(256),
    'a\tb',
    'a:b',
    'a.',
    'a ',
    'aUx',
    'LPT3.txt',
    'a/b',
    'a\\b',
    7,
  ]
  expect([...good, ...bad].filter(refused)).toEqual(bad)
  expect(() => assertDesktopProfileName('a"')).toThrow(
    String.raw`kvr-plugin-desktop: invalid desktop profile name "a\""`,
  )
})
