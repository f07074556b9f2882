import type {} from '@kestrove-ai/kvr-connection'
import type { SettingsRemote, SettingsRow } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { SettingsService } from './settings.ts'

/** The remote `settings`: the page's forms read and change the namespaces through it. */
export function offerSettings(ctx: Context, settings: SettingsService): void {
  const pages = new Set<(rows: SettingsRow[]) => void>()
  const describe = () => settings.describe().map(({ ns, value }) => ({ ns, value }))
  const tell = () => {
    if (!pages.size) return
    const rows = describe()
    for (const send of pages) send(rows)
  }
  ctx.on('settings/document-updated', tell)
  ctx.on('loader/changed', tell)
  ctx.effect(() =>
    ctx.remotes.register(
      'settings',
      { update: (_call, ...[ns, patch]: Parameters<SettingsRemote['update']>) => settings.update(ns, patch) },
      {
        describe: (send) => {
          pages.add(send)
          send(describe())
          return () => void pages.delete(send)
        },
      },
    ),
  )
}
