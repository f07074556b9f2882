/*
 * Tries out the recovery window in a real desktop process, then the native dialog that replaces it
 * when its page is unavailable. The page is loaded hidden and left through its own quit link;
 * after that the page is withdrawn, so the order of the two cannot be changed. Progress goes to
 * the output as one marker for each part. A timer ends the process if anything hangs.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { MessageBoxOptions, Window } from 'desktop-webview'
import { allWindows, app, createWindow, showMessageBox } from 'desktop-webview'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { runDevRecovery } from '../../recovery/dev-recovery.ts'
import { NativeFatalRecovery } from '../../recovery/recovery-dialog.ts'
import type { DesktopStartupRecoveryWindowOptions } from '../../recovery/recovery-window.ts'
import { DesktopStartupRecoveryWindow, withdrawRecoveryPage } from '../../recovery/recovery-window.ts'

const TIMEOUT_MS = 25_000
/** A person answers the dialog. */
const DIALOG_TIMEOUT_MS = 120_000
const INTERVAL_MS = 50
const MAX_MESSAGE = 1000
const QUIT = 'kvr-recovery://quit'

const FIXTURE: DesktopStartupRecoveryWindowOptions = {
  locale: 'en',
  hidden: true,
  failureStage: 'renderer-startup',
  failureDetail: 'Recovery acceptance fixture: client plugin failed to activate; cause unknown.',
  // Rejects, so no diagnostics are written even if the export is asked for.
  exportDiagnostics: () => Promise.reject(new Error('diagnostics failure fixture')),
}

/**
 * Tries the window in which a failed start ends, and what is left when that has no page. There is no start, and
 * nothing of the user's is touched.
 */
export async function verifyRecoveryUi(): Promise<void> {
  // Here a person tries the recovery by hand, so neither the timer nor the temporary folder is set
  // up.
  if (app.arguments.includes('--interactive')) return await runDevRecovery()
  const isDialogShown = app.arguments.includes('--native-dialog')
  const userData = mkdtempSync(path.join(tmpdir(), 'vlq-recovery-ui-'))
  // The browser writes there until the end.
  process.once('exit', () => rmSync(userData, { recursive: true, force: true, maxRetries: 5 }))
  // Set before the app is ready, so that the browser does not start with the user's own folder.
  app.setPath('userData', userData)
  const timer = setTimeout(giveUp, isDialogShown ? DIALOG_TIMEOUT_MS : TIMEOUT_MS)
  try {
    await app.whenReady()
    app.on('pageCreated', (page) => {
      page.on('console', ({ level, text }) => {
        // Masked before it is cut, because half a secret might no longer be recognised as one.
        if (level === 'error') process.stderr.write(`RECOVERY_RENDERER ${maskSecrets(text).slice(0, MAX_MESSAGE)}\n`)
      })
    })
    // The recovery must not need to be the first to have a window.
    createWindow().destroy()
    await delay(INTERVAL_MS)
    await verifyPage()
    process.stdout.write('RECOVERY_UI_LOADED\n')
    await verifyFallback(isDialogShown)
    process.stdout.write(`RECOVERY_UI_FALLBACK_OK nativeDialog=${isDialogShown}\n`)
  } finally {
    clearTimeout(timer)
    // Windows left over from a failed step are closed as well.
    for (const window of allWindows()) window.destroy()
  }
}

function giveUp(): void {
  process.stderr.write('RECOVERY_UI_TIMEOUT\n')
  process.exit(1)
}

async function verifyPage(): Promise<void> {
  const recovery = new DesktopStartupRecoveryWindow(FIXTURE)
  let result: string | undefined
  // The outcome is kept in a variable so that the loop below can look at it without waiting for
  // it.
  const ended = recovery.run().then((how) => {
    result = how
  })
  let window: Window | undefined
  // Has no limit of its own; the timer in verifyRecoveryUi ends a wait that leads nowhere.
  while (!window) {
    await delay(INTERVAL_MS)
    // A run that ends before the page was seen has failed, and waiting on would only hide the
    // reason.
    if (result) {
      const reason = recovery.unavailableReason ?? 'unknown'
      throw new Error(`Recovery page settled before readiness (${result}): ${reason}`)
    }
    const [first] = allWindows()
    if (first && (await offersToQuit(first))) window = first
  }
  if (window.visible) throw new Error('Recovery acceptance window should be hidden')
  // The page may go before it has answered.
  window.page.runScript(`location.href = '${QUIT}'`).catch(() => undefined)
  await ended
  // Following the link has to come back as the result of run, which shows that the page can reach
  // the main process.
  if (result !== 'quit') throw new Error('Recovery page actions did not reach the main process')
}

async function offersToQuit({ page }: Window): Promise<boolean> {
  // A script run now could meet a document that is about to be replaced.
  if (page.loading) return false
  // A script that fails means not yet, and the caller asks again after a pause.
  return page.runScript<boolean>(`!!document.querySelector('a[href="${QUIT}"]')`).catch(() => false)
}

async function verifyFallback(isDialogShown: boolean): Promise<void> {
  // From here on the page cannot be loaded in this process, so nothing that needs it may follow.
  withdrawRecoveryPage()
  if ((await new DesktopStartupRecoveryWindow(FIXTURE).run()) !== 'unavailable') {
    throw new Error('Missing protocol did not trigger fallback')
  }
  let calls = 0
  const show = async (options: MessageBoxOptions) => {
    calls += 1
    // The default button and the cancel button have to differ: Enter picks 1, and closing the
    // dialog gives 0.
    if (options.defaultId !== 1 || options.cancelId !== 0) throw new Error('Invalid native recovery defaults')
    // Without a person to answer, 0 is returned, the same as cancelling.
    return isDialogShown ? (await showMessageBox(options)).response : 0
  }
  const writeReport = () => Promise.reject(new Error('diagnostics fixture'))
  const fallback = new NativeFatalRecovery({ locale: 'en', show, writeReport })
  await fallback.run('Recovery page intentionally unavailable (acceptance fixture).')
  // Catches both a dialog that was never shown and one that came back after it was cancelled.
  if (calls !== 1) throw new Error('Native fallback was not called exactly once')
}
