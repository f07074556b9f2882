import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ComponentType } from 'react'
import css from './editor.css?inline'
import { EditorPanel } from './editor-panel.tsx'
import { texts } from './texts.ts'

/** A local site whose dev server runs. */
export interface RunningSite {
  name: string
  /** The folder of the project. */
  root: string
  url: string
  /** Stands below its page. On each new `occasion` the site may have changed. */
  Bar?: ComponentType<{ occasion: string }>
}

/** The page's service `siteEditor`: the site that shows beside the conversation. */
export interface SiteEditor extends ExternalStore<RunningSite | null> {
  open(site: RunningSite): void
  close(): void
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    siteEditor: SiteEditor
  }
}

const SLOT = 'desktop.visual-editor'
const NS = 'site-editor'

export const inject = ['slots', 'locale', 'layout']

export function apply(ctx: PageContext): void {
  const { slots, locale, layout } = ctx
  const site = createSnapshotStore<RunningSite | null>(null)
  const close = () => site.set(null)
  ctx.effect(() => locale.register(NS, texts), 'site editor: texts')
  ctx.effect(() => installStyles('kvr-plugin-astro-visual-editor', 'panel', css), 'site editor: styles')
  ctx.effect(
    () =>
      slots.inject(SLOT, () =>
        slots.register({ name: SLOT, locale: NS, inject: () => ({ close, hooks: { site } }) }, EditorPanel),
      ),
    'site editor: panel',
  )
  ctx.provide('siteEditor', {
    getSnapshot: site.getSnapshot,
    subscribe: site.subscribe,
    open(running) {
      site.set(running)
      layout.selectPanel(null)
    },
    close,
  })
}
