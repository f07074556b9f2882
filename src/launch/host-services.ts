import { pathToFileURL } from 'node:url'
import type { LayeredEnvironment, ProfileContext, RuntimePackageResolution } from '@kestrove-ai/kvr-app-boot'
import { resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { provideCmdline } from '@kestrove-ai/kvr-cmdline'
import { KVR_LAUNCH_ENVIRONMENT_KEY } from '@kestrove-ai/kvr-launch-environment'
import type { Context } from '@kestrove-ai/ravlin'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import { builtModule } from '../common/package-paths.ts'
import type { FileExporter } from '../diagnostics/file-exporter.ts'
import { clearDesktopProfileCheckpoint } from '../profiles/backups/profile-checkpoint.ts'
import type { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import type { PreparedDesktopProfile } from '../profiles/composition/profile.ts'
import { desktopInstallAnchor } from '../profiles/composition/profile.ts'
import { DesktopPluginPackages } from '../profiles/packages/plugin-packages.ts'
import { installRestoredPackages } from '../profiles/packages/profile-materializer.ts'
import { clearDesktopProfilePluginState, DesktopPluginsService } from '../profiles/plugins/desktop-plugins.ts'
import {
  canDeleteDesktopProfile,
  createDesktopWebProfile,
  deleteDesktopProfile,
  listDesktopProfiles,
} from '../profiles/profile-manager.ts'
import { selectDesktopProfile } from '../profiles/profile-selection-state.ts'
import { DesktopProfileService } from '../profiles/profile-service.ts'
import type { DesktopGitRuntime } from '../runtimes/git-runtime.ts'
import type { DesktopNpmRuntime } from '../runtimes/npm.ts'
import type { DesktopPnpmBootstrap } from '../runtimes/pnpm-bootstrap.ts'
import type { DesktopSettingsBootstrap } from '../settings/desktop-settings-controller.ts'
import { DesktopActionsService } from '../shell/desktop-actions.ts'
import { installDesktopWebSearchPolicy } from '../shell/web-search-policy.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import type { DesktopNpmSetup } from './command-runtimes.ts'
import { developmentNpmSetup } from './command-runtimes.ts'
import { provideDesktopSettings } from './desktop-settings.ts'
import type { DesktopStartupGeneration } from './host-lifetime.ts'
import type { IncidentReporting } from './records/incident-reporting.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** The packaged Git; absent where it could not be installed. */
    desktopGitBootstrap: { gitExecutable: string; pathDirs: string[] }
    /** Only in a development start. */
    desktopNpmSetup: DesktopNpmSetup
  }
}

type Release = () => Promise<void>

/** What one start hands to the host that it boots. */
export interface DesktopHostServices {
  userData: string
  prepared: PreparedDesktopProfile
  packages: RuntimePackageResolution
  environment: LayeredEnvironment
  runtime: DesktopRuntime
  generation: DesktopStartupGeneration
  installRecovery: DesktopInstallRecoveryStore
  pnpmBootstrap: DesktopPnpmBootstrap
  git?: DesktopGitRuntime
  npm?: DesktopNpmRuntime
  /** Undo what the runtimes changed in this process. */
  releases: { pnpm: Release; git?: Release; kvr?: Release; packageResolver: () => void }
  logExporter: FileExporter
  incidents: IncidentReporting
  prepareProfileRollback: DesktopSettingsBootstrap['prepareProfileRollback']
  requestQuit(code: number): void
}

