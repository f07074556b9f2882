import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { selectDesktopProfile } from '../src/profiles/profile-selection-state.ts'
import { type Desktop, machine } from './desktop.ts'

const GREETING = 'kvr-plugin-greeting'

/** Writes a plugin package into a folder of the user's own. */
function writePlugin(folder: string): string {
  mkdirSync(folder, { recursive: true })
  const manifest = {
    name: GREETING,
    version: '1.0.0',
    type: 'module',
    exports: './index.js',
    kvr: { bundle: { patch: 'ravlin.patch.yml' } },
  }
  writeFileSync(path.join(folder, 'package.json'), JSON.stringify(manifest))
  writeFileSync(path.join(folder, 'ravlin.patch.yml'), `- insert: [{ id: greeting, name: ${GREETING} }]\n`)
  writeFileSync(path.join(folder, 'index.js'), `export const apply = (ctx) => void ctx.provide('greeting', 'hello')\n`)
  return `file:${folder}`
}

const greeting = (desktop: Desktop) => desktop.run(({ ctx }) => ctx.get('greeting') ?? 'none')

test('a plugin comes into a profile, is switched off and on, and goes with the profile', async () => {
  const { start, home, hostHome, userData } = machine()
  const selection = path.join(userData, 'profile-selection', 'state.json')
  const plugin = writePlugin(path.join(home, 'greeting'))

  const first = await start()
  await first.healthy()
  await first.run(({ ctx }) => void ctx.get('desktopProfiles')!.create('work'))
  expect(await first.stop()).toBe(143)
  selectDesktopProfile(selection, hostHome, 'work')

  const installing = await start()
  await installing.healthy()
  const installed = await installing.run(
    async ({ ctx }, target, packageName, invokingDir) => {
      const recovery = { packageName, packageVersion: target, receiptId: 'receipt:greeting' }
      const operation = await ctx.get('desktopPnpm')!.installPlugin({ invokingDir, recovery })
      let text = ''
      for (const stream of [operation.stdout, operation.stderr]) stream.on('data', (data) => (text += data))
      return { ...(await operation.done), text }
    },
    plugin,
    GREETING,
    home,
  )
  expect(installed.exitCode, installed.text).toBe(0)
  expect(await greeting(installing)).toBe('none')
  await installing.stop()

  for (const { enabled, found } of [
    { enabled: false, found: 'hello' },
    { enabled: true, found: 'none' },
  ]) {
    const running = await start()
    await running.healthy()
    expect(await greeting(running)).toBe(found)
    const change = await running.run(
      ({ ctx }, name, on) => ctx.get('pluginManager')!.setBundleEnabled(name, on),
      GREETING,
      enabled,
    )
    expect(change).toMatchObject({ changed: true, application: 'restart' })
    await running.stop()
  }

  const last = await start()
  await last.healthy()
  expect(await greeting(last)).toBe('hello')
  await last.stop()

  selectDesktopProfile(selection, hostHome, 'desktop')
  const desktop = await start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => ctx.get('desktopProfiles')!.delete('work'))
  expect(existsSync(path.join(hostHome, 'profiles', 'work'))).toBe(false)
  await desktop.stop()
}, 120_000)
