/*
 * Puts the updates section into the settings and the indicator into the sidebar, together with
 * their texts and styles. Both get the same api, so they show the same view and one polling loop
 * serves them. Everything is set up through `ctx.effect`, with a label for each.
 */
import type { PageContext, SlotOptions } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type { ComponentType } from 'react'
import { DesktopUpdateIndicator } from './DesktopUpdateIndicator.tsx'
import { DesktopUpdatesSection } from './DesktopUpdatesSection.tsx'
import css from './desktop-updates.css?inline'
import { createDesktopUpdatesApi } from './desktop-updates-api.ts'
import { DESKTOP_UPDATES_LOCALE_NAMESPACE, desktopUpdatesDictionaries, type Texts } from './texts.ts'

/** The page for updates in the settings, and the mark in the sidebar that tells of one. */
export function applyDesktopUpdates(ctx: PageContext, request?: typeof fetch): void {
  const { slots } = ctx
  const locale = DESKTOP_UPDATES_LOCALE_NAMESPACE
  const t = ctx.locale.bind<Texts>(locale)
  // Without `request` the api falls back to the global `fetch`.
  const api = createDesktopUpdatesApi(request)
  const fill = (options: SlotOptions, component: ComponentType<any>) =>
    ctx.effect(
      () =>
        slots.inject(options.name, () => slots.register({ ...options, locale, inject: () => ({ api }) }, component)),
      `kvr-plugin-desktop: updates in ${options.name}`,
    )

  ctx.effect(() => ctx.locale.register(locale, desktopUpdatesDictionaries), 'kvr-plugin-desktop: updates dictionaries')
  ctx.effect(installStyles, 'kvr-plugin-desktop: updates styles')
  // The label is a function, so its text is looked up when asked for and not at registration.
  fill({ name: 'settings.section', id: 'updates', order: 30, label: () => t('nav') }, DesktopUpdatesSection)
  fill({ name: 'sidebar.account.indicator' }, DesktopUpdateIndicator)
}

/**
 * Returns its own undoing, which takes out exactly the element added here.
 */
function installStyles(): () => void {
  const style = Object.assign(document.createElement('style'), { textContent: css })
  Object.assign(style.dataset, { plugin: 'kvr-plugin-desktop', pluginCss: 'kvr-plugin-desktop-updates' })
  document.head.append(style)
  return () => style.remove()
}
