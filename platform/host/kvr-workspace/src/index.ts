export type { WorkingDirectory } from './working-directory.ts'
export type { Workspace, WorkspaceRegistry } from './workspace-registry.ts'
