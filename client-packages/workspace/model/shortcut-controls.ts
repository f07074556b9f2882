/*
 * Keeps requests to the sidebar in one snapshot store: controls write them, and whoever reads
 * `state` acts on them. Add and rename requests stay set until their close call.
 */
import { createSnapshotStore, type ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { SessionRenameRequest } from './requests.ts'

/** What shortcuts and buttons ask of the sidebar. */
export interface WorkspaceShortcutState {
  /** Rises with every request for the search. */
  searchRequest: number
  addRequested: boolean
  /** A folder is being picked or added. */
  directoryBusy: boolean
  renameTarget: SessionRenameRequest | null
}

export interface WorkspaceShortcutControls {
  readonly state: ExternalStore<WorkspaceShortcutState>
  search(): void
  add(): void
  closeAdd(): void
  directoryBusy(busy: boolean): void
  rename(sessionId: string, currentTitle: string): void
  closeRename(): void
}

export function createWorkspaceShortcutControls(): WorkspaceShortcutControls {
  const state = createSnapshotStore<WorkspaceShortcutState>({
    searchRequest: 0,
    addRequested: false,
    directoryBusy: false,
    renameTarget: null,
  })
  // `set` gets a whole new state object, so the fields not being changed must be copied along.
  const change = (next: Partial<WorkspaceShortcutState>) => state.set({ ...state.getSnapshot(), ...next })
  return {
    state,
    // A counter, unlike a flag, makes a repeated request a change too, with nothing to reset.
    search: () => change({ searchRequest: state.getSnapshot().searchRequest + 1 }),
    add() {
      // A request made while a folder is busy is dropped, not kept for later.
      if (!state.getSnapshot().directoryBusy) change({ addRequested: true })
    },
    closeAdd: () => change({ addRequested: false }),
    directoryBusy: (busy) => change({ directoryBusy: busy }),
    rename: (sessionId, currentTitle) => change({ renameTarget: { sessionId, currentTitle } }),
    closeRename: () => change({ renameTarget: null }),
  }
}
