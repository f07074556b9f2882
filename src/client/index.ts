import type { PageContext } from '@kestrove-ai/kvr-client'
import { applyDesktopAuthGate } from '../account/page/DesktopAuthGate.tsx'
import { parseDesktopClientEnvironment } from '../common/environment-contract.ts'
import { installComposerAttachmentDrafts } from '../composer/page/composer-attachment-drafts.ts'
import { installComposerFilePicker } from '../composer/page/composer-file-picker.ts'
import { installComposerFolderDrop } from '../composer/page/composer-folder-drop.tsx'
import { applyDesktopFeedback } from '../conversations/page/desktop-feedback.ts'
import { installDesktopTrayConversations } from '../conversations/page/tray-conversations.ts'
import { applyDesktopWorkspace } from '../conversations/page/workspace-session-titles.tsx'
import { installDesktopCreateProjectBridge } from '../folders/page/create-project-bridge.tsx'
import {
  installDesktopDirectoryPickerBridge,
  requestDesktopDirectoryValidation,
} from '../folders/page/directory-picker.ts'
import { applyMissingWorkspaceRecovery } from '../folders/page/missing-workspace.tsx'
import { installDesktopFolderOpen } from '../folders/page/native-folder-open.ts'
import { createWorkspaceAvailability } from '../folders/page/workspace-availability.ts'
import { installWorkspaceFolderActions } from '../folders/page/workspace-folder-actions.ts'
import { installWorkspaceFolderDrop } from '../folders/page/workspace-folder-drop.ts'
import { startRendererBootReporter } from '../health/page/renderer-boot-report.ts'
import { applyDesktopSettings } from '../settings/page/desktop-settings.ts'
import { installSiteEditorRecovery } from '../sites/page/editor-recovery.ts'
import { applyDesktopUpdates } from '../updates/page/desktop-updates.ts'
import { afterStart, installAfter } from './after-start.ts'
import { applyAdvancedShell, applyDesktopShell } from './frame/desktop-shell.tsx'
import { applyPluginGraph } from './plugin-graph.ts'

export {
  postRendererBootReport,
  rendererBootReport,
  sendRendererBootReport,
  startRendererBootReporter,
} from '../health/page/renderer-boot-report.ts'
export { RENDERER_BOOT_REPORT_PATH } from '../health/renderer-boot-contract.ts'
export { DESKTOP_GLOBAL_MEMORY_MAX_LENGTH, DESKTOP_GLOBAL_MEMORY_PATH } from '../settings/global-memory-contract.ts'
export { DesktopSettingsSection } from '../settings/page/DesktopSettingsSection.tsx'
export { DesktopTerminalSettingsAction } from '../settings/page/DesktopTerminalSettingsAction.tsx'
export {
  createDesktopSettingsApi,
  desktopSettingsPaths,
  parseDesktopActionAcceptance,
  parseDesktopRestartAcceptance,
  parseDesktopSettingsView,
} from '../settings/page/desktop-settings-api.ts'
export { DesktopUpdateIndicator } from '../updates/page/DesktopUpdateIndicator.tsx'
export { DesktopUpdatesSection } from '../updates/page/DesktopUpdatesSection.tsx'
export { createDesktopUpdatesApi, desktopUpdatesPaths } from '../updates/page/desktop-updates-api.ts'
export {
  parseDesktopUpdateProgress,
  parseDesktopUpdatesInstall,
  parseDesktopUpdatesView,
} from '../updates/page/update-answers.ts'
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
  // Elsewhere the desktop has no folder dialog of its own, and every folder may be a workspace.
  const asksForFolders = environment.platform !== 'linux'
  applyPluginGraph(ctx)
  ctx.inject(['modules', 'loader'], (scope) => {
    scope.effect(() => installSiteEditorRecovery(scope), 'kvr-plugin-desktop: site editor recovery')
  })
  applyDesktopFeedback(ctx)
  applyDesktopSettings(ctx)
  applyDesktopAuthGate(ctx)
  const started = afterStart(ctx)
  const request: typeof fetch = async (...asked) => {
    await started
    return await fetch(...asked)
  }
  applyDesktopUpdates(ctx, request)
  if (ctx.connection.isLoopback) {
    ctx.effect(
      () => createWorkspaceAvailability(ctx.sessions, ctx.workspaces, request).dispose,
      'desktop: workspace directory availability',
    )
  }
  applyMissingWorkspaceRecovery(ctx, environment)
  ctx.effect(
    () => startRendererBootReporter(ctx.loader, undefined, () => ctx.get('modules')?.entries.state().failures ?? []),
    'kvr-plugin-desktop: renderer boot health report',
  )
  ctx.effect(
    () => installAfter(started, () => installDesktopTrayConversations(ctx)),
    'kvr-plugin-desktop: native tray conversations',
  )
  ctx.effect(
    () =>
      installWorkspaceFolderDrop({
        translate: ctx.locale.bind('common'),
        create: (input) => ctx.workspaces.create(input),
        startSession: (workspaceId) => void ctx.get('uiWorkspace')?.startSession(workspaceId),
        ...(asksForFolders && { validateDirectory: (path) => requestDesktopDirectoryValidation(path) }),
      }),
    'kvr-plugin-desktop: workspace folder drop',
  )
  ctx.effect(installWorkspaceFolderActions, 'kvr-plugin-desktop: workspace native folder action')
  ctx.effect(() => installComposerFilePicker(ctx), 'kvr-plugin-desktop: composer add-file picker')
  ctx.inject(['conversation'], (scope) => {
    installComposerAttachmentDrafts(scope)
    scope.inject(['fileDrag'], installComposerFolderDrop)
  })
  if (asksForFolders) {
    ctx.effect(() => installDesktopDirectoryPickerBridge(), 'kvr-plugin-desktop: native directory picker bridge')
    ctx.effect(
      () => installDesktopCreateProjectBridge(ctx.locale.bind('common')),
      'kvr-plugin-desktop: create project dialog bridge',
    )
  }
  applyDesktopShell(ctx, environment)
  ctx.inject(['layout', 'remote.directoryPicker'], applyDesktopWorkspace)
  ctx.effect(() => installDesktopFolderOpen(ctx), 'kvr-plugin-desktop: native folder launch')
}
