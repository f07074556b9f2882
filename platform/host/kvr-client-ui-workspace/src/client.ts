import type { SubagentAddress, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import type {} from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

/** The service `uiWorkspace`: which conversation the page shows. The newest wish counts. */
export interface UiWorkspace {
  openSession(target: string | SubagentAddress): void
  /** A new conversation in the given workspace, else where the user is or was last. What goes wrong is told there. */
  startSession(workspaceId?: string, options?: StartOptions): Promise<void>
  forkSession(sessionId: string, onCreated?: (childId: string) => void): Promise<string>
  archiveSession(sessionId: string, options?: { stopActivity?: boolean }): Promise<void>
  unarchiveSession(sessionId: string): Promise<void>
  pinSession(sessionId: string): Promise<void>
  unpinSession(sessionId: string): Promise<void>
  /** Asks for a folder in a dialog of the system; null when the user thinks better of it. */
  pickDirectory(): Promise<string | null>
  /** Empties the main view. */
  clearSession(): void
}

export interface StartOptions {
  /** The kind of agent that answers. */
  agentPreset?: string
  /** What the message begins with. */
  prompt?: string
  whenDraftExists?: 'replace' | 'keep'
  clearPreviousDraft?: boolean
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
