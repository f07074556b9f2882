import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { apply, Config } from './index.ts'

const { config } = Config.bind({})

test('in a host without the desktop, the plugin says so and does nothing', async () => {
  const ctx = new Context()
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  onTestFinished(() => write.mockRestore())
  await apply(ctx, config)
  expect(write.mock.calls.join()).toMatch(
    /^kvr-plugin-desktop: this profile.*\nStart it with `kvr-desktop`.*\n.*boot\.\n$/,
  )
  expect(ctx.get('desktopBrowser')).toBeUndefined()
})

test.each([
  ['the desktop profile did not provide ctx.connection', {}],
  ['the launcher did not provide ctx.appExit', { connection: {} }],
  [
    'desktop shell requires a loopback Web server',
    { connection: {}, appExit: () => {}, webServer: { host: '0.0.0.0', port: 1 } },
  ],
])('%s', async (message, services) => {
  const ctx = new Context()
  ctx.provide('desktopRuntime', {} as never)
  for (const [name, service] of Object.entries(services)) ctx.provide(name, service)
  await expect(apply(ctx, config)).rejects.toThrow(`kvr-plugin-desktop: ${message}`)
})
