/*
 * Connects the paths that the page calls with the handlers that answer them.
 * `registerPrivateRoutes` takes the services made earlier in the start, and passes each handler
 * the request together with the few functions or values it needs. Most of these are looked up or
 * called when a request comes; the settings controller and the platform are looked at once, during
 * registration, and decide whether their routes exist at all.
 */
import type { Context } from '@kestrove-ai/ravlin'
import { openPath } from 'desktop-webview'
import { VELQUARIN_WORKBENCH_SESSION_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import { DESKTOP_SIGN_OUT_PATH } from '../account/sign-in-contract.ts'
import { handleSignOutQuestion } from '../account/sign-out-route.ts'
import { signedInAccount } from '../account/signed-in-account.ts'
import { handleVelquarinWorkbenchSessionRequest } from '../account/workbench-session.ts'
import type { DesktopAutomationService } from '../automations/automations.ts'
import { DESKTOP_AUTOMATIONS_PATH, handleDesktopAutomationsRequest } from '../automations/route.ts'
import { messageOf } from '../common/message-of.ts'
import type { PrivateHandler } from '../common/private-route.ts'
import { registerPrivateRoute } from '../common/private-route.ts'
import { offerSessionDeletion } from '../conversations/session-delete-route.ts'
import {
  DESKTOP_DIRECTORY_PICKER_PATH,
  DESKTOP_DIRECTORY_VALIDATOR_PATH,
} from '../folders/directory-picker-contract.ts'
import {
  handleDesktopDirectoryPickerRequest,
  handleDesktopDirectoryValidationRequest,
} from '../folders/directory-picker-route.ts'
import { DESKTOP_WORKSPACE_ACTIONS_PATH } from '../folders/workspace-actions-contract.ts'
import { handleDesktopWorkspaceActionsRequest } from '../folders/workspace-actions-route.ts'
import { RENDERER_BOOT_REPORT_PATH } from '../health/renderer-boot-contract.ts'
import { handleRendererBootRequest } from '../health/renderer-boot-route.ts'
import { DESKTOP_SETTINGS_HANDLERS } from '../settings/desktop-settings-route.ts'
import { DESKTOP_GLOBAL_MEMORY_PATH } from '../settings/global-memory-contract.ts'
import { handleGlobalMemoryRequest } from '../settings/global-memory-route.ts'
import { DESKTOP_EDITOR_TOUR_PATH, handleEditorTourRequest } from '../sites/editor-tour-route.ts'
import { systemPermissions } from '../system/system-permissions.ts'
import { SYSTEM_PERMISSIONS_PATH } from '../system/system-permissions-contract.ts'
import { handleSystemPermissions } from '../system/system-permissions-route.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'

/** What the routes are answered with. A new route adds what its handler needs. */
export interface PrivateRouteParts {
  runtime: DesktopRuntime
  /**
   * Answers its own route, and takes part when a session is deleted.
   */
  automations: DesktopAutomationService
  globalMemoryFile: string
  /**
   * Called when the page asks for a workbench session, not during registration.
   */
  syncWorkbenchSession(): Promise<boolean>
}

/**
 * The desktop's private paths on the host's web server, one paragraph each. A service that may be missing
 * has its routes below an `if`; one that comes later registers them in its own scope.
 */
export function registerPrivateRoutes(ctx: Context, parts: PrivateRouteParts) {
  // `syncWorkbenchSession` is called without `parts` from here on, so it must not rely on `this`.
  const { runtime, automations, globalMemoryFile, syncWorkbenchSession } = parts
  // `asked` holds the request, the response and the expected origin. Handlers take these first and
  // their extras after them, so the order of the extras has to match the handler's parameters.
  const route = (path: string, label: string, handler: PrivateHandler) =>
    registerPrivateRoute(ctx, path, label, handler)
  // Takes the text first and the cause later, so a reporter can be made before anything fails.
  // `logFailure('native directory picker failed')` logs that text, a colon and the message of the
  // cause.
  const logFailure = (what: string) => (cause: unknown) =>
    ctx.logger.error(`kvr-plugin-desktop: ${what}: ${messageOf(cause)}`)

  // The provider is looked up at each request, so one that appears or goes after the start is
  // noticed.
  route(DESKTOP_EDITOR_TOUR_PATH, 'kvr-plugin-desktop: editor tour preference route', (...asked) =>
    handleEditorTourRequest(...asked, () => signedInAccount(ctx.get('velquarinProvider'))),
  )

  // The handler names the operation that failed, so this reporter can't be made ahead of time.
  route(DESKTOP_GLOBAL_MEMORY_PATH, 'kvr-plugin-desktop: private global memory route', (...asked) =>
    handleGlobalMemoryRequest(...asked, globalMemoryFile, (operation, cause) => logFailure(operation)(cause)),
  )

  route(DESKTOP_WORKSPACE_ACTIONS_PATH, 'kvr-plugin-desktop: workspace actions route', (...asked) =>
    handleDesktopWorkspaceActionsRequest(...asked, {
      // Read at each request, so new workspaces show up. The page gets the id and path of a
      // workspace and nothing else from the registry.
      listWorkspaces: () => ctx.workspaceRegistry.list().map(({ id, path }) => ({ workspaceId: id, path })),
      openFolder: async (folder) => {
        // A truthy result counts as failure. It becomes an error with a fixed text, so the handler
        // sees a rejection and not the result itself.
        if (await openPath(folder)) throw new Error('could not open workspace folder')
      },
    }),
  )

  route(DESKTOP_AUTOMATIONS_PATH, 'kvr-plugin-desktop: private automation route', (...asked) =>
    handleDesktopAutomationsRequest(...asked, automations),
  )

  // The removal goes to the automation service as a function and isn't called here. Calling
  // `remove` directly would pass that service by.
  offerSessionDeletion(ctx, (id, remove) => automations.withSessionDeletion(id, remove))

  const workbenchFailed = logFailure('failed to prepare Velquarin workbench session')
  route(VELQUARIN_WORKBENCH_SESSION_ROUTE, 'kvr-plugin-desktop: Velquarin workbench session route', (...asked) =>
    handleVelquarinWorkbenchSessionRequest(...asked, syncWorkbenchSession, workbenchFailed),
  )

  // Puts the same question to the runtime that `apply` puts before a restart. The arrow keeps
  // `runtime` as `this`, which the bare method would lose.
  route(DESKTOP_SIGN_OUT_PATH, 'kvr-plugin-desktop: sign-out question route', (...asked) =>
    handleSignOutQuestion(...asked, (by) => runtime.mayInterrupt(by)),
  )

  route(SYSTEM_PERMISSIONS_PATH, 'desktop: system permissions', (...asked) =>
    handleSystemPermissions(...asked, systemPermissions),
  )

  // May be missing, hence `ctx.get` and the check. It is looked up once, so the routes below
  // depend on its being there now.
  const settings = ctx.get('desktopSettingsController')
  if (settings) {
    for (const [path, handle] of Object.entries(DESKTOP_SETTINGS_HANDLERS)) {
      // The operation completes the log text: a handler that reports `read` is logged as `failed
      // to read`.
      route(path, `kvr-plugin-desktop: private settings route ${path}`, (...asked) =>
        handle(...asked, settings, (operation, cause) => logFailure(`failed to ${operation}`)(cause)),
      )
    }
  }

  route(RENDERER_BOOT_REPORT_PATH, 'kvr-plugin-desktop: renderer boot report route', (...asked) =>
    handleRendererBootRequest(...asked, (report) => runtime.reportRendererBoot(report)),
  )

  // Elsewhere there is no such dialog, and every folder may be a workspace.
  if (runtime.platform === 'win32' || runtime.platform === 'darwin') {
    const pickerFailed = logFailure('native directory picker failed')
    route(DESKTOP_DIRECTORY_PICKER_PATH, 'kvr-plugin-desktop: native directory picker route', (...asked) =>
      handleDesktopDirectoryPickerRequest(...asked, () => runtime.pickDirectory(), pickerFailed),
    )

    const validationFailed = logFailure('workspace directory validation failed')
    // Under the same condition as the picker, so a page finds both routes or neither.
    route(DESKTOP_DIRECTORY_VALIDATOR_PATH, 'kvr-plugin-desktop: workspace directory validation route', (...asked) =>
      handleDesktopDirectoryValidationRequest(
        ...asked,
        (folder) => runtime.validateDirectory(folder),
        validationFailed,
      ),
    )
  }
}
