/*
 * Wires the desktop's settings into the host's page: texts, styles, a section and a button for the
 * terminal. Each is set up through `ctx.effect` with a label of its own. The section and the
 * button share one `api` object and one locale namespace, and get what they need through `inject`
 * rather than by importing it.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE } from '../../notifications/notification-settings-contract.ts'
import { DesktopSettingsSection } from './DesktopSettingsSection.tsx'
import { DesktopTerminalSettingsAction } from './DesktopTerminalSettingsAction.tsx'
import { createDesktopSettingsApi } from './desktop-settings-api.ts'
import { installDesktopSettingsStyles } from './desktop-settings-styles.ts'
import type { SettingsTexts } from './texts/en.ts'
import { DESKTOP_SETTINGS_LOCALE_NAMESPACE, desktopSettingsDictionaries } from './texts.ts'

/** The desktop's page in the host's settings, and the button above it that opens the terminal. */
export function applyDesktopSettings(ctx: PageContext): void {
  const { slots } = ctx
  const locale = DESKTOP_SETTINGS_LOCALE_NAMESPACE
  const notificationSettings = ctx.configForms.get(DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE)
  const api = createDesktopSettingsApi()
  // Bound before the dictionaries are registered below, so it must not be called during this
  // setup; the label calls it later.
  const t = ctx.locale.bind<SettingsTexts>(locale)

  ctx.effect(
    () => ctx.locale.register(locale, desktopSettingsDictionaries),
    'kvr-plugin-desktop: settings dictionaries',
  )
  // Passed uncalled: the effect runs it and receives the function that removes the style sheet
  // again.
  ctx.effect(installDesktopSettingsStyles, 'kvr-plugin-desktop: settings styles')
  ctx.effect(
    () =>
      slots.inject('settings.section', () =>
        slots.register(
          {
            name: 'settings.section',
            id: 'desktop',
            order: 100,
            // A function, so the text is looked up when the label is needed and not fixed at
            // setup.
            label: () => t('nav'),
            locale,
            inject: () => ({ api, notificationSettings }),
          },
          DesktopSettingsSection,
        ),
      ),
    'kvr-plugin-desktop: settings page',
  )
  ctx.effect(
    () =>
      slots.inject('settings.action', () =>
        slots.register(
          { name: 'settings.action', id: 'open-desktop-terminal', order: 1, locale, inject: () => ({ api }) },
          DesktopTerminalSettingsAction,
        ),
      ),
    'kvr-plugin-desktop: terminal button',
  )
}
