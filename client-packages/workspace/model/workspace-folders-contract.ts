/** Whether a workspace's folder can be worked in. One without an entry has not been looked at yet. */
export interface WorkspaceDirectoryAvailability {
  workspaceId: string
  path: string
  status: 'available' | 'missing' | 'unavailable'
  /** What the user reads where it is not available. */
  reason?: string
}

/** What stands for the reason until a workspace has been looked at. */
export const CHECKING_DIRECTORY = '正在检查目录，暂不可使用'

export interface WorkspaceAvailability {
  /** By the workspace's id; another object after each change. */
  getSnapshot(): ReadonlyMap<string, WorkspaceDirectoryAvailability>
  subscribe(listener: () => void): () => void
  /** Looks at all of them, and settles when the snapshot tells of it. */
  refresh(): Promise<void>
  /** Looks now; fails with the reason when the folder is not available. */
  ensure(workspaceId: string): Promise<void>
  /** That of the workspace in which the conversation is. */
  forSession(sessionId: string): WorkspaceDirectoryAvailability | undefined
  /** Why the conversation can't go on, in the user's words. */
  sessionReason(sessionId: string): string | undefined
}

/** What the desktop asks before it makes a workspace of a folder. */
export interface DesktopCreateProject {
  /** Answers nothing when the user thinks better of it. */
  open(request: DesktopCreateProjectRequest): Promise<{ workspaceId: string } | undefined>
}

export interface DesktopCreateProjectRequest {
  /** Closes the dialog. */
  signal: AbortSignal
  returnFocusTo?: HTMLElement | null
  commit: (project: { path: string; title: string }) => Promise<{ workspaceId: string }>
}

declare global {
  /** There only where the desktop can look at folders. */
  var __KVR_DESKTOP_WORKSPACE_AVAILABILITY__: WorkspaceAvailability | undefined
  var __KVR_DESKTOP_CREATE_PROJECT__: DesktopCreateProject | undefined
}

/** Events of the window: one of the two above has changed, come or gone. */
export const WORKSPACE_AVAILABILITY_EVENT = 'velquarin:workspace-availability'
export const DESKTOP_CREATE_PROJECT_AVAILABILITY_EVENT = 'velquarin:desktop-create-project-availability'

/** Asks the desktop to show a workspace's folder in the system's file manager; `detail` is the workspace's id. */
export const OPEN_WORKSPACE_FOLDER_EVENT = 'velquarin:open-workspace-folder'
