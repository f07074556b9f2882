/*
 * Registers the offered pages with the host, each as a panel in `main` and as an entry in the
 * sidebar. Titles and icons are there at once, while the content comes through a dynamic import
 * when the panel is first drawn. Both entries share the page's id, and its namespace joins the
 * titles to the texts that `panelOf` adds later.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { lazy, Suspense } from 'react'
import { PAGE_ENTRIES, type PageEntry } from './entries.ts'
import type { PanelProps } from './page.ts'

export function showPages(ctx: PageContext, offered: readonly string[]): void {
  // The order is the place in `PAGE_ENTRIES`, not in `offered`. If the first of three is not
  // offered, the others keep 1 and 2.
  for (const [order, entry] of PAGE_ENTRIES.entries()) {
    if (!offered.includes(entry.id)) continue
    // Sites and tasks run for an account, so where nobody can sign in they would be dead ends.
    if (entry.id === 'bots') showPage(ctx, entry, order)
    else ctx.inject(['velquarinAuth'], (scope) => showPage(scope, entry, order))
  }
}

function showPage(ctx: PageContext, { id, icon: Icon, titles }: PageEntry, order: number): void {
  const { slots, locale, layout } = ctx
  const namespace = `velquarin-ui.${id}`
  const t = locale.bind<{ title: string }>(namespace)
  // The undo function that `register` returns goes through `slots.inject` into the effect.
  const fill = (slot: string, register: () => () => void) =>
    ctx.effect(() => slots.inject(slot, register), `velquarin-ui: ${id} in ${slot}`)

  ctx.effect(() => locale.register(namespace, titles), `velquarin-ui: title of ${id}`)
  // The pages themselves are large, and no start waits for them.
  const Panel = lazy(async () => {
    const { panelOf } = await import('./panels.tsx')
    return { default: panelOf(ctx, id, namespace) }
  })
  // Without a fallback, the panel is empty until its module has come.
  const LazyPanel = (props: PanelProps) => (
    <Suspense>
      <Panel {...props} />
    </Suspense>
  )
  // Selecting no panel is how a page is left.
  const given = () => ({ close: () => layout.selectPanel(null) })
  fill('main', () => slots.register({ name: 'main', key: id, locale: namespace, inject: given }, LazyPanel))
  fill('sidebar.panel', () =>
    slots.register({ name: 'sidebar.panel', id, order, label: () => t('title') }, () => <Icon size={16} aria-hidden />),
  )
}
