/*
 * Carries out what the user asks of a session and turns the outcome into notices, dialog requests
 * or console warnings. Most calls go to the workspace service, while a rename goes through the
 * session itself. An archive attempt may end in a request in `archiveRequest`, which the
 * stop-and-archive and settle actions then answer. Actions wrapped in `void` handle their own
 * failures, since their callers get no promise to wait on.
 */
import { accept } from '@kestrove-ai/kvr-api-remotes'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore, SnapshotStore } from '@kestrove-ai/kvr-client-store'
import { writeClipboard } from '@kestrove-ai/kvr-client-ui-primitives'
import { forkFailureOf, refusalOf } from './host-errors.ts'
import type { ArchiveActivityEntry, Notify, SessionArchiveRequest } from './requests.ts'
import type { WorkspaceShortcutControls } from './shortcut-controls.ts'
import type { ArchiveDialogActions, RenameDialogActions, SessionActions, ToastActions } from './surfaces.ts'
import type { UiWorkspaceService } from './ui-workspace-service.ts'

/** What the host wants to say about a session that has just been archived. */
interface ArchiveNotice {
  text: string
  tone?: string
}

interface Parts {
  uiWorkspace: UiWorkspaceService
  controls: WorkspaceShortcutControls
  archived: ExternalStore<ReadonlySet<string>>
  /** Asks the user whether the session's work may be stopped. */
  archiveRequest: SnapshotStore<SessionArchiveRequest | null>
  notify: Notify
}

/** What rows, menus, shortcuts, dialogs and notices do to sessions, and what the user hears of it. */
export function createSessionActions(
  ctx: PageContext,
  { uiWorkspace, controls, archived, archiveRequest, notify }: Parts,
): SessionActions & ArchiveDialogActions & RenameDialogActions & Pick<ToastActions, 'openForkSource'> {
  async function tellArchived(kind: 'archived' | 'stoppedAndArchived', sessionId: string): Promise<void> {
    // A failing notice is caught here because the session is already archived by now. Let through,
    // the error would land in the catch of `archive` and be logged as a rejected archive.
    let notice: ArchiveNotice | undefined
    try {
      notice = await ctx.waterfall('workspace/archive-notice', sessionId, () => undefined)
    } catch (error) {
      console.warn('session archive notice unavailable:', error)
    }
    // Without a notice the spread adds nothing, so the keys `message` and `tone` are absent.
    notify({ kind, sessionId, ...(notice && { message: notice.text, tone: notice.tone }) })
  }

  async function archive(sessionId: string): Promise<void> {
    try {
      await uiWorkspace.archiveSession(sessionId)
      await tellArchived('archived', sessionId)
    } catch (error) {
      // Only the refusal for a session still at work opens the question to the user; any other
      // failure is just logged.
      const refusal = refusalOf(error, 'WorkspaceArchiveError')
      if (refusal?.code === 'workspace/session-active') {
        // `||` rather than `??`, so an empty title falls back to the id as well.
        const displayTitle = ctx.sessions.list.getSnapshot().byId[sessionId]?.displayTitle || sessionId
        const { activity } = refusal.details as { activity: readonly ArchiveActivityEntry[] }
        archiveRequest.set({ sessionId, displayTitle, activity })
      } else console.warn('session archive rejected:', error)
    }
  }

  async function fork(sessionId: string): Promise<void> {
    // The child's id arrives as an argument of this callback. Where `productAnalytics` is not
    // provided, nothing is tracked.
    const track = (childId: string) =>
      ctx.get('productAnalytics')?.track('branch_session_click', {
        session_id: childId,
        parent_session_id: sessionId,
        click_position: 'sidebar',
      })
    try {
      await uiWorkspace.forkSession(sessionId, track, { allowMigration: false })
    } catch (error) {
      // A fork that needs a migration is refused because of `allowMigration: false`, and gets a
      // notice of its own instead of a general failure.
      if (refusalOf(error, 'SessionForkError')?.code === 'session/migration-required')
        notify({ kind: 'forkRequiresOpen', sessionId })
      else notify({ kind: 'shortcutForkFailed', reason: forkFailureOf(error) })
    }
  }

  return {
    pinSession: (id) => void uiWorkspace.pinSession(id).catch(() => notify({ kind: 'pinFailed' })),
    unpinSession: (id) => void uiWorkspace.unpinSession(id).catch(() => notify({ kind: 'unpinFailed' })),
    archiveSession: (id) => void archive(id),
    unarchiveSession: (id) =>
      void uiWorkspace.unarchiveSession(id).catch((error) => console.warn('session unarchive rejected:', error)),
    // Nothing is caught here: a failed archive rejects the returned promise, and no notice is
    // sent.
    async stopAndArchiveSession(id) {
      await uiWorkspace.archiveSession(id, { stopActivity: true })
      await tellArchived('stoppedAndArchived', id)
    },
    settleSessionArchive: () => archiveRequest.set(null),
    requestSessionRename: controls.rename,
    settleSessionRename: controls.closeRename,
    // The promise is handed back, so the caller learns whether the rename was accepted.
    renameSession: (id, title) =>
      ctx.sessions.using(id, 'workspaceOperation', async ({ session }) => accept(await session.rename(title))),
    forkSession: (id) => void fork(id),
    async copySessionId(id) {
      notify({ kind: (await writeClipboard(id)) ? 'sessionIdCopied' : 'sessionIdCopyFailed' })
    },
    openForkSource(id) {
      // The archived set is read at the moment of the click, so a session archived after its
      // notice appeared is not opened.
      if (archived.getSnapshot().has(id)) notify({ kind: 'archivedNotOpenable' })
      else uiWorkspace.openSession(id)
    },
  }
}
