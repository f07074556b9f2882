import path from 'node:path'
import { boot, loadLayeredEnv, resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { MessageBoxOptions } from 'desktop-webview'
import { app, showMessageBox } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'
import { builtModule } from '../common/package-paths.ts'
import { DesktopStderrLogger, installDesktopChildProcessLogging } from '../diagnostics/desktop-logger.ts'
import { packagedDependencyPath } from '../profiles/archive-paths.ts'
import { readDesktopMarketStateForUserData } from '../profiles/desktop-market-state.ts'
import { prepareDesktopProfile, resolveDesktopProfilePackages } from '../profiles/profile.ts'
import type { ProfileMaterializationOptions } from '../profiles/profile-materializer.ts'
import {
  materializeMovedProfile,
  materializeProfile,
  ProfileMaterializationError,
} from '../profiles/profile-materializer.ts'
import { installProfilePackageResolver } from '../profiles/profile-package-resolver.ts'
import { beginDesktopProfileStartup } from '../profiles/profile-selection-state.ts'
import type { DesktopInstallRecoveryClaim } from '../recovery/install-recovery.ts'
import { DesktopInstallRecoveryStore, desktopInstallRecoveryStatePath } from '../recovery/install-recovery.ts'
import type { RecoverableProfile } from '../recovery/native-recovery.ts'
import { askForRecovery } from '../recovery/native-recovery.ts'
import { settleInstallRollback } from '../recovery/startup-notices.ts'
import { DesktopRuntime } from '../window/desktop-runtime.ts'
import { installDesktopRuntimes, prepareSiteRuntime } from './command-runtimes.ts'
import { provideDesktopHostServices } from './host-services.ts'
import {
  createDesktopExitCoordinator,
  createDesktopShutdown,
  installFatalRecoveryEvents,
  installShutdownRequests,
} from './shutdown.ts'
import type { DesktopStartupStage } from './startup-failure.ts'
import { RendererStartupFailure, startupFailureReason } from './startup-failure.ts'
import { DesktopStartupGeneration } from './startup-generation.ts'
import { DesktopStartupStateCommit } from './startup-state-commit.ts'

const APP = 'kvr-plugin-desktop'

/** The one start of this process. A failure never leaves it half running: it ends, or starts anew. */
export async function start(userData: string): Promise<void> {
  let stage: DesktopStartupStage = 'runtime-ready'
  let stateCommit: DesktopStartupStateCommit | undefined
  let recoverableProfile: RecoverableProfile | undefined
  const logger = new DesktopStderrLogger()
  const generation = new DesktopStartupGeneration(logger)
  const exitCoordinator = createDesktopExitCoordinator(
    {
      prepareToQuit: () => runtime.prepareToQuit(),
      relaunch: () => app.relaunch(app.arguments.slice(1)),
      exit: (code) => void app.exit(code),
    },
    () => {
      removeShutdownRequests()
      removeFatalEvents()
      removeChildLogging()
    },
  )
  const shutdown = createDesktopShutdown(
    () => generation.release(),
    (code) => exitCoordinator.finish(code),
  )
  let restarting = false
  const runtime = new DesktopRuntime({
    logger,
    restart: async () => {
      if (restarting) return
      restarting = true
      exitCoordinator.requestRelaunch()
      await shutdown.request(0)
    },
    quit: (code) => void shutdown.request(code),
  })

  let healthy = false
  let browserLost = false
  const removeChildLogging = installDesktopChildProcessLogging(app, logger, ({ type }) => {
    if (type !== 'browser') return
    browserLost = true
    queueMicrotask(() => {
      browserLost = false
    })
  })
  const removeShutdownRequests = installShutdownRequests(process, app, (code) => {
    // The runtime quits at once when its browser has gone. That is no wish, and a start fails by it anyway.
    if (!browserLost) void shutdown.request(code)
    else if (healthy) void shutdown.request(1)
  })

  const native = {
    locale: desktopLocaleFromLanguageTag(app.locale),
    show: async (options: MessageBoxOptions) => (await showMessageBox(options)).response,
  }
  let recovery: Promise<'restart' | 'quit'> | undefined
  /** One question for the whole process, whatever asks for it, and none while it ends. */
  const recover = async (detail: string, hostStopped: boolean) => {
    if (shutdown.requested) return 'quit'
    recovery ??= askForRecovery(detail, { ...native, profile: hostStopped ? recoverableProfile : undefined })
    return recovery
  }
  const finishRecovery = async (result: 'restart' | 'quit') => {
    if (shutdown.requested) return
    if (result === 'restart') exitCoordinator.requestRelaunch()
    await shutdown.request(result === 'restart' ? 0 : 1)
  }
  const removeFatalEvents = installFatalRecoveryEvents(process, {
    logger,
    stopHost: () => generation.quiesceForRecovery(),
    recover,
    finish: finishRecovery,
  })
  app.on('secondInstance', () => runtime.show())

  try {
    await app.whenReady()

    stage = 'shell-environment'
    const home = resolveKvrHome()

    stage = 'runtime-bootstrap'
    const environment = loadLayeredEnv(APP, process.cwd())
    const pnpmBinPath = packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs')
    const runtimes = installDesktopRuntimes({ userData, pnpmBinPath, generation, logger })
    const pluginStatePath = path.join(userData, 'plugin-management', 'state.json')
    const recoveryStatePath = path.join(userData, 'startup-recovery', 'state.json')

    stage = 'profile-selection'
    const profileStatePath = path.join(userData, 'profile-selection', 'state.json')
    const profile = beginDesktopProfileStartup(profileStatePath, home)
    const { profileName } = profile
    const profileDir = resolveProfileDir(profileName, home)
    const installRecoveryStatePath = desktopInstallRecoveryStatePath(userData)
    const installRecovery = new DesktopInstallRecoveryStore({
      statePath: installRecoveryStatePath,
      profileName,
      profileDir,
      generationId: generation.id,
    })
    const commit = new DesktopStartupStateCommit({
      profile,
      profileStatePath,
      installRecovery,
      quiesceForRecovery: () => generation.quiesceForRecovery(),
      logger,
    })
    stateCommit = commit
    recoverableProfile = {
      name: profileName,
      installRecovery,
      restoreLastKnownGood:
        profile.state.lastKnownGood === profileName ? undefined : () => void commit.restoreLastKnownGoodProfile(),
    }

    stage = 'install-recovery'
    const claim = await installRecovery.claim()
    commit.observeInstallRecoveryClaim(claim)
    if (claim.action === 'prompt') {
      await finishRecovery(await recover(describeInterruptedInstall(claim, logger), true))
      return
    }
    if (claim.action === 'terminal' && claim.transaction.phase === 'manual-recovery-required') {
      throw new Error(`${APP}: plugin install recovery requires manual repair before this profile can start`)
    }
    const rolledBack =
      claim.action === 'terminal' && claim.transaction.phase === 'rolled-back' && !claim.transaction.rollbackNotifiedAt
        ? claim.transaction
        : undefined
    if (claim.action === 'deferred') {
      logger.error(`${APP}: deferred plugin install recovery (${claim.reason}) for ${claim.transaction.packageName}`)
    }

    stage = 'profile-composition'
    const installation = {
      appExecutable: app.executable,
      clearEnvironmentPath: runtimes.pnpm.clearEnvironmentPath,
      pnpmBinPath,
      nodeBinDir: runtimes.pnpm.nodeBinDir,
      nodeShimPath: runtimes.pnpm.nodeShimPath,
      homeDir: home,
      profileDir,
      runtimeVersion: app.version,
    }
    if (rolledBack) await reinstallRestoredPackages(installation, logger)
    else await materializeMovedProfile(installation)
    const market = readDesktopMarketStateForUserData(userData)
    // Composition may bring the manifest into order, which must not look like a change by hand.
    const prepared = await installRecovery.rewriteProfile(() =>
      prepareDesktopProfile(
        process.env.KVR_TELEMETRY_DISABLED,
        home,
        process.platform,
        profileName,
        pluginStatePath,
        market,
        recoveryStatePath,
      ),
    )
    if (prepared.marketFailure) {
      logger.error(
        `${APP}: requested Market provider ${market.requested} was disabled for this generation: ${prepared.marketFailure}`,
      )
    }

    stage = 'runtime-bootstrap'
    const pnpmBootstrap = {
      activeProfileName: profileName,
      activeProfileDir: prepared.profile.dir,
      homeDir: home,
      appExecutable: app.executable,
      pnpmBinPath,
      runtimeVersion: app.version,
      nodeBinDir: runtimes.pnpm.nodeBinDir,
      nodeShimPath: runtimes.pnpm.nodeShimPath,
      clearEnvironmentPath: runtimes.pnpm.clearEnvironmentPath,
      kvrBootstrapPath: builtModule('desktop-cli'),
      installRecoveryStatePath,
      generationId: generation.id,
      externalMarketInstallEnabled: prepared.market.effective === 'kvr-market',
    }
    const kvr = runtimes.installHostCommand(pnpmBootstrap)
    const npm = await prepareSiteRuntime({ userData, home, logger })

    stage = 'host-boot'
    const releasePackageResolver = installProfilePackageResolver(prepared.bareModuleBaseUrl)
    runtime.configureTerminal({ profileName, profileDir: prepared.profile.dir, homeDir: prepared.homeDir })
    const packages = await resolveDesktopProfilePackages(home, prepared.profile)
    const host = await boot(
      APP,
      prepared.rootConfig,
      prepared.patches,
      (root) =>
        provideDesktopHostServices(root, {
          prepared,
          packages,
          environment,
          runtime,
          generation,
          installRecovery,
          pnpmBootstrap,
          git: runtimes.git,
          npm,
          releases: { ...runtimes.releases, kvr, packageResolver: releasePackageResolver },
          profileStatePath,
          pluginStatePath,
          recoveryStatePath,
          requestQuit: (code) => void shutdown.request(code),
        }),
      prepared.bareModuleBaseUrl,
    ).catch((error) => {
      releasePackageResolver()
      throw error
    })
    generation.bindHost(host)
    generation.markReady()

    stage = 'renderer-startup'
    const monitoring = runtime.beginRendererBootMonitoring({
      commitHealthy: async () => {
        stage = 'health-commit'
        await commit.commitHealthy()
      },
    })
    const booted = monitoring.then(({ report, failureReason }) => {
      // Not only once the window is mounted too: a page that hangs never gets that far.
      if (failureReason && report.status === 'failed') throw new RendererStartupFailure(failureReason, report)
    })
    await Promise.all([runtime.mountScheduled(), booted])
    healthy = true
    // From now on this profile is itself the last one that started well.
    recoverableProfile = { name: profileName, installRecovery }
    logger.error(`${APP}: healthy start (${Math.round(process.memoryUsage().rss / 2 ** 20)} MiB)`)
    if (rolledBack) await settleInstallRollback(rolledBack, installRecovery, { ...native, logger })
    for (const { name } of prepared.skippedOptionalEntries) {
      logger.error(`${APP}: ${name} is not installed in this profile.`)
    }
    if (profile.rolledBackFrom !== undefined) {
      logger.error(`${APP}: Reopened last-known-good profile ${profileName}.`)
    }
  } catch (cause) {
    // Whoever ended the application meanwhile has ended its start.
    if (shutdown.requested) return
    runtime.stopRendererBootMonitoring()
    logger.errorCause(cause)
    const appReady = app.isReady()
    const failure = { appReady, failureReason: startupFailureReason(cause, runtime) }
    const { route, recoveryActionsSafe } = stateCommit
      ? await stateCommit.commitFailure(failure)
      : {
          route: appReady ? 'startup-recovery' : 'stderr-only',
          recoveryActionsSafe: await generation.quiesceForRecovery(),
        }
    if (route === 'stderr-only') await shutdown.request(1)
    else await finishRecovery(await recover(`${messageOf(cause)}\n\n(${stage})`, recoveryActionsSafe))
  }
}

/** The profile names its earlier packages again, but what the install has put in their place is still there. */
async function reinstallRestoredPackages(installation: ProfileMaterializationOptions, logger: DesktopStderrLogger) {
  try {
    await materializeProfile(installation)
  } catch (error) {
    const output = error instanceof ProfileMaterializationError ? error.result?.stderr : undefined
    logger.error(`${APP}: restored profile dependency synchronization failed: ${output || messageOf(error)}`)
  }
}

function describeInterruptedInstall(
  { reason, transaction }: Extract<DesktopInstallRecoveryClaim, { action: 'prompt' }>,
  logger: DesktopStderrLogger,
): string {
  const { packageName, packageVersion, transactionId } = transaction
  logger.error(
    `${APP}: protected plugin install ${packageName} (${transactionId}) requires a recovery choice after ${reason}`,
  )
  return `Protected plugin installation ${packageName}@${packageVersion} requires a recovery choice after ${reason}.`
}
