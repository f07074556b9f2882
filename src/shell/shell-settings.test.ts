import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import type { DesktopShellConfig } from './shell-settings.ts'
import { DESKTOP_SETTINGS_NAMESPACE, desktopLocalePreference, watchStartupSettings } from './shell-settings.ts'

const turn = () => new Promise((resolve) => setImmediate(resolve))

test('only a lasting change of what counts at the start asks for a restart, once', async () => {
  const ctx = new Context()
  const settings = { port: 43120, mode: 'compatibility', agentTeamEnabled: true, logLevel: 'info' }
  const config = Object.fromEntries(
    Object.keys(settings).map((name) => [name, { get: () => settings[name as keyof typeof settings] }]),
  ) as unknown as DesktopShellConfig
  const requestRestart = vi.fn().mockResolvedValue(undefined)
  const change = (changed: Partial<typeof settings>, ns = DESKTOP_SETTINGS_NAMESPACE) => {
    Object.assign(settings, changed)
    ctx.emit('settings/document-updated', ns)
  }
  const stop = watchStartupSettings(ctx, config, requestRestart)

  change({ logLevel: 'debug' })
  change({ port: 1 })
  change({ port: 43120 })
  await turn()
  expect(requestRestart).not.toHaveBeenCalled()

  change({ agentTeamEnabled: false })
  change({ port: 1 })
  change({}, 'another')
  await turn()
  expect(requestRestart).toHaveBeenCalledOnce()

  // The user has declined it.
  change({ logLevel: 'error' })
  await turn()
  expect(requestRestart).toHaveBeenCalledOnce()
  change({ port: 43120, agentTeamEnabled: true })
  change({ port: 1, agentTeamEnabled: false })
  await turn()
  expect(requestRestart).toHaveBeenCalledTimes(2)

  change({ port: 2 })
  stop()
  change({ port: 3 })
  await turn()
  expect(requestRestart).toHaveBeenCalledTimes(2)
})

test('the language of native texts follows the interface, when that has one', () => {
  const values = [{ preference: 'zh-Hant' }, { preference: 'fr' }, {}, undefined]
  expect(values.map(desktopLocalePreference)).toEqual(['zh', 'en', undefined, undefined])
})
