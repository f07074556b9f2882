import type { SubagentAddress, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import type {} from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

/** The service `uiWorkspace`: which conversation the page shows. */
export interface UiWorkspace {
  openSession(target: string | SubagentAddress): void
  /** A new conversation in the given workspace, else where the user is or was last. */
  startSession(workspaceId?: string): Promise<void>
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    uiWorkspace: UiWorkspace
  }
  interface RootHooks {
    workspaces: ExternalStore<WorkspacesState>
    /** Whether the user may do this to a workspace; nothing without an action. */
    workspaceAccess: (workspaceId: string, action?: string) => ExternalStore<boolean> | undefined
  }
}

/** The product brings a sidebar of its own, which offers all of the above. */
export function apply(): void {}
