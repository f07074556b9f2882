/*
 * Checks that both folder routes answer on macOS and Windows and are missing on Linux.
 */
import { expect, test } from 'vitest'
import { hostWithPage } from '../common/test-page.ts'
import { registerPrivateRoutes } from './private-routes.ts'

test.each([
  ['darwin', 200],
  ['win32', 200],
  ['linux', 404],
])('on %s the folder dialog answers the page with %i', async (platform, status) => {
  const runtime = { platform, pickDirectory: async () => null, validateDirectory: async () => true }
  // The other parts can be left out, as the routes use them when they are asked, not when they are
  // registered.
  const send = await hostWithPage({}, (ctx) => registerPrivateRoutes(ctx, { runtime, globalMemoryFile: '' } as never))
  const answers = [
    await send('/_kvr/desktop/pick-directory', 'POST'),
    await send('/_kvr/desktop/validate-directory', 'POST', { path: '/work' }),
  ]
  expect(answers.map((answer) => answer.status)).toEqual([status, status])
})
