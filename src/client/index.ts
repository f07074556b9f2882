import type { PageContext } from '@kestrove-ai/kvr-client'
import { afterStart, installAfter } from './after-start.ts'
import { startRendererBootReporter } from './boot-health.ts'
import { installComposerAttachmentDrafts } from './composer/composer-attachment-drafts.ts'
import { installComposerFilePicker } from './composer/composer-file-picker.ts'
import { installComposerFolderDrop } from './composer/composer-folder-drop.tsx'
import { parseDesktopClientEnvironment } from './environment-contract.ts'
import { applyDesktopFeedback } from './feedback/desktop-feedback.ts'
import { applyAdvancedShell, applyDesktopShell } from './frame/desktop-shell.tsx'
import { applyPluginGraph } from './plugin-graph.ts'
import { applyDesktopSettings } from './settings/desktop-settings.ts'
import { applyDesktopWorkspace } from './sidebar/workspace-session-titles.tsx'
import { installSiteEditorRecovery } from './site-editor-recovery.ts'
import { applyDesktopUpdates } from './updates/desktop-updates.ts'
import {
  installDesktopDirectoryPickerBridge,
  requestDesktopDirectoryValidation,
} from './workspaces/directory-picker.ts'
import { applyMissingWorkspaceRecovery } from './workspaces/missing-workspace.tsx'
import { installDesktopFolderOpen } from './workspaces/native-folder-open.ts'
import { installDesktopTrayConversations } from './workspaces/tray-conversations.ts'
import { createWorkspaceAvailability } from './workspaces/workspace-availability.ts'
import { installWorkspaceFolderActions } from './workspaces/workspace-folder-actions.ts'
import { installWorkspaceFolderDrop } from './workspaces/workspace-folder-drop.ts'
import { installDesktopCreateProjectBridge } from './workspaces/workspace-project-dialog.tsx'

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
  // Elsewhere the desktop has no folder dialog of its own, and every folder may be a workspace.
  const asksForFolders = environment.platform !== 'linux'
  applyPluginGraph(ctx)
  ctx.inject(['modules', 'loader'], (scope) => {
    scope.effect(() => installSiteEditorRecovery(scope), 'kvr-plugin-desktop: site editor recovery')
  })
  applyDesktopFeedback(ctx)
  applyDesktopSettings(ctx)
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
    ctx.effect(() => installDesktopCreateProjectBridge(), 'kvr-plugin-desktop: create project dialog bridge')
  }
  applyDesktopShell(ctx, environment)
  ctx.inject(['layout', 'remote.directoryPicker'], applyDesktopWorkspace)
  ctx.effect(() => installDesktopFolderOpen(ctx), 'kvr-plugin-desktop: native folder launch')
}
