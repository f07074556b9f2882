/*
 * Runs RendererStartupLog on a hand-set clock and checks what its write callback gets, including
 * nothing after stop() or at the 60-second deadline.
 */
import { expect, test } from 'vitest'
import { RendererStartupLog } from './renderer-startup-log.ts'

test('only errors of a starting page are copied, up to a limit in size and time', () => {
  const lines: string[] = []
  const clock = { now: 0 }
  const open = () =>
    new RendererStartupLog(
      (text) => lines.push(text),
      () => clock.now,
    )
  const log = open()
  log.append('warning', 'no error')
  log.append('error', 'password=hunter2')
  expect(lines.splice(0)).toEqual(['renderer startup error (diagnostic only): password=****'])
  for (let index = 0; index < 100; index += 1) log.append('error', 'no '.repeat(5000))
  const bytes = lines.splice(0).reduce((sum, line) => sum + line.length, 0)
  // The first line used 13 + 48 bytes of 16384. Seven messages then take 2048 + 48 each, and an
  // eighth gets the remaining 1651.
  expect(bytes).toBeGreaterThan(15_000)
  expect(bytes).toBeLessThan(17_000)

  const [stopped, late] = [open(), open()]
  stopped.stop()
  stopped.append('error', 'after the verdict')
  clock.now = 60_000
  late.append('error', 'too late')
  expect(lines).toEqual([])
})
