/*
 * Sets up the desktop as a plugin of one host context. `apply` first looks for the launcher's
 * runtime; without it, it writes a hint to stderr and leaves. With it, it watches the startup
 * settings, checks the host, prepares the default workspace and the global memory file, and hands
 * the results of these steps to `registerPrivateRoutes`. Scheduling the window comes at the very
 * end. Locale and theme flow one way, from the settings documents through `followLocale` and
 * `followTheme` into the runtime.
 */
import { UI_LOCALE_SETTINGS_NAMESPACE } from '@kestrove-ai/kvr-client-locale'
import { UI_THEME_SETTINGS_NAMESPACE } from '@kestrove-ai/kvr-client-ui-theme'
import type { Context } from '@kestrove-ai/ravlin'
import { followWorkbenchSignIn } from '../account/workbench-session.ts'
import { isAutomatic } from '../automations/messages.ts'
import { DESKTOP_CLIENT_ENVIRONMENT_GLOBAL } from '../common/environment-contract.ts'
import { messageOf } from '../common/message-of.ts'
import { applySessionDiagnostics } from '../conversations/session-diagnostics.ts'
import { installSessionStop } from '../conversations/session-stop.ts'
import { describeUnfinished } from '../conversations/unfinished-conversations.ts'
import type { DefaultWorkspaceOptions } from '../folders/default-workspace.ts'
import { applyDefaultWorkspaceRoute, ensureDefaultWorkspace } from '../folders/default-workspace.ts'
import { provideGlobalMemory } from '../settings/global-memory.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import { offerAutomations } from './automations.ts'
import { desktopBootRecoveryInjections } from './boot-recovery.ts'
import { browserRouting } from './browser-routing.ts'
import { createDesktopBrowserService } from './desktop-browser-service.ts'
import { offerSites } from './late-sites.ts'
import { askForOwnPrograms } from './own-programs.ts'
import { applyPluginGraph } from './plugin-graph.ts'
import { registerPrivateRoutes } from './private-routes.ts'
import type { DesktopShellConfig } from './shell-settings.ts'
import { DESKTOP_SETTINGS_NAMESPACE, desktopLocalePreference, watchStartupSettings } from './shell-settings.ts'
import { desktopClientEnvironment, desktopShellSpec, settingsValue } from './shell-spec.ts'

export {
  DESKTOP_GLOBAL_MEMORY_SETTINGS_NAMESPACE,
  DesktopGlobalMemorySettingsSchema,
  migrateGlobalMemory,
  readGlobalMemoryFile,
  readGlobalMemoryFileSync,
  renderDesktopGlobalMemory,
  resolveGlobalMemoryPath,
  validateDesktopGlobalMemory,
  writeGlobalMemoryFile,
} from '../settings/global-memory.ts'
export {
  DESKTOP_GLOBAL_MEMORY_MAX_LENGTH,
  DESKTOP_GLOBAL_MEMORY_PATH,
  isGlobalMemoryTooLong,
} from '../settings/global-memory-contract.ts'
export { isDesktopGitBootstrap, isDesktopPnpmBootstrap, isLocalSiteSubprocess } from '../sites/host-services.ts'
export { Config, DESKTOP_SETTINGS_NAMESPACE, DesktopSettingsSchema } from './shell-settings.ts'
export { desktopRendererUrl } from './shell-spec.ts'

/**
 * The plugin goes by the same string as its settings namespace, so the two can't drift apart.
 */
export const name = DESKTOP_SETTINGS_NAMESPACE

/**
 * What `apply` needs before it runs, which is why it reads `ctx.systemPrompt` or
 * `ctx.workspaceRegistry` without a check. `desktopRuntime` isn't among them: as a requirement it
 * would hold `apply` back in an ordinary boot, and the hint would not be written.
 */
export const inject = [
  'webServer',
  'appExit',
  'settings',
  'credentials',
  'agents',
  'tools',
  'sessions',
  'workspaceRegistry',
  'sessionTitle',
  'systemPrompt',
  'connection',
  'workingDirectory',
]

/**
 * Written to stderr as it stands, so the line break before the closing backtick is what ends its
 * last line.
 */
const NO_DESKTOP = `kvr-plugin-desktop: this profile is composed with the Velquarin shell, which requires the desktop launcher (desktopRuntime).
Start it with \`kvr-desktop\`, or select this profile inside the packaged Velquarin application.
The desktop terminal, profile, and update rows stay inactive in an ordinary KVR boot.
`

/**
 * Brings the desktop into one host generation: its services first, then the routes that use them, and
 * last the window, whose page calls the routes. What is registered last ends first.
 */
