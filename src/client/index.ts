import type { PageContext } from '@kestrove-ai/kvr-client'
import { startRendererBootReporter } from './boot-health.ts'
import { parseDesktopClientEnvironment } from './environment-contract.ts'
import { applyPluginGraph } from './plugin-graph.ts'
import { applyDesktopSettings } from './settings/desktop-settings.ts'

export { RENDERER_BOOT_REPORT_PATH } from '../window/renderer-boot-contract.ts'
export { rendererBootReport, sendRendererBootReport, startRendererBootReporter } from './boot-health.ts'
export { DESKTOP_GLOBAL_MEMORY_MAX_LENGTH, DESKTOP_GLOBAL_MEMORY_PATH } from './global-memory-contract.ts'
export { DesktopSettingsSection } from './settings/DesktopSettingsSection.tsx'
export { DesktopTerminalSettingsAction } from './settings/DesktopTerminalSettingsAction.tsx'
export {
  createDesktopSettingsApi,
  desktopSettingsPaths,
  parseDesktopActionAcceptance,
  parseDesktopRestartAcceptance,
  parseDesktopSettingsView,
} from './settings/desktop-settings-api.ts'
export { applyDesktopSettings, parseDesktopClientEnvironment }

export const inject = [
  'slots',
  'locale',
  'shortcuts',
  'connection',
  'inputTriggers',
  'remote',
  'configForms',
  'sessions',
  'theme',
  'workspaces',
]

/** Installs the desktop's surfaces into the host's page, and nothing outside the desktop window. */
export function apply(ctx: PageContext): void {
  const environment = parseDesktopClientEnvironment(location.search)
  if (!environment) return
  applyPluginGraph(ctx)
  applyDesktopSettings(ctx)
  ctx.inject(['loader'], (scope) => {
    scope.effect(
      () =>
        startRendererBootReporter(scope.loader, undefined, () => scope.get('modules')?.entries.state().failures ?? []),
      'kvr-plugin-desktop: renderer boot health report',
    )
  })
}
