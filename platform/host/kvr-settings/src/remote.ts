import { checked } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-connection'
import type { SettingsRow } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import type { SettingsService } from './settings.ts'

const Change = z.tuple([z.string(), z.record(z.string(), z.unknown())])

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
      { update: checked(Change, (_call, ns, patch) => settings.update(ns, patch)) },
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
