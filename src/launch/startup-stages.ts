import { homedir } from 'node:os'
import type { RuntimePackageResolution } from '@kestrove-ai/kvr-app-boot'
import { loadLayeredEnv, resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { Context } from '@kestrove-ai/ravlin'
import type { MessageBoxOptions, Notice } from 'desktop-webview'
import { app, showNotification } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { builtModule } from '../common/package-paths.ts'
import { PRODUCT_VERSION } from '../common/product-version.ts'
import type { DesktopStderrLogger } from '../diagnostics/desktop-logger.ts'
import type { LogFileSink } from '../diagnostics/log-file-sink.ts'
import { diagnoseWindowsVolumes, formatWindowsVolumeConcern } from '../folders/windows-volume.ts'
import type { DesktopLifecycleRecorder } from '../health/lifecycle-events.ts'
import type { DesktopStartupStage } from '../health/startup-contract.ts'
import { readDesktopMarketStateForUserData } from '../profiles/composition/desktop-market-state.ts'
import type { PreparedDesktopProfile } from '../profiles/composition/profile.ts'
import { prepareDesktopProfile, resolveDesktopProfilePackages } from '../profiles/composition/profile.ts'
import { removeAbandonedProfiles } from '../profiles/new-profile.ts'
import { packagedDependencyPath } from '../profiles/packages/archive-paths.ts'
import { materializeMovedProfile } from '../profiles/packages/profile-materializer.ts'
import { installProfilePackageResolver } from '../profiles/packages/profile-package-resolver.ts'
import { beginDesktopProfileStartup } from '../profiles/profile-selection-state.ts'
import type { DesktopInstallRecoveryClaim, DesktopInstallRecoveryTransaction } from '../recovery/install-recovery.ts'
import { DesktopInstallRecoveryStore } from '../recovery/install-recovery.ts'
import type { PreparedProfileRollback } from '../recovery/recovery-actions.ts'
import { installRestoredPackages } from '../recovery/recovery-actions.ts'
import {
  notifyProfileRecovery,
  notifySkippedOptionalEntries,
  notifyWindowsVolumeConcerns,
  settleInstallRollback,
} from '../recovery/startup-notices.ts'
import { migrateLegacySubagentSettings } from '../settings/subagent-settings-migration.ts'
import { publishDesktopOfficeEngine } from '../system/office-engine.ts'
import { resolveDesktopShellEnvironment } from '../system/shell-environment.ts'
import { installDesktopProxy } from '../system/system-proxy.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import { installDesktopRuntimes, prepareSiteRuntime } from './command-runtimes.ts'
import type { FailedStart } from './failed-start.ts'
import { FileExporter, followLogLevel } from './file-exporter.ts'
import { bootInTime } from './host-boot.ts'
import { provideDesktopHostServices } from './host-services.ts'
import type { IncidentReporting } from './incident-reporting.ts'
import { RendererStartupFailure } from './startup-failure.ts'
import type { DesktopStartupGeneration } from './startup-generation.ts'
import type { StartupRecovery } from './startup-recovery.ts'
import { createStartupRecovery } from './startup-recovery.ts'
import { DesktopStartupStateCommit } from './startup-state-commit.ts'

const APP = 'kvr-plugin-desktop'

/** How far a start has come, and what can be offered when it ends there. */
export interface StartupProgress {
  stage: DesktopStartupStage
  healthy?: boolean
  stateCommit?: DesktopStartupStateCommit
  recovery?: StartupRecovery
}

export interface Startup {
  userData: string
  logger: DesktopStderrLogger
  logFiles?: LogFileSink
  generation: DesktopStartupGeneration
  recorder: DesktopLifecycleRecorder
  incidents: IncidentReporting
  runtime: DesktopRuntime
  native: { locale: DesktopLocale; show(options: MessageBoxOptions): Promise<number> }
  /** Answers whether the host is stopped. */
  stopHost(): Promise<boolean>
  /** Ends this start for one of the profile that last started well. */
  restoreProfile(rollback: PreparedProfileRollback): Promise<void>
  requestQuit(code: number): void
  /** Its host hung, so that nothing could be done about it. */
  failedBefore?: FailedStart
}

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
export async function walkStartupStages(start: Startup, progress: StartupProgress): Promise<void> {
  // The user's shell takes its time, and so does the browser.
  const shellEnvironment = resolveDesktopShellEnvironment({
    environment: process.env,
    home: homedir(),
    isPackaged: app.isPackaged,
    platform: process.platform,
  })
  await app.whenReady()
  const selected = await selectProfile(start, progress, shellEnvironment)

  enter(start, progress, 'install-recovery')
  const rolledBack = await claimInstall(start, selected)
  if (start.failedBefore) throw new DecisionNeeded(start.failedBefore.detail, start.failedBefore.stage)

  enter(start, progress, 'profile-composition')
  const prepared = await composeProfile(start, selected, rolledBack !== undefined)

  enter(start, progress, 'runtime-bootstrap')
  const services = await prepareHostServices(start, selected, prepared)

  enter(start, progress, 'host-boot')
  await bootHost(start, selected, prepared, services)

  enter(start, progress, 'renderer-startup')
  start.recorder.startRendererBoot()
  await showWindow(start, async () => {
    start.recorder.finishRendererBoot({ status: 'healthy' })
    enter(start, progress, 'health-commit')
    await selected.stateCommit.commitHealthy()
    selected.recovery.keepProfile()
  })
  progress.healthy = true
  start.logger.error(`${APP}: healthy start (${Math.round(process.memoryUsage().rss / 2 ** 20)} MiB)`)
  await tellWhatChanged(start, selected, prepared, rolledBack)
  await removeAbandonedProfiles(selected.home).catch((error) => start.logger.errorCause(error))
}

/** Every stage stands in the trace that this start leaves. */
function enter({ recorder }: Startup, progress: StartupProgress, stage: DesktopStartupStage): void {
  progress.stage = stage
  recorder.transitionStartupStage(stage)
}

type SelectedProfile = Awaited<ReturnType<typeof selectProfile>>

async function selectProfile(
  start: Startup,
  progress: StartupProgress,
  shellEnvironment: ReturnType<typeof resolveDesktopShellEnvironment>,
) {
  const { userData, generation, logger } = start
  enter(start, progress, 'shell-environment')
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

  enter(start, progress, 'runtime-bootstrap')
  const environment = loadLayeredEnv(APP, process.cwd())
  publishDesktopOfficeEngine(import.meta.url)
  // Before anything may need the network.
  generation.own(await installDesktopProxy(environment, (message) => logger.error(`${APP}: ${message}`)))
  const pnpmBinPath = packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs')
  const runtimes = installDesktopRuntimes({ userData, pnpmBinPath, generation, logger })

  enter(start, progress, 'profile-selection')
  const profile = beginDesktopProfileStartup(userData, home)
  const { profileName } = profile
  start.incidents.startsProfile(profileName)
  const profileDir = resolveProfileDir(profileName, home)
  const installRecovery = new DesktopInstallRecoveryStore({
    userData,
    profileName,
    profileDir,
    generationId: generation.id,
  })
  const stateCommit = new DesktopStartupStateCommit({
    profile,
    userData,
    installRecovery,
    quiesceForRecovery: () => generation.quiesceForRecovery(),
    logger,
  })
  /** How packages of this profile are installed. */
  const installation = {
    appExecutable: app.executable,
    pnpmBinPath,
    nodeBinDir: runtimes.pnpm.nodeBinDir,
    nodeShimPath: runtimes.pnpm.nodeShimPath,
    clearEnvironmentPath: runtimes.pnpm.clearEnvironmentPath,
    homeDir: home,
    runtimeVersion: app.version,
  }
  const recovery = createStartupRecovery({
    userData,
    generationId: generation.id,
    home,
    profileName,
    profileDir,
    installRecovery,
    installation,
    stopHost: start.stopHost,
    logger,
  })
  progress.stateCommit = stateCommit
  progress.recovery = recovery
  return {
    home,
    volumeConcerns,
    environment,
    runtimes,
    profileName,
    profileDir,
    rolledBackFrom: profile.rolledBackFrom,
    installRecovery,
    stateCommit,
    installation,
    recovery,
  }
}

/** Answers an install that was taken back and not told of yet. */
async function claimInstall(
  { logger }: Startup,
  { installRecovery, stateCommit }: SelectedProfile,
): Promise<DesktopInstallRecoveryTransaction | undefined> {
  const claim = await installRecovery.claim().catch(async (error): Promise<DesktopInstallRecoveryClaim> => {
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
  if (claim.action === 'prompt') throw interruptedInstall(claim, logger)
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
): DecisionNeeded {
  const { packageName, packageVersion, transactionId } = transaction
  logger.error(
    `${APP}: protected plugin install ${packageName} (${transactionId}) requires a recovery choice after ${reason}`,
  )
  return new DecisionNeeded(
    `Protected plugin installation ${packageName}@${packageVersion} requires a recovery choice after ${reason}.`,
  )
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
  const prepared = await installRecovery.rewriteProfile(() =>
    prepareDesktopProfile(process.env.KVR_TELEMETRY_DISABLED, home, process.platform, profileName, userData, market, {
      onSettingsDocumentResolved: (file) => {
        recovery.configurationPaths.settingsDocument = file
      },
    }),
  )
  if (prepared.marketFailure) {
    logger.error(
      `${APP}: requested Market provider ${market.requested} was disabled for this generation: ${prepared.marketFailure}`,
    )
  }
  return prepared
}

async function prepareHostServices(start: Startup, selected: SelectedProfile, prepared: PreparedDesktopProfile) {
  const { userData, generation, logger } = start
  const pnpmBootstrap = {
    ...selected.installation,
    activeProfileName: selected.profileName,
    activeProfileDir: prepared.profile.dir,
    kvrBootstrapPath: builtModule('desktop-cli'),
    userData,
    generationId: generation.id,
    externalMarketInstallEnabled: prepared.market.effective === 'kvr-market',
  }
  return {
    pnpmBootstrap,
    releaseHostCommand: selected.runtimes.installHostCommand(pnpmBootstrap),
    npm: await prepareSiteRuntime({ userData, home: selected.home, logger }),
  }
}

async function bootHost(
  start: Startup,
  selected: SelectedProfile,
  prepared: PreparedDesktopProfile,
  { pnpmBootstrap, releaseHostCommand, npm }: Awaited<ReturnType<typeof prepareHostServices>>,
): Promise<void> {
  const { runtime, generation } = start
  const { runtimes, home } = selected
  const releasePackageResolver = installProfilePackageResolver(prepared.bareModuleBaseUrl)
  runtime.configureTerminal({
    profileName: selected.profileName,
    profileDir: prepared.profile.dir,
    homeDir: prepared.homeDir,
  })
  const packages = await resolveDesktopProfilePackages(home, prepared.profile)
  logComposition(start, prepared, packages)
  // Without files, what is serious reaches the terminal, and there too without its secrets.
  const terminal = { write: (_level: string, line: string) => start.logger.error(line), close: () => undefined }
  const logExporter = start.logFiles ? new FileExporter(start.logFiles) : new FileExporter(terminal, 'warn')
  const provideServices = (root: Context) =>
    provideDesktopHostServices(root, {
      ...selected,
      userData: start.userData,
      prepared,
      packages,
      runtime,
      generation,
      pnpmBootstrap,
      git: runtimes.git,
      npm,
      logExporter,
      incidents: start.incidents,
      releases: { ...runtimes.releases, kvr: releaseHostCommand, packageResolver: releasePackageResolver },
      prepareProfileRollback: () => {
        const rollback = selected.recovery.actions.prepareRollback()
        const { targetProfile } = rollback
        return {
          response: { accepted: true, restartRequired: true, targetProfile },
          afterResponse: () => start.restoreProfile(rollback),
        }
      },
      requestQuit: start.requestQuit,
    })
  const host = await bootInTime([
    APP,
    prepared.rootConfig,
    prepared.patches,
    provideServices,
    prepared.bareModuleBaseUrl,
  ]).catch((error) => {
    releasePackageResolver()
    throw error
  })
  generation.bindHost(host)
  generation.markReady()
  const settings = host.get('settings')
  if (settings) {
    await migrateLegacySubagentSettings(home, settings).catch((error) => {
      // Nothing in the recovery could mend these files, and the application works without them.
      start.logger.error(`${APP}: the earlier choice of subagent models was not taken over: ${messageOf(error)}`)
    })
  }
  if (start.logFiles) followLogLevel(host, logExporter)
}

/** What a report of a failure needs to be understood. */
function logComposition({ logger }: Startup, { profile }: PreparedDesktopProfile, packages: RuntimePackageResolution) {
  const composition = {
    appVersion: PRODUCT_VERSION,
    runtimeVersion: app.version,
    node: process.versions.node,
    profile: profile.name,
    bundles: profile.layers.map(({ packageName }) => packageName),
    packages: packages.entries.map(({ name, version, scope }) => ({ name, version, scope })),
  }
  logger.error(`${APP}: startup composition ${JSON.stringify(composition)}`)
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

async function tellWhatChanged(
  { logger, native, recorder, runtime }: Startup,
  { installRecovery, profileName, rolledBackFrom, volumeConcerns }: SelectedProfile,
  { skippedOptionalEntries }: PreparedDesktopProfile,
  rolledBack: DesktopInstallRecoveryTransaction | undefined,
): Promise<void> {
  if (rolledBack) await settleInstallRollback(rolledBack, installRecovery, { ...native, logger })
  recorder.completeStartup('health-commit', { status: 'healthy' })
  const notify = (notice: Notice) => {
    const notShown = () => logger.error(`${APP}: a notification could not be shown: ${notice.body}`)
    showNotification(notice, () => runtime.show(), notShown)
  }
  const notices = { logger, notify }
  notifySkippedOptionalEntries(skippedOptionalEntries, notices)
  notifyWindowsVolumeConcerns(volumeConcerns, notices)
  if (rolledBackFrom !== undefined) notifyProfileRecovery(profileName, notices)
}
