import { writeFileSync } from 'node:fs'
import path from 'node:path'
import type { MessageBoxOptions } from 'desktop-webview'
import { app, showMessageBox } from 'desktop-webview'
import { launcherCopyOf, RESTART_FILE } from '../common/launcher-copy.ts'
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
  const { relaunchArgs } = initialFolderLaunch(app)
  const copy = launcherCopyOf(app.executable)
  // The launcher would remove the program of a successor that it doesn't know.
  if (copy) writeFileSync(path.join(copy, RESTART_FILE), JSON.stringify(relaunchArgs))
  else app.relaunch(relaunchArgs)
}
