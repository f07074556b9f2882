import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import base from './base.css?inline'
import { provideTheme, type Theme } from './theme.ts'

export type { Theme, ThemeSnapshot } from './theme.ts'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    theme: Theme
  }
}

export function apply(ctx: PageContext): void {
  ctx.effect(() => installStyles('@kestrove-ai/kvr-client-ui-theme', 'base', base), 'ui-theme: base styles')
  provideTheme(ctx)
}
