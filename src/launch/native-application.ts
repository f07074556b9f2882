import type { MessageBoxOptions } from 'desktop-webview'
import { app, showMessageBox } from 'desktop-webview'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'
import { initialFolderLaunch } from '../folders/folder-launch.ts'

/** What tells and asks without a page. */
export function nativeDialogs() {
  return {
    locale: desktopLocaleFromLanguageTag(app.locale),
    show: async (options: MessageBoxOptions) => (await showMessageBox(options)).response,
  }
}

/** The next start is called like this one, but for the folders that this one has opened. */
export function relaunch(): void {
  app.relaunch(initialFolderLaunch(app).relaunchArgs)
}
