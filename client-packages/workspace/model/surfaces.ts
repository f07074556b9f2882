import type { HostInformation } from '@kestrove-ai/kvr-api-remotes'
import type { HooksOf, ShortcutRow, SlotProps, StoreProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { RefCallback } from 'react'
import type { Texts } from '../texts/en.ts'
import type {
  RequestSource,
  SessionArchiveRequest,
  SessionRenameRequest,
  WorkspaceActionRequest,
  WorkspaceToastNotice,
} from './requests.ts'
import type { ContentResult, WorkspaceListItem } from './session-model.ts'
import type { WorkspaceShortcutState } from './shortcut-controls.ts'
import type { StartOptions } from './ui-workspace-service.ts'
import type { viewStore } from './view-store.ts'

// What the package's entry gives to each component that it puts on the page.

type Ids = ReadonlySet<string>

/** What the sidebar says to the section that it leaves to us. */
interface SidebarSection {
  /** False while the sidebar is a narrow rail. */
  wide: boolean
  expandSidebar: () => void
  /** Answers the `ref` of the element that scrolls. */
  useSectionScroller: () => RefCallback<HTMLElement>
}

export interface BrowserActions {
  startSession: (workspaceId?: string, options?: StartOptions) => Promise<void>
  /** With words it shows where they were said. */
  open: (sessionId: string, words?: string) => void
  searchSessions: (query: string, signal: AbortSignal) => Promise<ContentResult>
  searchResultLimit: number
  requestSessionRename: (sessionId: string, currentTitle: string) => void
  notifyArchivedNotOpenable: () => void
  unarchiveSession: (sessionId: string) => Promise<void>
  createWorkspace: CreateWorkspace
  renameWorkspace: (workspaceId: string, title: string) => Promise<void>
  deleteWorkspace: (workspaceId: string) => Promise<void>
  /** Without an anchor it goes behind all others. */
  insertWorkspaceBefore: (workspaceId: string, beforeWorkspaceId?: string) => Promise<void>
  settleWorkspaceAction: () => void
  requestSearch: () => void
  requestAddWorkspace: () => void
  closeAddWorkspace: () => void
  setDirectoryBusy: (busy: boolean) => void
}

export type BrowserHooks = {
  workspaceActionRequest: RequestSource<WorkspaceActionRequest>
  /** Whether somebody offers to browse folders. */
  directoryFlow: ExternalStore<boolean>
  hostInfo: ExternalStore<HostInformation>
  workspaceShortcuts: ExternalStore<WorkspaceShortcutState>
  shortcuts: ExternalStore<readonly ShortcutRow[]>
}

export type BrowserProps = SlotProps<Texts> &
  SidebarSection &
  StoreProps<typeof viewStore> &
  BrowserActions &
  HooksOf<BrowserHooks>

export type CreateWorkspace = (input: { path: string; title?: string }) => Promise<WorkspaceListItem>

interface PickerActions {
  createWorkspace: CreateWorkspace
}

type PickerHooks = Pick<BrowserHooks, 'directoryFlow'>
export type PickerProps = SlotProps<Texts> & PickerActions & HooksOf<PickerHooks>

/** What can be done to a session from its row and its menu. None of these fails: what goes wrong is told elsewhere. */
export interface SessionActions {
  pinSession: (sessionId: string) => void
  unpinSession: (sessionId: string) => void
  archiveSession: (sessionId: string) => void
  unarchiveSession: (sessionId: string) => void
  requestSessionRename: (sessionId: string, currentTitle: string) => void
  forkSession: (sessionId: string) => void
  copySessionId: (sessionId: string) => void
}

interface RowOwner {
  sessionId: string
  displayTitle: string
}

export type ArchiveButtonProps = SlotProps<Texts> &
  RowOwner &
  Pick<SessionActions, 'archiveSession' | 'unarchiveSession'> &
  HooksOf<{ archived: ExternalStore<Ids> }>

export type PinButtonProps = SlotProps<Texts> &
  RowOwner &
  Pick<SessionActions, 'pinSession' | 'unpinSession'> &
  HooksOf<{ pinned: ExternalStore<Ids>; archived: ExternalStore<Ids> }>

export interface RenameDialogActions {
  settleSessionRename: () => void
  renameSession: (sessionId: string, title: string) => Promise<void>
}

export type RenameDialogProps = SlotProps<Texts> &
  RenameDialogActions &
  HooksOf<{ renameRequest: RequestSource<SessionRenameRequest> }>

export interface ArchiveDialogActions {
  settleSessionArchive: () => void
  stopAndArchiveSession: (sessionId: string) => Promise<void>
}

export type ArchiveDialogProps = SlotProps<Texts> &
  ArchiveDialogActions &
  HooksOf<{ archiveRequest: RequestSource<SessionArchiveRequest> }>

export type RowToastProps = SlotProps<Texts> & { dismissToast: () => void } & HooksOf<{
    toast: RequestSource<WorkspaceToastNotice>
  }>

/** What the notices offer to do. */
export interface ToastActions {
  undoArchive: (sessionId: string) => void
  showArchived: () => void
  openForkSource: (sessionId: string) => void
}
