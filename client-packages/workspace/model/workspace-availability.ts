import { useSyncExternalStore } from 'react'
import {
  CHECKING_DIRECTORY,
  WORKSPACE_AVAILABILITY_EVENT,
  type WorkspaceDirectoryAvailability,
} from './workspace-folders-contract.ts'

type Folders = ReadonlyMap<string, WorkspaceDirectoryAvailability>

const EMPTY_DESKTOP_WORKSPACE_STATUS: Folders = new Map()

/** What the desktop knows of the workspaces' folders; nothing in a browser, where no desktop looks at them. */
export function useDesktopWorkspaces(): Folders {
  return useSyncExternalStore(subscribeDesktopWorkspaces, desktopWorkspaceSnapshot)
}

/** Why the workspace can't be worked in, in the user's words. */
export function desktopWorkspaceReason(folders: Folders, workspaceId: string | undefined): string | undefined {
  if (workspaceId === undefined || !globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__) return undefined
  const folder = folders.get(workspaceId)
  return folder?.status === 'available' ? undefined : folder?.reason || CHECKING_DIRECTORY
}

/**
 * Whether somebody has looked for the workspace's folder, and it can't be worked in. Where that is said of every folder,
 * a busy host has not looked at all.
 */
export function isWorkspaceGone({ workspaceId }: { workspaceId: string }): boolean {
  const folders = desktopWorkspaceSnapshot()
  const status = folders.get(workspaceId)?.status
  if (status === 'unavailable') return [...folders.values()].some((other) => other.status !== status)
  return status === 'missing'
}

export function subscribeDesktopWorkspaces(listener: () => void): () => void {
  window.addEventListener(WORKSPACE_AVAILABILITY_EVENT, listener)
  return () => window.removeEventListener(WORKSPACE_AVAILABILITY_EVENT, listener)
}

export function desktopWorkspaceSnapshot(): Folders {
  return globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__?.getSnapshot() ?? EMPTY_DESKTOP_WORKSPACE_STATUS
}