export async function apply(ctx: Context, config: DesktopShellConfig): Promise<void> {
  // Looked up with `ctx.get`, as it may be missing, and before all else, so that an ordinary boot
  // leaves with nothing registered.
  const runtime = ctx.get('desktopRuntime')
  if (!runtime) {
    process.stderr.write(NO_DESKTOP)
    return
  }
  // Before anything takes its time, so that no change is missed.
  ctx.effect(
    () =>
      watchStartupSettings(ctx, config, async () => {
        // Otherwise the setting counts from the next start on.
        if (await runtime.mayInterrupt('restart')) await runtime.requestRestart()
      }),
    'kvr-plugin-desktop: restart after startup setting change',
  )
  installSessionStop(ctx)
  ctx.provide('desktopBrowser', createDesktopBrowserService(runtime))
  // Comes before the default workspace is prepared and the private routes are registered, so that
  // neither happens on a host that isn't bound to loopback.
  assertHost(ctx)
  applyPluginGraph(ctx)
  // One object for the two calls below and for `offerSites`, so that all three check folders in
  // the same way.
  const defaultWorkspace = defaultWorkspaceOptions(ctx, runtime)
  await ensureDefaultWorkspace(ctx.workspaceRegistry, defaultWorkspace)
  applyDefaultWorkspaceRoute(ctx, defaultWorkspace)
  ctx.effect(() => ctx.systemPrompt.section(browserRouting(ctx.tools)), 'kvr-plugin-desktop: browser routing')
  // The memory route is given this file, so it has to be known before `registerPrivateRoutes`.
  const globalMemoryFile = await provideGlobalMemory(ctx)

  // This call and the next return what the routes hand to their handlers, so both must come before
  // the registration.
  const syncWorkbenchSession = followWorkbenchSignIn(ctx, runtime)
  const automations = offerAutomations(ctx, config.automations)
  askForOwnPrograms(ctx)
  offerSites(ctx, defaultWorkspace.validateDirectory)
  registerPrivateRoutes(ctx, { runtime, automations, globalMemoryFile, syncWorkbenchSession })
  applySessionDiagnostics(ctx)
  // The runtime says what would interrupt the work. A sign-out gets an empty list; for all else
  // `describeUnfinished` gives the list, in the language that the runtime passes.
  ctx.effect(
    () =>
      runtime.registerUnfinishedWork((by, locale) =>
        by === 'sign-out' ? [] : describeUnfinished(ctx, locale, isAutomatic),
      ),
    'kvr-plugin-desktop: unfinished conversations',
  )
  // The rows are built inside the listener, so the environment is read from the runtime when the
  // event fires, not once at start.
  ctx.on('webserver/index-inject', (rows) => {
    rows.push({ kind: 'global', name: DESKTOP_CLIENT_ENVIRONMENT_GLOBAL, value: desktopClientEnvironment(runtime) })
    rows.push(...desktopBootRecoveryInjections())
  })

  ctx.on('settings/document-updated', (ns) => {
    if (ns === UI_LOCALE_SETTINGS_NAMESPACE) followLocale(ctx, runtime)
    if (ns === UI_THEME_SETTINGS_NAMESPACE) followTheme(ctx, runtime)
  })
  // The event above tells of changes alone, so the theme in force at start is set here, before the
  // window is scheduled.
  followTheme(ctx, runtime)
  ctx.effect(
    () => runtime.schedule(desktopShellSpec(ctx, config, runtime)),
    'kvr-plugin-desktop: native shell generation',
  )
}

/**
 * Folder checks go to the runtime. A failure that is reported through these options ends as a
 * warning in the log.
 */
function defaultWorkspaceOptions(ctx: Context, runtime: DesktopRuntime): DefaultWorkspaceOptions {
  return {
    validateDirectory: (folder) => {
      // It may ask the user, before the window has set the language.
      followLocale(ctx, runtime)
      return runtime.validateDirectory(folder)
    },
    reportError: (cause) =>
      ctx.logger.warn(
        `kvr-plugin-desktop: default workspace could not be prepared; add a workspace manually: ${messageOf(cause)}`,
      ),
  }
}

/**
 * Runs before each folder check and after each change of the locale document, so it reads the
 * settings afresh and keeps nothing between calls.
 */
function followLocale(ctx: Context, runtime: DesktopRuntime): void {
  runtime.setLocalePreference(desktopLocalePreference(settingsValue(ctx, UI_LOCALE_SETTINGS_NAMESPACE)))
}

/** For what is drawn outside of the page. */
function followTheme(ctx: Context, runtime: DesktopRuntime): void {
  // A document that isn't there passes as undefined and doesn't fail the start.
  runtime.setThemePreference(settingsValue(ctx, UI_THEME_SETTINGS_NAMESPACE)?.preference)
}

/**
 * Throws at the first condition that doesn't hold. The messages tell whether the profile or the
 * launcher had to provide what is missing.
 */
function assertHost(ctx: Context): void {
  if (!ctx.get('connection')) throw new Error('kvr-plugin-desktop: the desktop profile did not provide ctx.connection')
  if (!ctx.get('appExit')) throw new Error('kvr-plugin-desktop: the launcher did not provide ctx.appExit')
  if (ctx.webServer.host !== '127.0.0.1')
    throw new Error('kvr-plugin-desktop: desktop shell requires a loopback Web server')
}
