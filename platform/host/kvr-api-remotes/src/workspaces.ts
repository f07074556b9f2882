import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { WorkspaceList, WorkspaceListItem } from '../../kvr-session/src/contract.ts'

export interface WorkspacesState extends WorkspaceList {
  /** "ready" once the list has been complete. */
  phase: 'pending' | 'ready'
  /** "loading" until the host's first answer on the present connection. */
  state: 'loading' | 'live'
}

export interface Workspaces {
  readonly list: ExternalStore<WorkspacesState>
  create(input: { path: string; title?: string }): Promise<WorkspaceListItem>
  rename(workspaceId: string, title: string): Promise<void>
  delete(workspaceId: string): Promise<void>
}
