export const DESKTOP_WORKSPACE_ACTIONS_PATH = '/desktop/workspace-actions'

/** "unavailable" says only that the look failed, not that the folder is gone. */
export type DirectoryStatus = 'available' | 'missing' | 'unavailable'

/** One workspace of the answer to "check-directories" and "check-directory". */
export interface WorkspaceDirectory {
  workspaceId: string
  path: string
  status: DirectoryStatus
}
