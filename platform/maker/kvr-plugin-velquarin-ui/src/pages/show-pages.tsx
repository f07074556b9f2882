import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { type ExternalStore, useStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type { VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { bots } from '../bots/bots-page.tsx'
import { sites } from '../sites/sites-page.tsx'
import { tasks } from '../tasks/tasks-page.tsx'
import css from './list-page.css?inline'
import type { Page, PanelProps } from './page.ts'
import { commonTexts } from './texts.ts'

/** In the order of the sidebar. */
const PAGES: readonly Page[] = [sites, tasks, bots]

export function showPages(ctx: PageContext, offered: readonly string[]): void {
  ctx.effect(() => installStyles('kvr-plugin-velquarin-ui', 'list-page', css), 'velquarin-ui: styles of pages')
  for (const page of PAGES) if (offered.includes(page.id)) showPage(ctx, page)
}

function showPage(ctx: PageContext, { id, icon: Icon, texts, Panel, inject }: Page): void {
  const { slots, locale, layout } = ctx
  const namespace = `velquarin-ui.${id}`
  const t = locale.bind(namespace)
  const fill = (slot: string, register: () => () => void) =>
    ctx.effect(() => slots.inject(slot, register), `velquarin-ui: ${id} in ${slot}`)

  ctx.effect(() => locale.register(namespace, commonTexts), `velquarin-ui: common texts of ${id}`)
  ctx.effect(() => locale.register(namespace, texts), `velquarin-ui: texts of ${id}`)
  // With another account it begins anew, so that nothing of the last one is left.
  const PanelOfAccount = (props: PanelProps) => (
    <Panel
      key={useStore<VelquarinAuthSnapshot | undefined, string>(ctx.get('velquarinAuth') ?? NOBODY, accountOf)}
      {...props}
    />
  )
  const given = () => ({ close: () => layout.selectPanel(null), ...inject?.(ctx) })
  fill('main', () => slots.register({ name: 'main', key: id, locale: namespace, inject: given }, PanelOfAccount))
  fill('sidebar.panel', () =>
    slots.register({ name: 'sidebar.panel', id, label: () => t('title') }, () => <Icon size={16} aria-hidden />),
  )
}

/** Where nobody can sign in. */
const NOBODY: ExternalStore<undefined> = { getSnapshot: () => undefined, subscribe: () => () => undefined }

function accountOf(signIn: VelquarinAuthSnapshot | undefined): string {
  return `${signIn?.user?.id} ${signIn?.tenant?.id}`
}
