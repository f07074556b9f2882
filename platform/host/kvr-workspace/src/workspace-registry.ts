/** The service `workspaceRegistry`: the folders that the user works in, with their sessions. */
export interface WorkspaceRegistry {
  list(): Workspace[]
  /** Answers the workspace that has the folder already, if there is one. */
  create(path: string, title?: string): Promise<Workspace>
  rename(id: string, title: string): Promise<void>
  /** Forgets the workspace; its folder and its sessions stay. */
  delete(id: string): Promise<void>
  readonly pinnedSessionIds: readonly string[]
  readonly archivedSessionIds: readonly string[]
  pinSession(id: string): Promise<void>
  unpinSession(id: string): Promise<void>
  archiveSession(id: string): Promise<void>
  unarchiveSession(id: string): Promise<void>
}

export interface Workspace {
  readonly id: string
  readonly path: string
  readonly title: string
  readonly createdAt: string
  readonly sessionIds: readonly string[]
  attachSession(id: string): Promise<void>
  detachSession(id: string): Promise<void>
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    workspaceRegistry: WorkspaceRegistry
  }

  interface Events {
    'workspaces/changed': () => void
  }
}
