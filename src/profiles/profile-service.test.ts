import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopProfileSummary } from './profile-manager.ts'
import { type DesktopProfileBootstrap, DesktopProfileService } from './profile-service.ts'
import type { MenuRuntime } from './profiles.ts'
import * as selector from './profiles.ts'

const profile = (name: string, more: Partial<DesktopProfileSummary> = {}): DesktopProfileSummary => ({
  name,
  dir: `/profiles/${name}`,
  exists: true,
  bundles: [],
  webCapable: true,
  ...more,
})

/** A launcher that notes what it is asked, and refuses a selection of "bad". */
async function host(more: Partial<DesktopProfileBootstrap> = {}) {
  const calls: string[] = []
  const ctx = new Context()
  const fiber = await ctx.plugin(DesktopProfileService, {
    current: { name: 'desktop', dir: '/profiles/desktop' },
    list: () => [profile('desktop'), profile('work'), profile('odd', { webCapable: false, problem: 'secret detail' })],
    create: (name) => {
      calls.push(`create ${name}`)
      return profile(name)
    },
    persistSelection: async (name) => {
      calls.push(`persist ${name}`)
      if (name === 'bad') throw new Error('refused')
    },
    requestRestart: async () => void calls.push('restart'),
    ...more,
  } satisfies DesktopProfileBootstrap)
  return { ctx, fiber, calls, profiles: ctx.desktopProfiles }
}

test('a switch is recorded once and then restarts; no other can follow it', async () => {
  const { profiles, calls } = await host()
  const refused = profiles.select('bad')
  const first = profiles.select('work')
  await expect(refused).rejects.toThrow('refused')
  await first
  const [again, other] = [profiles.select('work'), profiles.select('web')]
  await again
  await expect(other).rejects.toThrow(
    'kvr-plugin-desktop: profile "work" is already pending; cannot select "web" before restart',
  )
  await profiles.select('desktop')
  expect(calls).toEqual(['persist bad', 'persist work', 'restart'])
})

test('callers of one running switch share it', async () => {
  const { profiles, calls } = await host()
  const first = profiles.select('work')
  expect(profiles.select('work')).toBe(first)
  await first
  expect(calls).toEqual(['persist work', 'restart'])
})

test('a restart that failed can be asked for again without recording again', async () => {
  const calls: string[] = []
  const { profiles } = await host({
    persistSelection: (name) => void calls.push(name),
    requestRestart: async () => {
      calls.push('restart')
      if (calls.length < 3) throw new Error('not now')
    },
  })
  await expect(profiles.select('work')).rejects.toThrow('not now')
  await expect(profiles.select('web')).rejects.toThrow('already pending')
  await profiles.select('work')
  expect(calls).toEqual(['work', 'restart', 'restart'])
})

test('after its generation the service refuses everything', async () => {
  const pending = Promise.withResolvers<void>()
  const wait = () => pending.promise
  const { profiles, fiber, calls } = await host({ delete: wait, persistSelection: wait })
  expect(profiles.canDelete('work')).toBe(false)
  const late = [profiles.delete('work'), profiles.select('work')]
  await fiber.dispose()
  pending.resolve()
  const disposed = 'kvr-plugin-desktop: desktopProfiles service disposed'
  for (const completion of [...late, profiles.select('desktop')]) await expect(completion).rejects.toThrow(disposed)
  const uses = [
    () => profiles.current,
    () => profiles.list(),
    () => profiles.create('x'),
    () => profiles.canDelete('x'),
  ]
  for (const use of uses) expect(use).toThrow(disposed)
  expect(calls).toEqual([])
})

test('the native menu shows the profiles, switches and adds', async () => {
  const { ctx, calls } = await host()
  const items = new Set<Parameters<MenuRuntime['registerTrayItem']>[0]>()
  let submit: ((name: string) => Promise<void>) | undefined
  const runtime: MenuRuntime & { locale: DesktopLocale } = {
    locale: 'en',
    registerTrayItem: (item) => {
      items.add(item)
      return { dispose: () => items.delete(item) }
    },
    openProfileCreateWindow: ({ onSubmit }) => {
      submit = onSubmit
    },
  }
  ctx.provide('desktopRuntime', runtime as never)
  const plugin = await ctx.plugin(selector)

  const [item] = items
  const shown = () => [item!.label(), ...item!.submenu().map((command) => command.label())]
  expect([item!.group, item!.order, items.size]).toEqual(['profiles', 10, 1])
  expect(shown()).toEqual(['Profile: desktop', 'desktop', 'work', 'odd (Unavailable for Desktop)', 'Add Profile…'])
  runtime.locale = 'zh'
  expect(shown()).toEqual(['配置文件：desktop', 'desktop', 'work', 'odd（不可用于桌面端）', '添加配置…'])

  const [current, work, odd, add] = item!.submenu()
  expect([current, work, odd].map((command) => [command!.checked?.(), command!.enabled?.()])).toEqual([
    [true, true],
    [false, true],
    [false, false],
  ])
  await current!.invoke()
  expect(calls).toEqual([])
  await add!.invoke()
  await submit!('new')
  expect(calls).toEqual(['create new', 'persist new', 'restart'])
  await expect(work!.invoke()).rejects.toThrow('already pending')

  await plugin.dispose()
  expect(items.size).toBe(0)
})
