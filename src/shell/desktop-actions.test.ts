import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { DesktopActionsService } from './desktop-actions.ts'

test('plugins share one restart, which may be tried again after a failure, and nothing after the end', async () => {
  const ctx = new Context()
  const calls: string[] = []
  let refused = true
  let agrees = true
  const fiber = await ctx.plugin(DesktopActionsService, {
    openTerminal: () => calls.push('terminal'),
    mayInterrupt: async () => agrees,
    requestRestart: () => {
      calls.push('restart')
      if (refused) throw new Error('not yet')
      return Promise.resolve()
    },
  })
  const { desktopActions: actions } = ctx
  actions.openTerminal()
  const attempts = await Promise.allSettled([actions.requestRestart(), actions.requestRestart()])
  expect(attempts.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  refused = false
  agrees = false
  await actions.requestRestart()
  agrees = true
  await Promise.all([actions.requestRestart(), actions.requestRestart()])
  await actions.requestRestart()
  expect(calls).toEqual(['terminal', 'restart', 'restart'])

  await fiber.dispose()
  const disposed = 'kvr-plugin-desktop: desktopActions service disposed'
  expect(() => actions.openTerminal()).toThrow(disposed)
  await expect(actions.requestRestart()).rejects.toThrow(disposed)
  expect(calls).toHaveLength(3)
})
