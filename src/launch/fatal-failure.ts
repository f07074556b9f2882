import type { MessageBoxOptions } from 'desktop-webview'
import { app, showErrorBox, showMessageBox } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf, stackOf } from '../common/message-of.ts'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'
import { initialFolderLaunch } from '../folders/folder-launch.ts'
import { askForRecovery } from '../recovery/native-recovery.ts'

/** For what fails before a start, or in its own recovery. Ends the process. */
export async function handleFatalLauncherFailure(cause: unknown): Promise<void> {
  const detail = maskSecrets(stackOf(cause))
  process.stderr.write(`kvr-plugin-desktop: fatal launcher failure: ${detail}\n`)
  if (!app.isReady()) {
    // Whoever started it by its icon reads nothing else. Without a browser there is no window to tell it in.
    await showErrorBox(app.name, maskSecrets(messageOf(cause))).catch(() => undefined)
    await app.exit(1)
  }
  try {
    if ((await askForRecovery(detail, nativeDialogs())) === 'restart') {
      relaunch()
      await app.exit(0)
    }
  } catch (error) {
    process.stderr.write(`kvr-plugin-desktop: fatal recovery window failure: ${maskSecrets(stackOf(error))}\n`)
  }
  await app.exit(1)
}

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
