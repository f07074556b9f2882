/*
 * Puts the settings into the page: a panel in the main slot, three sections inside it, and a
 * `uiSettings` service that opens it. The `section` store carries the choice from both the service
 * and the panel, and `models` carries the watched catalog to the model section. What is set up
 * here is registered as an effect that returns its own undoing.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ModelCatalog } from '@kestrove-ai/kvr-session'
import { AppearanceSection, LanguageSection } from './appearance.tsx'
import { ModelSection } from './model.tsx'
import { showRefusedTools } from './refused-tools.tsx'
import css from './settings.css?inline'
import { SettingsPanel } from './settings-panel.tsx'
import type { Texts } from './texts/en.ts'
import { texts } from './texts.ts'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    uiSettings: {
      /** Shows the settings, at the section with this id when one is given. */
      open(section?: string): void
    }
  }
}

/**
 * The services that `apply` takes from the context; one that it newly uses belongs here too.
 */
export const inject = ['slots', 'locale', 'layout', 'configForms', 'remote']

export function apply(ctx: PageContext): void {
  const { slots, layout, configForms } = ctx
  const t = ctx.locale.bind<Texts>('settings')
  // Null until a section has been chosen.
  const section = createSnapshotStore<string | null>(null)
  const models = createSnapshotStore<ModelCatalog | null>(null)

  ctx.provide('uiSettings', {
    open(id) {
      // The section is set before the panel is selected, so the panel finds it on opening. Without
      // an id the earlier choice stays.
      if (id) section.set(id)
      layout.selectPanel('settings')
    },
  })
  ctx.effect(() => installStyles('@kestrove-ai/kvr-client-ui-settings', 'settings', css), 'ui-settings: styles')
  ctx.effect(() => ctx.locale.register('settings', texts), 'ui-settings: texts')
  // The catalog needs `remote.models` on top of the services above, so its watch sits in a scope
  // of its own. Until a catalog arrives the store holds null.
  ctx.inject(['remote.models'], (scope) => {
    scope.effect(() => scope.remote.$watch('models', 'catalog', [], models.set), 'ui-settings: models')
  })
  ctx.effect(
    () =>
      slots.inject('main', () =>
        slots.register(
          {
            name: 'main',
            key: 'settings',
            locale: 'settings',
            // What the panel is given: two actions, and under `hooks` two sources to read and
            // subscribe to. The list of sections is wrapped in the same shape as a store, so that
            // the panel can follow sections that come and go.
            inject: () => ({
              close: () => layout.selectPanel(null),
              choose: section.set,
              hooks: {
                section,
                sections: {
                  getSnapshot: () => slots.entries('settings.section'),
                  subscribe: (listener: () => void) => slots.subscribe('settings.section', listener),
                },
              },
            }),
            children: {
              'settings.section': { kind: 'list', scope: 'root' },
              'settings.action': { kind: 'list', scope: 'root' },
            },
          },
          SettingsPanel,
        ),
      ),
    'ui-settings: panel',
  )
  // `settings.section` is a child slot that the panel's registration declares, hence the wait for
  // it through `slots.inject`.
  ctx.effect(
    () =>
      slots.inject('settings.section', () => {
        const releases = [
          slots.register(
            {
              name: 'settings.section',
              id: 'model',
              order: 0,
              // A function, so that the text is looked up when it is asked for and not fixed at
              // registration.
              label: () => t('model'),
              locale: 'settings',
              inject: () => ({ remote: ctx.remote.models, hooks: { models } }),
            },
            ModelSection,
          ),
          slots.register(
            {
              name: 'settings.section',
              id: 'appearance',
              order: 10,
              label: () => t('appearance'),
              locale: 'settings',
              // Appearance and language both store a field called `preference`, but in different
              // forms.
              inject: () => ({ form: configForms.get('ui-theme') }),
            },
            AppearanceSection,
          ),
          slots.register(
            {
              name: 'settings.section',
              id: 'language',
              order: 20,
              label: () => t('language'),
              locale: 'settings',
              inject: () => ({ form: configForms.get('ui-locale') }),
            },
            LanguageSection,
          ),
        ]
        // Undoes the registrations in the opposite order: language, appearance, model. `reverse`
        // turns the array itself around, which does no harm as it is used just once.
        return () => {
          for (const release of releases.reverse()) release()
        }
      }),
    'ui-settings: sections',
  )
  showRefusedTools(ctx)
}
