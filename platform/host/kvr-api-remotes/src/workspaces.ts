import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, keepEqualParts } from '@kestrove-ai/kvr-client-store'
import type { WorkspaceList, WorkspaceListItem, WorkspacesRemote } from '@kestrove-ai/kvr-session'
import type { RemoteAnswer } from './index.ts'
import { hearRemote } from './remote-stream.ts'

export interface WorkspacesState extends WorkspaceList {
  /** "ready" once the list has been complete. */
  phase: 'pending' | 'ready'
}

type Changes = Omit<WorkspacesRemote, 'create'>

/** Each change fails when the host refuses it. */
export interface Workspaces extends AsyncMethods<Changes> {
  readonly list: ExternalStore<WorkspacesState>
  create(input: { path: string; title?: string }): Promise<WorkspaceListItem>
}

type AsyncMethods<T> = {
  [K in keyof T]: T[K] extends (...args: infer P) => infer R ? (...args: P) => Promise<R> : never
}

export function createWorkspaces(ctx: PageContext): { workspaces: Workspaces; dispose: () => void } {
  const list = createSnapshotStore<WorkspacesState>({
    phase: 'pending',
    items: [],
    pinnedSessionIds: [],
    archivedSessionIds: [],
  })
  const dispose = hearRemote<WorkspaceList>(ctx, 'workspaces', 'list', [], (next) =>
    list.set(keepEqualParts(list.getSnapshot(), { phase: 'ready', ...next })),
  )
  return {
    workspaces: {
      list,
      create: async (input) => accept(await ctx.remote.workspaces.create(input)),
      rename: async (id, title) => accept(await ctx.remote.workspaces.rename(id, title)),
      delete: async (id) => accept(await ctx.remote.workspaces.delete(id)),
      pinSession: async (id) => accept(await ctx.remote.workspaces.pinSession(id)),
      unpinSession: async (id) => accept(await ctx.remote.workspaces.unpinSession(id)),
      archiveSession: async (id) => accept(await ctx.remote.workspaces.archiveSession(id)),
      unarchiveSession: async (id) => accept(await ctx.remote.workspaces.unarchiveSession(id)),
    },
    dispose,
  }
}

function accept<T>(answer: RemoteAnswer<T>): T {
  if (!answer.ok) throw new Error(answer.error.message)
  return answer.value
}
