import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, keepEqualParts } from '@kestrove-ai/kvr-client-store'
import type { WorkspaceList, WorkspaceListItem, WorkspaceListUpdate, WorkspacesRemote } from '@kestrove-ai/kvr-session'
import { hearRemote, hostRemote } from './host-remotes.ts'
import { accept } from './index.ts'
import { RpcError } from './rpc-error.ts'
import type { Sentence } from './sentences.ts'
import { settled } from './settled.ts'

/** The application around the host may keep a folder for whoever has chosen none. */
const DEFAULT_WORKSPACE_PATH = '/api/desktop/default-workspace'

export interface WorkspacesState extends WorkspaceList {
  /** "ready" once the list has been complete. */
  phase: 'pending' | 'ready'
  /** "loading" while what is here may be of an earlier time. */
  state: 'loading' | 'ready'
}

type Changes = Omit<WorkspacesRemote, 'create'>

/** Each change fails when the host refuses it; archiving a session that works does so with `WorkspaceArchiveError`. */
export interface Workspaces extends AsyncMethods<Changes> {
  readonly list: ExternalStore<WorkspacesState>
  /** Once this settles, `list` holds the workspace and everybody has heard of it. */
  create(input: { path: string; title?: string }): Promise<WorkspaceListItem>
  /** Brings back the workspace of those who have chosen none; nothing where there is no such thing. */
  initializeDefault(signal?: AbortSignal): Promise<WorkspaceListItem | undefined>
}

type AsyncMethods<T> = {
  [K in keyof T]: T[K] extends (...args: infer P) => infer R ? (...args: P) => Promise<R> : never
}

export class WorkspaceArchiveError extends RpcError {
  override readonly name = 'WorkspaceArchiveError'
}

/** Costs little where a workspace has thousands of sessions. */
function withAttached(
  item: WorkspaceListItem,
  { attached: { workspaceId, sessionId } }: Extract<WorkspaceListUpdate, { attached: object }>,
): WorkspaceListItem {
  if (item.workspaceId !== workspaceId) return item
  return { ...item, sessionIds: [sessionId, ...item.sessionIds.filter((id) => id !== sessionId)] }
}

export function createWorkspaces(ctx: PageContext): { workspaces: Workspaces; dispose: () => void } {
  const remote = hostRemote(ctx, 'workspaces')
  const list = createSnapshotStore<WorkspacesState>({
    phase: 'pending',
    state: 'loading',
    items: [],
    pinnedSessionIds: [],
    archivedSessionIds: [],
  })
  const dispose = hearRemote<WorkspaceListUpdate>(ctx, { name: 'workspaces', stream: 'list' }, (update) => {
    const before = list.getSnapshot()
    if ('attached' in update) list.set({ ...before, items: before.items.map((item) => withAttached(item, update)) })
    else list.set(keepEqualParts(before, { phase: 'ready', state: 'ready', ...update }))
  })

  async function listed(isMeant: (item: WorkspaceListItem) => boolean): Promise<WorkspaceListItem> {
    return (await settled(list, ({ items }) => items.some(isMeant))).items.find(isMeant)!
  }

  return {
    workspaces: {
      list,
      async create(input) {
        const { workspaceId } = accept(await remote.create(input))
        return listed((item) => item.workspaceId === workspaceId)
      },
      async initializeDefault(signal) {
        const answer = await fetch(DEFAULT_WORKSPACE_PATH, { method: 'POST', signal })
        if (answer.status === 404 || answer.status === 409) return undefined
        if (!answer.ok) throw new Error('The default workspace could not be prepared.' satisfies Sentence)
        const { path } = await answer.json()
        return listed((item) => item.path === path)
      },
      rename: async (id, title) => accept(await remote.rename(id, title)),
      delete: async (id) => accept(await remote.delete(id)),
      insertBefore: async (id, anchorId) => accept(await remote.insertBefore(id, anchorId)),
      pinSession: async (id) => accept(await remote.pinSession(id)),
      unpinSession: async (id) => accept(await remote.unpinSession(id)),
      async archiveSession(id, options) {
        const answer = await remote.archiveSession(id, options)
        if (!answer.ok) throw new WorkspaceArchiveError(answer.error)
      },
      unarchiveSession: async (id) => accept(await remote.unarchiveSession(id)),
    },
    dispose,
  }
}
