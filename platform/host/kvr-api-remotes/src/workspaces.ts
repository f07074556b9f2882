import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, keepEqualParts } from '@kestrove-ai/kvr-client-store'
import type { WorkspaceList, WorkspaceListItem, WorkspacesRemote } from '@kestrove-ai/kvr-session'
import { hearRemote, hostRemote } from './host-remotes.ts'
import { accept } from './index.ts'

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
  const remote = hostRemote(ctx, 'workspaces')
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
      create: async (input) => accept(await remote.create(input)),
      rename: async (id, title) => accept(await remote.rename(id, title)),
      delete: async (id) => accept(await remote.delete(id)),
      pinSession: async (id) => accept(await remote.pinSession(id)),
      unpinSession: async (id) => accept(await remote.unpinSession(id)),
      archiveSession: async (id) => accept(await remote.archiveSession(id)),
      unarchiveSession: async (id) => accept(await remote.unarchiveSession(id)),
    },
    dispose,
  }
}