/** Puts the desktop's services into the host's root before the profile's plugins load. */
export async function provideDesktopHostServices(ctx: Context, start: DesktopHostServices): Promise<void> {
  const { prepared, pnpmBootstrap, generation, runtime, git, releases } = start
  const { activeProfileName: profileName, homeDir } = pnpmBootstrap

  ctx.provide('profileContext', {
    ...prepared.profileContext,
    packageManager: desktopProfilePackageManager(
      pnpmBootstrap.appExecutable,
      pnpmBootstrap.pnpmBinPath,
      pathToFileURL(builtModule('profile-pnpm-preload')),
    ),
  })
  await ctx.plugin(DesktopPluginPackages, { resolution: start.packages })
  installDesktopWebSearchPolicy(ctx)
  generation.bindHost(ctx)

  ctx.effect(() => releases.pnpm, 'kvr-plugin-desktop: packaged pnpm runtime PATH')
  if (releases.git) ctx.effect(() => releases.git, 'kvr-plugin-desktop: packaged git runtime PATH')
  if (releases.kvr) ctx.effect(() => releases.kvr, 'kvr-plugin-desktop: packaged kvr runtime PATH')
  ctx.effect(() => releases.packageResolver, 'kvr-plugin-desktop: profile package resolution')

  ctx.provide(KVR_LAUNCH_ENVIRONMENT_KEY, start.environment)
  ctx.provide('desktopRuntime', runtime)
  for (const [name, service] of Object.entries(start.incidents.services)) ctx.provide(name, service)
  ctx.provide('desktopPnpmBootstrap', pnpmBootstrap)
  if (git) ctx.provide('desktopGitBootstrap', { gitExecutable: git.gitExecutable, pathDirs: git.pathDirs })
  if (start.npm) ctx.provide('desktopNpm', start.npm)
  const npmSetup = developmentNpmSetup({ userData: start.userData, home: homeDir })
  if (npmSetup) ctx.provide('desktopNpmSetup', npmSetup)
  await ctx.plugin(DesktopActionsService, runtime)

  const { userData, installRecovery } = start
  const profileDir = prepared.profile.dir
  const restorePackages = () => installRestoredPackages({ ...pnpmBootstrap, profileDir }, ctx.logger)
  const pluginState = { profileName, profileDir, userData, installRecovery, restorePackages }
  ctx.provide('desktopPluginState', pluginState)
  if (prepared.market.effective === 'community-market') {
    await ctx.plugin(DesktopPluginsService, { ...pluginState, homeDir, installAnchor: desktopInstallAnchor })
  }
  // Until the process ends, so that what goes wrong while the host stops is in the files too.
  ctx.logger.exporter(start.logExporter)
  const profiles = profileOperations(start, profileName, homeDir)
  await ctx.plugin(DesktopProfileService, profiles)
  provideDesktopSettings(ctx, {
    userData,
    runtime,
    effectiveMarket: prepared.market.effective,
    persistProfileSelection: profiles.persistSelection,
    prepareProfileRollback: start.prepareProfileRollback,
  })
  provideCmdline(ctx, {
    ready: generation,
    args: ['--host', '127.0.0.1', '--port', String(prepared.port)],
    exit: start.requestQuit,
  })
}

/** How the host runs pnpm for the profile: the application executable as a plain script interpreter. */
export function desktopProfilePackageManager(
  executable: string,
  pnpmBinPath: string,
  preloader: URL,
): NonNullable<ProfileContext['packageManager']> {
  return { command: executable, args: ['--import', preloader.href, pnpmBinPath], env: { [PLAIN_SCRIPT_SWITCH]: '1' } }
}

function profileOperations(start: DesktopHostServices, currentProfileName: string, home: string) {
  return {
    current: { name: currentProfileName, dir: start.prepared.profile.dir },
    create: (name: string) => createDesktopWebProfile(home, name),
    list: () => listDesktopProfiles(home),
    canDelete: (name: string) => canDeleteDesktopProfile({ home, currentProfileName }, name),
    delete: (name: string) =>
      deleteDesktopProfile(
        {
          home,
          currentProfileName,
          installRecovery: start.installRecovery,
          clearDisabledState: () => clearDesktopProfilePluginState(start.userData, name),
          clearCheckpoint: async () => {
            clearDesktopProfileCheckpoint(start.userData, resolveProfileDir(name, home))
            await start.installRecovery.forgetWaiting(resolveProfileDir(name, home))
          },
        },
        name,
      ),
    persistSelection: (name: string) => void selectDesktopProfile(start.userData, home, name),
    mayRestart: () => start.runtime.mayInterrupt('restart'),
    requestRestart: () => start.runtime.requestRestart(),
  }
}
