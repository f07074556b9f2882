import { app, imageFromFile } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import { packageFile } from '../common/package-paths.ts'
import { exportDiagnostics } from '../window/diagnostics-export.ts'
import { ProfileCreateWindow } from '../window/profile-create-window.ts'
import { nativeDialogs } from './native-application.ts'
import type { FailedStart } from './records/failed-start.ts'
import { NativeFatalRecovery } from './recovery-window/native-fatal-recovery.ts'
import { DesktopStartupRecoveryWindow } from './recovery-window/startup-recovery-window.ts'
import type { StartupRecovery } from './startup-recovery.ts'

export interface StartupQuestion extends FailedStart {
  /** Absent before the profile is known. No host may be in its way. */
  recovery?: StartupRecovery
  openTerminal?: () => void
  logger: { error(text: string): void }
  /** Hears of the window, which can be brought forward while it asks. */
  opened?: (window: DesktopStartupRecoveryWindow) => void
}

const NO_CHANGES = 'Host shutdown or recovery state is unavailable; configuration changes are disabled.'

/** Asks what follows a start that has failed: in a window, or in a native dialog where no page can be shown. */
export async function presentStartupRecovery(start: StartupQuestion): Promise<'restart' | 'quit'> {
  const { detail, stage, recovery } = start
  // The main window, which brings it, may never have been there.
  app.icon ??= imageFromFile(packageFile('build', 'app-icon.png'))
  const creator = recovery && profileCreator(recovery)
  let reason: string
  try {
    const window = recoveryWindow(start, creator)
    start.opened?.(window)
    const result = await window.run()
    if (result !== 'unavailable') return result
    reason = `Recovery page unavailable: ${window.unavailableReason?.replace(/\.$/, '') ?? 'unknown reason'}.`
  } catch (error) {
    reason = messageOf(error)
    start.logger.error(`kvr-plugin-desktop: failed to open startup recovery window: ${reason}`)
  } finally {
    creator?.close()
  }
  const dialog = new NativeFatalRecovery({
    ...nativeDialogs(),
    writeReport: exportDiagnostics,
    prepareDisable: recovery?.prepareDisable,
    pendingInstall: await recovery?.pendingInstall(),
  })
  return await dialog.run([detail, `(${stage})`, recovery ? reason : `${reason} ${NO_CHANGES}`].join('\n\n'))
}

function recoveryWindow(
  { detail, stage, recovery, openTerminal }: StartupQuestion,
  creator: ReturnType<typeof profileCreator> | undefined,
): DesktopStartupRecoveryWindow {
  const { locale } = nativeDialogs()
  const actions = recovery?.actions
  return new DesktopStartupRecoveryWindow({
    locale,
    failureStage: stage,
    failureDetail: maskSecrets(recovery ? detail : `${detail}\n\n${NO_CHANGES}`),
    isSuspect: recovery && ((packageName) => recovery.isNamedIn(detail, packageName)),
    controller: recovery?.controller,
    prepareDisableThirdPartyPlugins: recovery?.prepareDisable,
    exportDiagnostics,
    openTerminal,
    profileActions: actions && {
      token: actions.token,
      list: () => actions.list(),
      switchProfile: (name, token) => actions.switchProfile(name, token),
      openCreator: (created) => creator?.open(created),
    },
    rollbackLastKnownGood: actions?.canRestore ? (token) => actions.restoreLastKnownGoodProfile(token) : undefined,
    configurationPaths: recovery?.configurationPaths,
    homeFiles: recovery?.homeFiles,
  })
}

/** The small window for a new profile's name, which the recovery opens as often as it is asked for. */
function profileCreator({ actions }: StartupRecovery) {
  let created: (name: string) => void = () => undefined
  const window = new ProfileCreateWindow({
    locale: nativeDialogs().locale,
    onSubmit: (name) => {
      actions.createProfile(name)
      created(name)
    },
  })
  return {
    open: (hear: typeof created) => {
      created = hear
      window.open()
    },
    close: () => window.close(),
  }
}
