import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

/** The namespace of the package's texts. */
export const NS = 'workspace'

/** Something that the user is told in passing. */
export interface ToastNotice {
  kind: ToastKind
  sessionId?: string
  /** The host's own words. */
  message?: string
  tone?: string
  reason?: ForkFailure
}

/** Rises with every notice, so that the same one shows again. */
export type WorkspaceToastNotice = ToastNotice & { seq: number }

export type ToastKind =
  | 'archived'
  | 'stoppedAndArchived'
  | 'pinFailed'
  | 'unpinFailed'
  | 'createFailed'
  | 'defaultWorkspaceFailed'
  | 'forkRequiresOpen'
  | 'shortcutForkFailed'
  | 'sessionIdCopied'
  | 'sessionIdCopyFailed'
  | 'archivedNotOpenable'

export type ForkFailure = 'unavailable' | 'failed'
export type Notify = (notice: ToastNotice) => void

/** A session that could not be archived because work goes on in it. */
export interface SessionArchiveRequest {
  sessionId: string
  displayTitle: string
  activity: readonly ArchiveActivityEntry[]
}

export interface ArchiveActivityEntry {
  kind: string
  items?: readonly { id: string; label?: string }[]
}

export interface WorkspaceActionRequest {
  action: 'rename' | 'delete'
  workspaceId: string
  displayTitle: string
  storedTitle: string
}

export interface SessionRenameRequest {
  sessionId: string
  currentTitle: string
}

/** A store that holds what was asked for until it is settled. */
export type RequestSource<T> = ExternalStore<T | null>
