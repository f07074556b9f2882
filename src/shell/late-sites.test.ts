/*
 * Checks that `offerSites` registers no site tool when it is called, and that the first agent step
 * waits until `site_run` is there before it goes on.
 */
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { offerSites } from './late-sites.ts'

test('an agent finds the tools for sites at its first step, and no start loads them before', async () => {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  const register = vi.fn((_tool: { name: string }) => () => undefined)
  const services = { webServer: { port: 1, register }, tools: { register }, systemPrompt: { section: register } }
  for (const [name, service] of Object.entries({ ...services, connection: {}, desktopNpm: {} }))
    ctx.provide(name, service)
  offerSites(ctx, async () => true)
  const hasTool = () => register.mock.calls.some(([{ name }]) => name === 'site_run')
  expect(hasTool()).toBe(false)

  const answer = { kind: 'continue' } as const
  const step = vi.fn(async () => {
    expect(hasTool()).toBe(true)
    return answer
  })
  // Raised from an isolated context, as the listener is registered with `global: true`. The step's
  // own answer must come back unchanged.
  expect(await ctx.isolate('agent').waterfall('agent/pre-step', {} as never, step)).toBe(answer)
})
