/*
 * Registers a remote through which pages change settings and subscribe to the values of the
 * namespaces. The subscribers share one cached list of rows, which is built on demand, patched
 * when one namespace changes and thrown away when the loader's entries change.
 */
import { isDeepStrictEqual } from 'node:util'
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
  let rows: SettingsRow[] | undefined
  const describe = () => ctx.loader.entries.map(({ id }) => ({ ns: id, value: settings.pageValues(id) }))
  const tell = (next: SettingsRow[]) => {
    rows = next
    for (const send of pages) send(next)
  }
  ctx.on('loader/changed', () => {
    rows = undefined
    if (pages.size) tell(describe())
  })
  ctx.on('settings/document-updated', (ns) => {
    // Without a cached list there is nobody to tell, and the next subscriber has it computed anew.
    if (!rows) return
    const value = settings.pageValues(ns)
    // Pages hear nothing when their view is the same as before, as after a change to a field that
    // is hidden from them.
    if (rows.some((row) => row.ns === ns && isDeepStrictEqual(row.value, value))) return
    tell(rows.map((row) => (row.ns === ns ? { ns, value } : row)))
  })
  ctx.effect(() =>
    ctx.remotes.register(
      'settings',
      { update: checked(Change, (_call, ns, patch) => settings.update(ns, patch)) },
      {
        describe: (send) => {
          pages.add(send)
          rows ??= describe()
          send(rows)
          return () => void pages.delete(send)
        },
      },
    ),
  )
}
