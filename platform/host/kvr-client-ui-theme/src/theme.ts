import type { PageContext } from '@kestrove-ai/kvr-client'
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

export const DEFAULT_TEXT_SIZE = 15

/** Follows the settings and, without a preference there, the system. */
export function themeService(ctx: PageContext): { theme: Theme; dispose: () => void } {
  const settings = ctx.configForms.get('ui-theme')
  const system = matchMedia('(prefers-color-scheme: dark)')
  let current = themeOf(settings.getSnapshot().value, system.matches)

  const update = () => {
    const next = themeOf(settings.getSnapshot().value, system.matches)
    if (JSON.stringify(next) === JSON.stringify(current)) return
    current = next
    ctx.emit('theme/change', current)
  }
  system.addEventListener('change', update)
  const off = settings.subscribe(update)
  return {
    theme: { getTheme: () => current },
    dispose() {
      off()
      system.removeEventListener('change', update)
    },
  }
}

function themeOf(value: Readonly<Record<string, unknown>> = {}, systemDark: boolean): ThemeSnapshot {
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
