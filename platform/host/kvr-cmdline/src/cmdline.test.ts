/*
 * Gives `provideCmdline` a fresh `Context` and launcher options made by hand, so no case meets
 * services that another has left behind.
 */
import { provideCmdline } from '@kestrove-ai/kvr-cmdline'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'

test('plugins get the host arguments, the readiness and the exit', () => {
  const root = new Context()
  // Records the code instead of ending anything, so `appExit(3)` can be called within the test
  // run.
  const exit = vi.fn()
  const ready = { onReady: vi.fn() }
  provideCmdline(root, { ready, args: ['--host', '127.0.0.1', '--port', '0'], exit })
  expect(root.cmdline).toMatchObject({ host: '127.0.0.1', port: 0 })
  const listener = () => undefined
  root.cmdline.onReady(listener)
  expect(ready.onReady).toHaveBeenCalledWith(listener)
  root.appExit(3)
  expect(exit).toHaveBeenCalledWith(3)
})

test.each([['--port', '65536'], ['--port', '1e3'], ['--port', ''], ['--port'], ['--other']])(
  '%s %s is refused',
  (...args) => {
    const options = { ready: { onReady: () => () => undefined }, args, exit: () => undefined }
    expect(() => provideCmdline(new Context(), options)).toThrow()
  },
)
