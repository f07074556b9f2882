import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { dark, light, shared } from './tokens.ts'

export interface ThemeSnapshot {
  preference: 'system' | 'light' | 'dark'
  active: {
    colorScheme: 'light' | 'dark'
    /** Values by the names of the style variables. */
    tokens: Readonly<Record<string, string>>
  }
  /** In pixels. */
  fontSizes: { text: number; code: number; terminal: number }
  /** An empty text stands for the page's own choice. */
  fontFamilies: { text: string; code: string; terminal: string }
}

export interface Theme {
  getTheme(): ThemeSnapshot
}

declare module '@kestrove-ai/ravlin' {
  interface Events {
    'theme/change': (theme: ThemeSnapshot) => void
  }
}

const DEFAULT_TEXT_SIZE = 15

type Settings = Readonly<Record<string, unknown>>

/** Follows the settings and, without a preference there, the system. */
export function provideTheme(ctx: PageContext): void {
  // The settings arrive after the first picture is drawn, so the last ones are remembered here.
  const settings = createSnapshotStore<Settings>({}, { persist: 'kvr.theme.settings' })
  const system = matchMedia('(prefers-color-scheme: dark)')
  let current = themeOf(settings.getSnapshot(), system.matches)
  ctx.provide('theme', { getTheme: () => current })

  ctx.effect(() => {
    const update = () => {
      const next = themeOf(settings.getSnapshot(), system.matches)
      if (JSON.stringify(next) === JSON.stringify(current)) return
      current = next
      ctx.emit('theme/change', current)
    }
    system.addEventListener('change', update)
    const off = settings.subscribe(update)
    return () => {
      off()
      system.removeEventListener('change', update)
    }
  }, 'ui-theme: colours of the system')
  ctx.inject(['configForms'], (scope) => {
    const form = scope.configForms.get('ui-theme')
    const follow = () => {
      const { status, value } = form.getSnapshot()
      if (status === 'ready') settings.set(value ?? {})
    }
    follow()
    scope.effect(() => form.subscribe(follow), 'ui-theme: settings')
  })
}

function themeOf(value: Settings, systemDark: boolean): ThemeSnapshot {
  const preference = value.preference === 'light' || value.preference === 'dark' ? value.preference : 'system'
  const colorScheme = preference === 'system' ? (systemDark ? 'dark' : 'light') : preference
  const text = typeof value.textSize === 'number' ? value.textSize : DEFAULT_TEXT_SIZE
  return {
    preference,
    active: { colorScheme, tokens: { ...shared, ...(colorScheme === 'dark' ? dark : light) } },
    fontSizes: { text, code: text - 2, terminal: text - 2 },
    fontFamilies: { text: '', code: '', terminal: '' },
  }
}
