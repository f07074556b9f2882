import type {} from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import { VELQUARIN_LOCAL_SITES_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import { PAGES_GLOBAL, type PageId } from './pages/offered-pages.ts'
import { AUTOMATIONS_ROUTE } from './tasks/tasks-api.ts'

export const name = 'kvr-plugin-velquarin-ui'

/** Tells the page which pages the host can serve. The others would be dead entries. */
export function apply(ctx: Context): void {
  ctx.on('webserver/index-inject', (rows) => {
    const isThere: Record<PageId, boolean> = {
      sites: ctx.webServer.serves(VELQUARIN_LOCAL_SITES_ROUTE),
      tasks: ctx.webServer.serves(AUTOMATIONS_ROUTE),
      bots: ctx.has('desktopBotTemplateMarket'),
    }
    const value = Object.entries(isThere).flatMap(([id, there]) => (there ? [id] : []))
    if (value.length) rows.push({ kind: 'global', name: PAGES_GLOBAL, value })
  })
}
