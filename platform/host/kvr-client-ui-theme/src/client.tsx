import type { PageContext } from '@kestrove-ai/kvr-client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import base from './base.css?inline'
import { type Theme, themeService } from './theme.ts'

export type { Theme, ThemeSnapshot } from './theme.ts'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    theme: Theme
  }
}

export const inject = ['configForms']

export function apply(ctx: PageContext): void {
  ctx.effect(() => installStyles('@kestrove-ai/kvr-client-ui-theme', 'base', base), 'ui-theme: base styles')
  ctx.effect(() => {
    const { theme, dispose } = themeService(ctx)
    ctx.provide('theme', theme)
    return dispose
  }, 'ui-theme: theme')
}
