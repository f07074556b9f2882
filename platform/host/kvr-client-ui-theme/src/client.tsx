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

/** Linux takes long to find that it lacks the fonts of other systems, and the first drawing would wait for that. */
const SYSTEM_FONTS = /^Linux/.test(navigator.platform) ? 'Inter' : '-apple-system, "Segoe UI Variable Text", "Segoe UI"'

export function apply(ctx: PageContext): void {
  const styles = `:root { --kvr-font-family-system: ${SYSTEM_FONTS} }\n${base}`
  ctx.effect(() => installStyles('@kestrove-ai/kvr-client-ui-theme', 'base', styles), 'ui-theme: base styles')
  provideTheme(ctx)
}
