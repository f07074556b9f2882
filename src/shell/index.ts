import { UI_LOCALE_SETTINGS_NAMESPACE } from '@kestrove-ai/kvr-client-locale'
import type { Context } from '@kestrove-ai/ravlin'
import { DESKTOP_CLIENT_ENVIRONMENT_GLOBAL } from '../client/environment-contract.ts'
import { RENDERER_BOOT_REPORT_PATH } from '../window/renderer-boot-contract.ts'
import { registerPrivateRoute } from './private-route.ts'
import { handleRendererBootRequest } from './renderer-boot.ts'
import type { DesktopShellConfig } from './shell-settings.ts'
import { DESKTOP_SETTINGS_NAMESPACE, desktopLocalePreference, watchStartupSettings } from './shell-settings.ts'
import { desktopClientEnvironment, desktopShellSpec, settingsValue } from './shell-spec.ts'

export { Config, DESKTOP_SETTINGS_NAMESPACE, DesktopSettingsSchema } from './shell-settings.ts'
export { desktopRendererUrl } from './shell-spec.ts'

export const name = DESKTOP_SETTINGS_NAMESPACE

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

/** Brings the desktop into one host generation; the window comes last, so that all it calls is there. */
export async function apply(ctx: Context, config: DesktopShellConfig): Promise<void> {
  const runtime = ctx.get('desktopRuntime')
  if (!runtime) {
    process.stderr.write(
      [
        'kvr-plugin-desktop: this profile is composed with the Velquarin shell, which requires the desktop launcher (desktopRuntime).',
        'Start it with `kvr-desktop`, or select this profile inside the packaged Velquarin application.',
        'The desktop terminal, profile, and update rows stay inactive in an ordinary KVR boot.',
        '',
      ].join('\n'),
    )
    return
  }
  if (ctx.webServer.host !== '127.0.0.1')
    throw new Error('kvr-plugin-desktop: desktop shell requires a loopback Web server')
  // Browsers leave the port out of the origin when it is 80, so the address parser forms it.
  const { origin } = new URL(`http://127.0.0.1:${ctx.webServer.port}`)

  ctx.on('webserver/index-inject', (rows) => {
    rows.push({ kind: 'global', name: DESKTOP_CLIENT_ENVIRONMENT_GLOBAL, value: desktopClientEnvironment(runtime) })
  })
  registerPrivateRoute(
    ctx,
    RENDERER_BOOT_REPORT_PATH,
    'kvr-plugin-desktop: renderer boot report route',
    (request, response) =>
      handleRendererBootRequest(request, response, origin, (report) => runtime.reportRendererBoot(report)),
  )
  ctx.effect(
    () => watchStartupSettings(ctx, config, () => runtime.requestRestart()),
    'kvr-plugin-desktop: restart after startup setting change',
  )
  ctx.on('settings/document-updated', (ns) => {
    if (ns === UI_LOCALE_SETTINGS_NAMESPACE)
      runtime.setLocalePreference(desktopLocalePreference(settingsValue(ctx, ns)))
  })
  ctx.effect(
    () => runtime.schedule(desktopShellSpec(ctx, config, runtime)),
    'kvr-plugin-desktop: native shell generation',
  )
}
