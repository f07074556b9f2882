import type { ConfigFormState } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, expect, test } from 'vitest'
import type { ThemeSnapshot } from './theme.ts'
import { provideTheme } from './theme.ts'

afterEach(() => localStorage.clear())

test('the theme follows the settings, remembers them for the next page, and falls back on the system', async () => {
  const system = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
  const form = createSnapshotStore<ConfigFormState>({ status: 'loading', writable: false })
  const open = () => {
    const ctx = new Context('page') as unknown as PageContext
    const heard: ThemeSnapshot[] = []
    ctx.on('theme/change', (theme) => void heard.push(theme))
    provideTheme(ctx)
    return { ctx, heard }
  }

  const { ctx, heard } = open()
  ctx.provide('configForms', { get: () => ({ ...form, set: async () => {} }) })
  expect(ctx.theme.getTheme()).toMatchObject({ preference: 'system', active: { colorScheme: system } })

  form.set({ status: 'ready', writable: true, value: { preference: 'dark', textSize: 19 } })
  expect(heard).toHaveLength(1)
  expect(heard[0]).toBe(ctx.theme.getTheme())
  expect(heard[0]).toMatchObject({ preference: 'dark', active: { colorScheme: 'dark' }, fontSizes: { text: 19 } })
  expect(open().ctx.theme.getTheme().preference).toBe('dark')

  // A host that is away for a moment changes nothing.
  form.set({ status: 'loading', writable: false })
  expect(heard).toHaveLength(1)
  form.set({ status: 'ready', writable: true, value: { preference: null } })
  expect(heard[1]).toMatchObject({ preference: 'system', active: { colorScheme: system }, fontSizes: { text: 15 } })
})
