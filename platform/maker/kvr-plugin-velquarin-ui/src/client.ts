import type { PageContext } from '@kestrove-ai/kvr-client'
import { PAGES_GLOBAL } from './pages/offered-pages.ts'
import { offerSessionDeletion } from './session-deletion.tsx'

export const inject = ['slots', 'locale', 'contextMenus', 'layout']

export async function apply(ctx: PageContext): Promise<void> {
  offerSessionDeletion(ctx)
  const offered = (globalThis as { [PAGES_GLOBAL]?: readonly string[] })[PAGES_GLOBAL]
  if (!offered) return
  const { showPages } = await import('./pages/show-pages.tsx')
  showPages(ctx, offered)
}
