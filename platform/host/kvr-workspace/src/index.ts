import path from 'node:path'
import type {} from '@kestrove-ai/kvr-connection'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { Context } from '@kestrove-ai/ravlin'
import { offerUploads } from './folder-uploads.ts'
import { WorkingDirectory } from './working-directory.ts'
import type { WorkspaceRegistry } from './workspace-registry.ts'
import { WorkspaceFile } from './workspace-registry.ts'
import { offerWorkspaces } from './workspaces-remote.ts'

export { activityOf, stopActivity } from './session-activity.ts'
export type { WorkingDirectory } from './working-directory.ts'
export type { Workspace, WorkspaceRegistry } from './workspace-registry.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    workspaceRegistry: WorkspaceRegistry
    workingDirectory: Pick<WorkingDirectory, 'ensure' | 'get'>
  }

  interface Events {
    /** Where a session was attached and nothing else changed, it is named. */
    'workspaces/changed': (attached?: string) => void
  }
}

export const name = 'workspaces'
export const inject = ['sessions']

/** By then the first page has loaded, which needs the disk more. */
const START_MS = 5_000

export function apply(ctx: Context): void {
  const registry = new WorkspaceFile(ctx, path.join(resolveKvrHome(), 'workspaces.json'))
  ctx.provide('workspaceRegistry', registry)
  ctx.provide('workingDirectory', new WorkingDirectory())
  ctx.on('api-session/removed', (id) => registry.forgetSession(id))
  ctx.effect(() => {
    const failed = (error: unknown) => ctx.logger.warn('workspaces:', error)
    const timer = setTimeout(() => registry.takeStrays().catch(failed), START_MS).unref()
    return () => clearTimeout(timer)
  }, 'conversations without a workspace')
  // A task may go on in an archived conversation, where nobody would see that its agent waits for the user.
  ctx.on('user-requests/changed', ({ sessionId }) => {
    if (!registry.describe().archivedSessionIds.includes(sessionId)) return
    if (!ctx.get('userRequests')?.waitsFor(sessionId)) return
    registry.unarchiveSession(sessionId).catch((error) => ctx.logger.warn('workspaces:', error))
  })
  ctx.inject(['remotes'], offerWorkspaces)
  ctx.inject(['connection'], offerUploads)
}
