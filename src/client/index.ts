import type { PageContext } from '@kestrove-ai/kvr-client'
import { startRendererBootReporter } from './boot-health.ts'
import { parseDesktopClientEnvironment } from './environment-contract.ts'
import { applyDesktopFeedback } from './feedback/desktop-feedback.ts'
import { applyAdvancedShell, applyDesktopShell } from './frame/desktop-shell.tsx'
import { applyPluginGraph } from './plugin-graph.ts'
import { applyDesktopSettings } from './settings/desktop-settings.ts'
import { applyDesktopWorkspace } from './sidebar/workspace-session-titles.tsx'
import { installSiteEditorRecovery } from './site-editor-recovery.ts'
import { applyDesktopUpdates } from './updates/desktop-updates.ts'

export { RENDERER_BOOT_REPORT_PATH } from '../window/renderer-boot-contract.ts'
export {
  postRendererBootReport,
  rendererBootReport,
  sendRendererBootReport,
  startRendererBootReporter,
} from './boot-health.ts'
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
export { DesktopUpdateIndicator } from './updates/DesktopUpdateIndicator.tsx'
export { DesktopUpdatesSection } from './updates/DesktopUpdatesSection.tsx'
export { createDesktopUpdatesApi, desktopUpdatesPaths } from './updates/desktop-updates-api.ts'
export {
  parseDesktopUpdateProgress,
  parseDesktopUpdatesInstall,
  parseDesktopUpdatesView,
} from './updates/update-answers.ts'
export { applyAdvancedShell, applyDesktopSettings, applyDesktopShell, parseDesktopClientEnvironment }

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

/**
 * Installs the desktop's surfaces into the host's page, and nothing outside the desktop window. Each
 * has its place in the order: what comes first is there first and goes last.
 */
export function apply(ctx: PageContext): void {
  const environment = parseDesktopClientEnvironment(location.search)
  if (!environment) return
  applyPluginGraph(ctx)
  ctx.inject(['modules', 'loader'], (scope) => {
    scope.effect(() => installSiteEditorRecovery(scope), 'kvr-plugin-desktop: site editor recovery')
  })
  applyDesktopFeedback(ctx)
  applyDesktopSettings(ctx)
  applyDesktopUpdates(ctx)
  ctx.effect(
    () => startRendererBootReporter(ctx.loader, undefined, () => ctx.get('modules')?.entries.state().failures ?? []),
    'kvr-plugin-desktop: renderer boot health report',
  )
  applyDesktopShell(ctx, environment)
  ctx.inject(['layout', 'remote.directoryPicker'], applyDesktopWorkspace)
}
