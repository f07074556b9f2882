import type { PageContext } from '@kestrove-ai/kvr-client'
import { PAGES_GLOBAL } from './pages/offered-pages.ts'
import { showPages } from './pages/show-pages.tsx'
import { offerSessionDeletion } from './session-deletion.tsx'
import { nameTasksOfWorkspace } from './tasks/workspace-tasks.tsx'

export const inject = ['slots', 'locale', 'contextMenus', 'layout']

export function apply(ctx: PageContext): void {
  offerSessionDeletion(ctx)
  const offered = (globalThis as { [PAGES_GLOBAL]?: readonly string[] })[PAGES_GLOBAL]
  if (offered) showPages(ctx, offered)
  if (offered?.includes('tasks')) ctx.inject(['velquarinAuth'], nameTasksOfWorkspace)
}
