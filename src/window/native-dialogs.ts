/*
 * Pairs a locale derived from the application's own with a message box that answers just the index
 * of the pressed button.
 */
import type { MessageBoxOptions } from 'desktop-webview'
import { app, showMessageBox } from 'desktop-webview'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'

/** What tells and asks without a page. */
export function nativeDialogs() {
  return {
    locale: desktopLocaleFromLanguageTag(app.locale),
    show: async (options: MessageBoxOptions) => (await showMessageBox(options)).response,
  }
}
