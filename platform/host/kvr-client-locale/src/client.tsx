/*
 * Makes the service `locale` for the page and keeps its language right. The remembered choice goes
 * before the languages of the browser; a change of either runs `show`, which sets the language of
 * the texts and of the document. The settings form, once it is there, writes into that same
 * memory, so its changes take the same path.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import { sentences } from '@kestrove-ai/kvr-api-remotes/sentences'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { common } from './common-texts.ts'
import { translateFieldHints } from './field-hints.ts'
import { chooseLanguage, UI_LOCALE_SETTINGS_NAMESPACE } from './languages.ts'
import { createLocale } from './locale.ts'

export const inject = ['slots']

export function apply(ctx: PageContext): void {
  // The settings arrive after the first texts are drawn, so the last choice is remembered here.
  const preference = createSnapshotStore<string | null>(null, { persist: 'kvr.locale.preference' })
  // For a browser with ['de-AT', 'en'] no choice gives 'de', and the choice 'fr' gives 'fr'.
  const wanted = () => chooseLanguage([preference.getSnapshot() ?? [], navigator.languages].flat())
  const locale = createLocale(wanted())

  ctx.provide('locale', locale)
  ctx.effect(() => ctx.slots.provideRoot('locale', locale), 'locale: root hook')
  ctx.effect(() => locale.register('common', common), 'locale: common texts')
  // What is registered later is looked up first, so for a key in both these texts win.
  ctx.effect(() => locale.register('common', sentences), 'locale: what the host says')
  ctx.effect(() => {
    const show = () => {
      locale.show(wanted())
      document.documentElement.lang = locale.getSnapshot()
    }
    show()
    window.addEventListener('languagechange', show)
    const off = preference.subscribe(show)
    return () => {
      off()
      window.removeEventListener('languagechange', show)
    }
  }, 'locale: language')
  ctx.effect(translateFieldHints, 'locale: hints of fields')
  ctx.inject(['configForms'], (scope) => {
    const form = scope.configForms.get(UI_LOCALE_SETTINGS_NAMESPACE)
    const follow = () => {
      const { status, value } = form.getSnapshot()
      // Until the form is ready the remembered choice stays; ready without one clears it.
      if (status === 'ready') preference.set(typeof value?.preference === 'string' ? value.preference : null)
    }
    follow()
    scope.effect(() => form.subscribe(follow), 'locale: settings')
  })
}
