import path from 'node:path'
import { boot, loadLayeredEnv, resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { app, showMessageBox } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'
import { builtModule } from '../common/package-paths.ts'
import { DesktopStderrLogger } from '../diagnostics/desktop-logger.ts'
import { packagedDependencyPath } from '../profiles/archive-paths.ts'
import { readDesktopMarketStateForUserData } from '../profiles/desktop-market-state.ts'
import { prepareDesktopProfile, resolveDesktopProfilePackages } from '../profiles/profile.ts'
import { materializeMovedProfile } from '../profiles/profile-materializer.ts'
import { installProfilePackageResolver } from '../profiles/profile-package-resolver.ts'
import { beginDesktopProfileStartup } from '../profiles/profile-selection-state.ts'
import type { DesktopInstallRecoveryClaim } from '../recovery/install-recovery.ts'
import { DesktopInstallRecoveryStore, desktopInstallRecoveryStatePath } from '../recovery/install-recovery.ts'
import { askForRecovery } from '../recovery/native-recovery.ts'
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
  if (!(await app.requestSingleInstanceLock())) {
    app.quit()
    return
  }
  // The browser comes up while the profile is composed and the host boots.
  const browser = app.whenReady()
  browser.catch(() => undefined)

  let stage: DesktopStartupStage = 'runtime-ready'
  let stateCommit: DesktopStartupStateCommit | undefined
  let installRecovery: DesktopInstallRecoveryStore | undefined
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
  const removeShutdownRequests = installShutdownRequests(process, app, (code) => void shutdown.request(code))

  let recovery: Promise<'restart' | 'quit'> | undefined
  /** One question for the whole process, whatever asks for it. */
  const recover = (detail: string, mayChangeProfile: boolean) => {
    recovery ??= askForRecovery(detail, {
      locale: desktopLocaleFromLanguageTag(app.locale),
      show: async (options) => (await showMessageBox(options)).response,
      installRecovery: mayChangeProfile ? installRecovery : undefined,
    })
    return recovery
  }
  const finishRecovery = async (result: 'restart' | 'quit') => {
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
    installRecovery = new DesktopInstallRecoveryStore({
      statePath: installRecoveryStatePath,
      profileName,
      profileDir,
      generationId: generation.id,
    })
    stateCommit = new DesktopStartupStateCommit({
      profile,
      profileStatePath,
      installRecovery,
      quiesceForRecovery: () => generation.quiesceForRecovery(),
      logger,
    })

    stage = 'install-recovery'
    const claim = await installRecovery.claim()
    stateCommit.observeInstallRecoveryClaim(claim)
    if (claim.action === 'prompt') {
      await browser
      await finishRecovery(await recover(describeInterruptedInstall(claim, logger), true))
      return
    }
    if (claim.action === 'terminal' && claim.transaction.phase === 'manual-recovery-required') {
      throw new Error(`${APP}: plugin install recovery requires manual repair before this profile can start`)
    }
    if (claim.action === 'deferred') {
      logger.error(`${APP}: deferred plugin install recovery (${claim.reason}) for ${claim.transaction.packageName}`)
    }

    stage = 'profile-composition'
    await materializeMovedProfile({
      appExecutable: app.executable,
      clearEnvironmentPath: runtimes.pnpm.clearEnvironmentPath,
      pnpmBinPath,
      nodeBinDir: runtimes.pnpm.nodeBinDir,
      nodeShimPath: runtimes.pnpm.nodeShimPath,
      homeDir: home,
      profileDir,
      runtimeVersion: app.version,
    })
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
          installRecovery: installRecovery!,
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
    await browser
    const booted = runtime.beginRendererBootMonitoring({
      commitHealthy: async () => {
        stage = 'health-commit'
        await stateCommit!.commitHealthy()
      },
    })
    const [, verdict] = await Promise.all([runtime.mountScheduled(), booted])
    if (verdict.failureReason && verdict.report.status === 'failed') {
      throw new RendererStartupFailure(verdict.failureReason, verdict.report)
    }
    logger.error(`${APP}: healthy start (${Math.round(process.memoryUsage().rss / 2 ** 20)} MiB)`)
    if (profile.rolledBackFrom !== undefined) {
      logger.error(`${APP}: Reopened last-known-good profile ${profileName}.`)
    }
  } catch (cause) {
    runtime.stopRendererBootMonitoring()
    logger.errorCause(cause)
    const appReady = await browser.then(
      () => true,
      () => false,
    )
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
