/*
 * Puts the page's frame in the root slot and provides the `layout` service that steers it. One
 * store, made in apply, joins the two: the service's calls change it and Frame draws from it.
 * Choosing a panel and beginning a navigation both abort the same controller, so work for the
 * place the user has left learns that it is too late. The theme is written to the document from
 * here too.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type {} from '@kestrove-ai/kvr-client-ui-theme/client'
import { Frame } from './frame.tsx'
import css from './layout.css?inline'
import { layoutStore, type PanelInfo } from './store.ts'
import { presentTheme } from './theme-presenter.ts'

export type { PanelInfo } from './store.ts'

/** The page's frame: which panel the main column shows, and the sidebar beside it. */
export interface Layout {
  readonly panelInfo: ExternalStore<PanelInfo>
  /** Shows the entry of the slot `main` with this key; null shows the conversation. Ends the navigation under way. */
  selectPanel(panelId: string | null): void
  /** For whoever is about to show something that takes time: its signal aborts when the user goes elsewhere. */
  beginNavigation(): AbortSignal
  toggleSidebar(): void
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    layout: Layout
  }
  interface RootHooks {
    panelInfo: ExternalStore<PanelInfo>
  }
}

export const inject = ['slots', 'theme', 'locale', 'shortcuts']

export function apply(ctx: PageContext): void {
  const { slots } = ctx
  const store = layoutStore.create()
  // A view of the store that hands out only the panel part; subscribing is still to the whole
  // store.
  const panelInfo = { getSnapshot: () => store.getSnapshot().panelInfo, subscribe: store.subscribe }
  let navigation = new AbortController()
  // Asks the slot anew each time, so panels registered after apply count too.
  const hasPanel = (key: string) => slots.entries('main').some(({ options }) => options.key === key)

  const layout: Layout = {
    panelInfo,
    selectPanel(panelId) {
      // Checked before anything changes: an unknown key leaves both the shown panel and the
      // navigation under way as they were.
      if (panelId !== null && !hasPanel(panelId))
        throw new Error(`layout.selectPanel: main panel "${panelId}" is not registered`)
      navigation.abort()
      store.actions.selectPanel(panelId)
    },
    beginNavigation() {
      // Only the latest navigation stays alive. Begin A, then B: A's signal is aborted and B's is
      // fresh.
      navigation.abort()
      navigation = new AbortController()
      return navigation.signal
    },
    toggleSidebar: store.actions.toggleSidebar,
  }

  ctx.effect(() => installStyles('@kestrove-ai/kvr-client-ui-layout', 'frame', css), 'ui-layout: styles')
  ctx.effect(
    () =>
      ctx.locale.register('shortcuts.layout', {
        en: { toggle: 'Toggle left sidebar' },
        zh: { toggle: '展开／收起左侧栏' },
      }),
    'ui-layout: texts',
  )
  ctx.provide('layout', layout)
  ctx.effect(() => slots.provideRoot('panelInfo', panelInfo), 'ui-layout: panel hook')
  ctx.effect(
    () =>
      slots.register(
        {
          name: 'root',
          locale: 'common',
          store: { create: () => store },
          children: {
            sidebar: { kind: 'single', scope: 'root' },
            main: { kind: 'keyed', scope: 'root' },
            'shell.overlay': { kind: 'list', scope: 'root' },
            'shell.leading': { kind: 'single', scope: 'root' },
          },
        },
        Frame,
      ),
    'ui-layout: frame',
  )
  ctx.effect(
    () =>
      slots.subscribe('main', () => {
        // When the entry of the open panel is gone, the conversation takes its place. This calls
        // the store directly, so a navigation under way isn't aborted.
        const { activePanelId } = panelInfo.getSnapshot()
        if (activePanelId !== null && !hasPanel(activePanelId)) store.actions.selectPanel(null)
      }),
    'ui-layout: panels that went away',
  )
  ctx.effect(() => ctx.shortcuts.register(toggleShortcut(ctx, layout)), 'ui-layout: shortcut')
  ctx.effect(() => {
    const presenter = presentTheme(ctx.theme.getTheme())
    const off = ctx.on('theme/change', presenter.apply)
    return () => {
      // Stops listening first, so that no theme change is written after the presenter has cleaned
      // up.
      off()
      presenter.dispose()
    }
  }, 'ui-layout: theme presenter')
  // Reads `navigation` only at cleanup, and so aborts the latest controller rather than the one
  // made at the start.
  ctx.effect(() => () => navigation.abort(), 'ui-layout: navigation')
}

function toggleShortcut(ctx: PageContext, layout: Layout): Parameters<PageContext['shortcuts']['register']>[0] {
  const t = ctx.locale.bind('shortcuts.layout')
  const keys = { code: 'KeyB', modifiers: ['primary'] } as const
  return {
    id: 'sidebar.left.toggle',
    label: () => t('toggle'),
    defaults: { 'desktop:macos': keys, 'desktop:windows': keys, 'desktop:linux': keys },
    regions: ['page', 'editable'],
    // While a modal is open the keys are passed on and the sidebar stays as it is.
    resolve: ({ modal }) => (modal ? { status: 'pass' } : { status: 'handled', run: layout.toggleSidebar }),
  }
}
