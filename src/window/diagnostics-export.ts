/*
 * Exports diagnostics to an archive, with one function for a caller that wants just the path and
 * one that leads a user through it. The interactive route asks first, calls the plain export once
 * confirmed, and then reveals the archive. An error in these steps lands in one catch, which logs
 * it before showing it.
 */
import type { MessageBoxOptions } from 'desktop-webview'
import { app, revealFile, showErrorBox } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { desktopDiagnosticsPrivacyCopy } from '../common/native-texts.ts'
import { PRODUCT_VERSION } from '../common/product-version.ts'
import { exportDesktopDiagnostics } from '../diagnostics/diagnostic-export.ts'

/** Packs the evidence of the application that runs. Answers the archive. */
export async function exportDiagnostics(signal?: AbortSignal): Promise<string> {
  const options = { appVersion: PRODUCT_VERSION, crashDumpsDir: app.path('crashDumps'), signal }
  return await exportDesktopDiagnostics(app.path('userData'), options)
}

interface ExportForUserOptions {
  locale: DesktopLocale
  showMessageBox(options: MessageBoxOptions): Promise<{ response: number }>
  logError(text: string): void
}

/** Tells the user first what will be in the archive, and shows it in the end. A failure is shown, never thrown. */
export async function exportDiagnosticsForUser(options: ExportForUserOptions): Promise<void> {
  const { locale, showMessageBox, logError } = options
  const { title, message, detail, confirm, cancel } = desktopDiagnosticsPrivacyCopy(locale)
  const question = { type: 'warning', title, message, detail, buttons: [confirm, cancel] } as const
  try {
    // Button 1 is cancel. It is both the default and the answer to a dismissed box, so only a
    // deliberate choice of button 0 goes on.
    const { response } = await showMessageBox({ ...question, defaultId: 1, cancelId: 1 })
    if (response !== 0) return
    const archive = await exportDiagnostics()
    // The archive exists by now, so the new message carries its path and the user can still find
    // it.
    await revealFile(archive).catch((error) => {
      throw new Error(`${archive} could not be shown: ${messageOf(error)}`)
    })
  } catch (error) {
    logError(`kvr-plugin-desktop: failed to export diagnostics: ${messageOf(error)}`)
    await showErrorBox('Unable to Export Diagnostics', messageOf(error)).catch((failure) =>
      logError(`kvr-plugin-desktop: failed to show diagnostics error: ${messageOf(failure)}`),
    )
  }
}
