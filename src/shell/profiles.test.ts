/*
 * Drives the profile menu of the tray without a window or a real restart. The profile service gets
 * functions that write down their calls, and the runtime is a stub that keeps the registered item
 * and the submit callback. The test then reads labels and states and invokes the commands in turn.
 */
import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { DesktopProfileSummary } from '../profiles/profile-manager.ts'
import { type DesktopProfileBootstrap, DesktopProfileService } from '../profiles/profile-service.ts'
import type { DesktopTrayItem } from '../window/tray-menu.ts'
import * as selector from './profiles.ts'

/**
 * A usable profile by default; `more` is spread last, so its fields win.
 */
const profile = (name: string, more: Partial<DesktopProfileSummary> = {}): DesktopProfileSummary => ({
  name,
  dir: `/profiles/${name}`,
  exists: true,
  bundles: [],
  webCapable: true,
  ...more,
})

test('the native menu shows the profiles, switches and adds', async () => {
  const calls: string[] = []
  const ctx = new Context()
  await ctx.plugin(DesktopProfileService, {
    current: { name: 'desktop', dir: '/profiles/desktop' },
    // The detail of the problem must not show in the menu, where `odd` is merely marked as
    // unavailable.
    list: () => [profile('desktop'), profile('work'), profile('odd', { webCapable: false, problem: 'secret detail' })],
    create: (name) => {
      calls.push(`create ${name}`)
      return profile(name)
    },
    persistSelection: async (name) => void calls.push(`persist ${name}`),
    requestRestart: async () => void calls.push('restart'),
  } satisfies DesktopProfileBootstrap)
  const items = new Set<DesktopTrayItem>()
  let submit: ((name: string) => unknown) | undefined
  const runtime = {
    locale: 'en' as DesktopLocale,
    registerTrayItem: (item: DesktopTrayItem) => {
      items.add(item)
      // Disposing takes the item out of the set, so the size of the set tells at the end whether
      // the plugin cleaned up.
      return { refresh: () => undefined, dispose: () => items.delete(item) }
    },
    openProfileCreateWindow: ({ onSubmit }: { onSubmit(name: string): unknown }) => {
      submit = onSubmit
    },
  }
  ctx.provide('desktopRuntime', runtime as never)
  const plugin = await ctx.plugin(selector)

  const [item] = items
  // Labels are functions and are called anew here, so the change to `zh` shows without registering
  // the item again.
  const shown = () => [item!.label(), ...item!.submenu!().map((command) => command.label())]
  expect([item!.group, item!.order, items.size]).toEqual(['profiles', 10, 1])
  expect(shown()).toEqual(['Profile: desktop', 'desktop', 'work', 'odd (Unavailable for Desktop)', 'Add Profile…'])
  runtime.locale = 'zh'
  expect(shown()).toEqual(['配置文件：desktop', 'desktop', 'work', 'odd（不可用于桌面端）', '添加配置…'])

  const [current, work, odd, add] = item!.submenu!()
  expect([current, work, odd].map((command) => [command!.checked?.(), command!.enabled?.()])).toEqual([
    [true, true],
    [false, true],
    [false, false],
  ])
  // Choosing the profile that already runs must neither save nor restart.
  await current!.invoke()
  expect(calls).toEqual([])
  await add!.invoke()
  await submit!('new')
  expect(calls).toEqual(['create new', 'persist new', 'restart'])
  // The stubbed restart returns without ending anything, so the switch to `new` is still pending
  // and a second one is refused.
  await expect(work!.invoke()).rejects.toThrow('already pending')

  await plugin.dispose()
  expect(items.size).toBe(0)
})
