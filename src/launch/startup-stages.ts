import { homedir } from 'node:os'
import { loadLayeredEnv, resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { Notice } from 'desktop-webview'
import { app, showNotification } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import { inUserData } from '../common/user-data.ts'
import type { DesktopStderrLogger } from '../diagnostics/desktop-logger.ts'
import { diagnoseWindowsVolumes, formatWindowsVolumeConcern } from '../folders/windows-volume.ts'
import type { DesktopStartupStage } from '../health/startup-contract.ts'
import { readDesktopMarketStateForUserData } from '../profiles/composition/desktop-market-state.ts'
import type { PreparedDesktopProfile } from '../profiles/composition/profile.ts'
import { prepareDesktopProfile } from '../profiles/composition/profile.ts'
import { removeAbandonedProfiles } from '../profiles/new-profile.ts'
import { packagedDependencyPath } from '../profiles/packages/archive-paths.ts'
import { lacksPackages } from '../profiles/packages/installed-packages.ts'
import { PackageOverlayNotFoundError } from '../profiles/packages/package-overlay.ts'
import { materializeMovedProfile } from '../profiles/packages/profile-materializer.ts'
import { beginDesktopProfileStartup } from '../profiles/profile-selection-state.ts'
import type { DesktopInstallRecoveryClaim, DesktopInstallRecoveryTransaction } from '../recovery/install-recovery.ts'
import { DesktopInstallRecoveryStore } from '../recovery/install-recovery.ts'
import { installRestoredPackages } from '../recovery/recovery-actions.ts'
import {
  notifyProfileRecovery,
  notifySkippedOptionalEntries,
  notifyWindowsVolumeConcerns,
  settleInstallRollback,
} from '../recovery/startup-notices.ts'
import { publishDesktopOfficeEngine } from '../system/office-engine.ts'
import { resolveDesktopShellEnvironment } from '../system/shell-environment.ts'
import { installDesktopProxy } from '../system/system-proxy.ts'
import { installDesktopRuntimes } from './command-runtimes.ts'
import { bootHost, prepareHostCommands } from './host-boot.ts'
import { nativeDialogs } from './native-application.ts'
import { guardAgainstLoops, keepPluginsFromExiting } from './plugin-guard.ts'
import { tellOfPlugins } from './plugin-notices.ts'
import type { Startup } from './startup.ts'
import { RendererStartupFailure } from './startup-failure.ts'
import { createStartupRecovery } from './startup-recovery.ts'
import { DesktopStartupStateCommit } from './startup-state-commit.ts'
import { watchUnusableWindow } from './unusable-window.ts'

const APP = 'kvr-plugin-desktop'

/** A plugin install was interrupted, or an earlier start: the user decides, and then another start follows or none. */
export class DecisionNeeded extends Error {
  /** Where that start has failed. */
  readonly stage: DesktopStartupStage | undefined

  constructor(message: string, stage?: DesktopStartupStage) {
    super(message)
    this.stage = stage
  }
}

/** Brings the desktop up, stage by stage. Settles when the start is committed; a failure ends it where it stands. */
export async function walkStartupStages(start: Startup): Promise<void> {
  const { failedBefore, logger, progress, recorder } = start
  // The user's shell takes its time, and so does the browser.
  const shellEnvironment = resolveDesktopShellEnvironment({
    environment: process.env,
    home: homedir(),
    isPackaged: app.isPackaged,
    platform: process.platform,
  })
  await app.whenReady()

  enter(start, 'shell-environment')
  const { home, volumeConcerns } = await adoptShellEnvironment(start, shellEnvironment)

  enter(start, 'runtime-bootstrap')
  const provided = await provideRuntimes(start, home)

  enter(start, 'profile-selection')
  const selected = selectProfile(start, home, provided.installation)

  enter(start, 'install-recovery')
  const rolledBack = await claimInstall(start, selected)
  if (failedBefore) throw new DecisionNeeded(failedBefore.detail, failedBefore.stage)

  enter(start, 'profile-composition')
  const prepared = await composeProfile(start, selected, rolledBack !== undefined)

  enter(start, 'runtime-bootstrap')
  const commands = await prepareHostCommands(start, provided, prepared)

  const host = await guarded(start, prepared, async () => {
    enter(start, 'host-boot')
    const host = await bootHost(start, { ...provided, ...selected, ...commands, prepared })

    enter(start, 'renderer-startup')
    recorder.startRendererBoot()
    await showWindow(start, async () => {
      recorder.finishRendererBoot({ status: 'healthy' })
      enter(start, 'health-commit')
      await selected.stateCommit.commitHealthy()
      selected.recovery.keepProfile()
    })
    return host
  })
  progress.healthy = true
  start.note.trust()
  logger.error(`${APP}: healthy start (${Math.round(process.memoryUsage().rss / 2 ** 20)} MiB)`)
  if (rolledBack) await settleInstallRollback(rolledBack, selected.installRecovery, { ...nativeDialogs(), logger })
  recorder.completeStartup('health-commit', { status: 'healthy' })
  notifyOfChanges(start, { ...selected, ...prepared, volumeConcerns })
  tellOfPlugins(start, host, selected)
  watchUnusableWindow(start, host, prepared.added)
  await removeAbandonedProfiles(home).catch((error) => logger.errorCause(error))
}

/** Every stage stands in the trace that this start leaves. */
function enter({ progress, recorder }: Startup, stage: DesktopStartupStage): void {
  progress.stage = stage
  recorder.transitionStartupStage(stage)
}

/** Answers the host's home, which the user's shell may have set. */
async function adoptShellEnvironment(
  { userData, logger }: Startup,
  shellEnvironment: ReturnType<typeof resolveDesktopShellEnvironment>,
) {
  // Where a file manager starts applications from.
  if (app.isPackaged && process.cwd() === '/') process.chdir(homedir())
  Object.assign(process.env, (await shellEnvironment).updates)
  const home = resolveKvrHome()
  const volumeConcerns = await diagnoseWindowsVolumes(process.platform, [
    { label: 'application install', path: app.executable },
    { label: 'desktop user data', path: userData },
    { label: 'KVR home', path: home },
  ])
  for (const concern of volumeConcerns) {
    logger.error(`${APP}: Windows volume warning: ${formatWindowsVolumeConcern(concern)}`)
  }
  return { home, volumeConcerns }
}

/** Sets up the network and the shipped programs for everything that this process starts. */
async function provideRuntimes({ userData, generation, logger }: Startup, home: string) {
  const environment = loadLayeredEnv(APP, process.cwd())
  publishDesktopOfficeEngine(import.meta.url)
  // Before anything may need the network.
  generation.own(await installDesktopProxy(environment, (message) => logger.error(`${APP}: ${message}`)))
  const pnpmBinPath = packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs')
  const runtimes = installDesktopRuntimes({ userData, pnpmBinPath, generation, logger })
  const { nodeBinDir, nodeShimPath, clearEnvironmentPath } = runtimes.pnpm
  /** How packages of a profile are installed. */
  const installation = {
    appExecutable: app.executable,
    pnpmBinPath,
    nodeBinDir,
    nodeShimPath,
    clearEnvironmentPath,
    homeDir: home,
    runtimeVersion: app.version,
  }
  return { environment, runtimes, installation }
}

type Installation = Awaited<ReturnType<typeof provideRuntimes>>['installation']
type SelectedProfile = ReturnType<typeof selectProfile>

/** From here on a failure can be answered with changes of the profile. */
function selectProfile(start: Startup, home: string, installation: Installation) {
  const { userData, generation, logger, progress, question } = start
  const profile = beginDesktopProfileStartup(userData, home)
  const { profileName, rolledBackFrom } = profile
  start.incidents.startsProfile(profileName)
  const profileDir = resolveProfileDir(profileName, home)
  const generationId = generation.id
  const installRecovery = new DesktopInstallRecoveryStore({ userData, profileName, profileDir, generationId })
  const stateCommit = new DesktopStartupStateCommit({
    profile,
    userData,
    installRecovery,
    quiesceForRecovery: () => generation.quiesceForRecovery(),
    logger,
  })
  const recovery = createStartupRecovery({
    userData,
    generationId,
    home,
    profileName,
    profileDir,
    installRecovery,
    installation,
    stopHost: () => question.stopHost(),
    logger,
  })
  progress.stateCommit = stateCommit
  progress.recovery = recovery
  return { home, installation, profileName, profileDir, rolledBackFrom, installRecovery, stateCommit, recovery }
}

/** Answers an install that was taken back and not told of yet. */
async function claimInstall(
  { logger, failedBefore }: Startup,
  { installRecovery, stateCommit }: SelectedProfile,
): Promise<DesktopInstallRecoveryTransaction | undefined> {
  // A record that can't be read is dealt with below.
  await installRecovery.bringOwn().catch(() => undefined)
  const claim = await installRecovery
    .claim(failedBefore?.detail)
    .catch(async (error): Promise<DesktopInstallRecoveryClaim> => {
      const isReadable = await installRecovery.read().then(
        () => true,
        () => false,
      )
      // As on a full disk: the install still waits for its verdict.
      if (isReadable) throw error
      const place = await installRecovery.setRecordAside()
      logger.error(`${APP}: the record of a plugin install was put aside (${place}): ${messageOf(error)}`)
      return { action: 'none' }
    })
  stateCommit.observeInstallRecoveryClaim(claim)
  if (claim.action === 'prompt') throw interruptedInstall(claim, logger, failedBefore?.stage)
  if (claim.action === 'deferred') {
    logger.error(`${APP}: deferred plugin install recovery (${claim.reason}) for ${claim.transaction.packageName}`)
  }
  if (claim.action !== 'terminal') return undefined
  const { phase, rollbackNotifiedAt } = claim.transaction
  return phase === 'rolled-back' && !rollbackNotifiedAt ? claim.transaction : undefined
}

function interruptedInstall(
  { reason, transaction }: Extract<DesktopInstallRecoveryClaim, { action: 'prompt' }>,
  logger: DesktopStderrLogger,
  stage: DesktopStartupStage | undefined,
): DecisionNeeded {
  const { packageName, packageVersion, transactionId, failureDetail } = transaction
  logger.error(
    `${APP}: protected plugin install ${packageName} (${transactionId}) requires a recovery choice after ${reason}`,
  )
  const choice = `Protected plugin installation ${packageName}@${packageVersion} requires a recovery choice after ${reason}.`
  return new DecisionNeeded([failureDetail, choice].filter(Boolean).join('\n\n'), stage)
}

async function composeProfile(
  { userData, logger }: Startup,
  selected: SelectedProfile,
  rolledBack: boolean,
): Promise<PreparedDesktopProfile> {
  const { home, profileName, profileDir, installRecovery, recovery } = selected
  const installation = { ...selected.installation, profileDir }
  const restored = await recovery.finishRestore()
  if (restored || rolledBack) await installRestoredPackages(installation, logger)
  else await materializeMovedProfile(installation)
  const market = readDesktopMarketStateForUserData(userData)
  // Composition may bring the manifest into order, which must not look like a change by hand.
  const compose = () =>
    installRecovery.rewriteProfile(() =>
      prepareDesktopProfile(
        process.env.KVR_TELEMETRY_DISABLED,
        home,
        process.platform,
        profileName,
        inUserData(userData, 'pluginManagement'),
        market,
        inUserData(userData, 'startupRecovery'),
        {
          onSettingsDocumentResolved: (file) => {
            recovery.configurationPaths.settingsDocument = file
          },
        },
      ),
    )
  const prepared = await compose().catch(async (error) => {
    // A profile from a backup or a cloud drive may have come without its packages. They are installed then.
    if (!(error instanceof PackageOverlayNotFoundError) || !lacksPackages(profileDir)) throw error
    await installRestoredPackages(installation, logger)
    return await compose()
  })
  if (prepared.marketFailure) {
    logger.error(
      `${APP}: requested Market provider ${market.requested} was disabled for this generation: ${prepared.marketFailure}`,
    )
  }
  return prepared
}

/** Watches added plugins while they load. The product's own need it not, and a start without others is faster. */
async function guarded<T>(
  { generation, note }: Startup,
  { added }: PreparedDesktopProfile,
  load: () => Promise<T>,
): Promise<T> {
  if (!added.length) return load()
  note.suspect(added)
  generation.own(keepPluginsFromExiting())
  const guard = await guardAgainstLoops()
  const release = generation.own(guard.release)
  const loaded = await guard.during(load())
  // After a failure it stays: a plugin may be as stubborn while it stops.
  await release()
  generation.guardStop(guardAgainstLoops)
  return loaded
}

async function showWindow({ runtime, recorder }: Startup, commitHealthy: () => Promise<void>): Promise<void> {
  const booted = runtime.beginRendererBootMonitoring({ commitHealthy }).then(({ report, failureReason }) => {
    // Not only once the window is mounted too: a page that hangs never gets that far.
    if (!failureReason || report.status !== 'failed') return
    recorder.finishRendererBoot(report, failureReason)
    throw new RendererStartupFailure(failureReason, report)
  })
  await Promise.all([runtime.mountScheduled(), booted])
}

function notifyOfChanges(
  { logger, runtime }: Startup,
  changes: Pick<SelectedProfile, 'profileName' | 'rolledBackFrom'> &
    Pick<PreparedDesktopProfile, 'skippedOptionalEntries'> & { volumeConcerns: readonly { label: string }[] },
): void {
  const notify = (notice: Notice) => {
    const notShown = () => logger.error(`${APP}: a notification could not be shown: ${notice.body}`)
    showNotification(notice, () => runtime.show(), notShown)
  }
  const notices = { logger, notify }
  notifySkippedOptionalEntries(changes.skippedOptionalEntries, notices)
  notifyWindowsVolumeConcerns(changes.volumeConcerns, notices)
  if (changes.rolledBackFrom !== undefined) notifyProfileRecovery(changes.profileName, notices)
}
