/*
 * Checks when moveOverSync tries again. The platform and the move itself are passed in, so the
 * Windows rules are tested on any system and no file is touched.
 */
import { expect, test } from 'vitest'
import { moveOverSync } from './move-over.ts'

test.each([
  { platform: 'win32', code: 'EPERM', tries: 3 },
  { platform: 'win32', code: 'ENOENT', tries: 1 },
  { platform: 'linux', code: 'EPERM', tries: 1 },
] as const)('on $platform, $code is tried $tries times', ({ platform, code, tries }) => {
  let tried = 0
  const move = () => {
    tried += 1
    throw Object.assign(new Error(code), { code })
  }
  expect(() => moveOverSync('a', 'b', { platform, move, attempts: 3 })).toThrow(code)
  expect(tried).toBe(tries)
})

test('what another program had open for a moment is replaced', () => {
  // The first two moves fail with these codes; the third finds the list empty and succeeds, after
  // two pauses of 20 ms.
  const answers = ['EBUSY', 'EPERM']
  const moved: unknown[] = []
  const move = (...names: unknown[]) => {
    const code = answers.shift()
    if (code) throw Object.assign(new Error(code), { code })
    moved.push(...names)
  }
  moveOverSync('pnpm.cmd.tmp', 'pnpm.cmd', { platform: 'win32', move })
  expect(moved).toEqual(['pnpm.cmd.tmp', 'pnpm.cmd'])
})
