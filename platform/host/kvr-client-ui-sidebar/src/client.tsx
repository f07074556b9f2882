import type { PageContext, ShortcutRow, SlotEntry } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import css from './sidebar.css?inline'
import { LeadingButton, Sidebar, type SidebarServices } from './sidebar.tsx'
import { dictionaries } from './texts.ts'

export interface SidebarHooks {
  shortcuts: ExternalStore<readonly ShortcutRow[]>
  panels: ExternalStore<readonly SlotEntry[]>
}

/** One entry for each panel of the slot `main` that the sidebar leads to: by its key as `id`, its `label`, and its icon. */
const PANELS = 'sidebar.panel'

export const inject = ['slots', 'locale', 'layout', 'shortcuts']

export function apply(ctx: PageContext): void {
  const { slots, layout } = ctx
  const services: SidebarServices = {
    toggleSidebar: () => layout.toggleSidebar(),
    startSession: () => ctx.get('uiWorkspace')?.startSession(),
    openSettings: () => ctx.get('uiSettings')?.open(),
    openPanel: (id) => layout.selectPanel(id),
  }
  const panels: SidebarHooks['panels'] = {
    getSnapshot: () => slots.entries(PANELS),
    subscribe: (listener) => slots.subscribe(PANELS, listener),
  }
  const given = () => ({ ...services, hooks: { shortcuts: ctx.shortcuts.catalog, panels } })

  ctx.effect(() => installStyles('@kestrove-ai/kvr-client-ui-sidebar', 'sidebar', css), 'ui-sidebar: styles')
  ctx.effect(() => ctx.locale.register('sidebar', dictionaries), 'ui-sidebar: texts')
  ctx.effect(
    () =>
      slots.inject('sidebar', () =>
        slots.register(
          {
            name: 'sidebar',
            locale: 'sidebar',
            inject: given,
            children: {
              [PANELS]: { kind: 'list', scope: 'root', inline: true },
              'sidebar.workspaces': { kind: 'single', scope: 'root' },
              'sidebar.account.indicator': { kind: 'list', scope: 'root', inline: true },
            },
          },
          Sidebar,
        ),
      ),
    'ui-sidebar: column',
  )
  ctx.effect(
    () =>
      slots.inject('shell.leading', () =>
        slots.register({ name: 'shell.leading', locale: 'sidebar', inject: given }, LeadingButton),
      ),
    'ui-sidebar: button of the closed drawer',
  )
}
