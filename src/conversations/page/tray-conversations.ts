import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-workspace/client'
import { workspaceDisplayTitle } from '../../../client-packages/workspace/model/folder-names.ts'
import { NS } from '../../../client-packages/workspace/model/requests.ts'
import { showConversation } from '../../../client-packages/workspace/model/show-conversation.ts'
import type {
  DesktopTrayConversation,
  DesktopTrayConversationAction,
  DesktopTrayConversationSnapshot,
} from '../tray-conversations-contract.ts'

/** The main process refuses more. */
const MAX_CONVERSATIONS = 20
const LATEST_MS = 1000

type Services = Pick<PageContext, 'sessions' | 'workspaces' | 'locale' | 'get'>

/** Keeps the recent conversations in the tray's menu current, and does what the user chooses there. */
export function installDesktopTrayConversations(ctx: Services): () => void {
  const { sessions, workspaces, locale } = ctx
  const tray = window.kvrDesktopTrayConversations
  if (!tray) return () => undefined
  let disposed = false
  let scheduled = false
  let told: string | undefined

  async function synchronize(): Promise<void> {
    scheduled = false
    if (disposed) return
    const snapshot = desktopTrayConversationSnapshot(ctx)
    const key = JSON.stringify(snapshot.conversations)
    if (key === told) return
    told = key
    try {
      await tray!.update(snapshot)
    } catch {
      // The next change tries again, unless a later one has been told meanwhile.
      if (told === key) told = undefined
    }
  }

  const schedule = () => {
    // It looks through all of them, and nobody has the menu open while he works here.
    if (!scheduled) requestIdleCallback(synchronize, { timeout: LATEST_MS })
    scheduled = true
  }

  const act = (action: DesktopTrayConversationAction) => {
    if (disposed) return
    if (action.type === 'new-chat') return showConversation(() => void ctx.get('uiWorkspace')?.startSession())
    const { sessionId } = action
    const isThere = sessions.list.getSnapshot().ids.includes(sessionId)
    if (!isThere || workspaces.list.getSnapshot().archivedSessionIds.includes(sessionId)) return void synchronize()
    showConversation(() => ctx.get('uiWorkspace')?.openSession(sessionId))
  }

  const releases = [
    workspaces.list.subscribe(schedule),
    sessions.list.subscribe(schedule),
    locale.subscribe(schedule),
    tray.onAction(act),
  ]
  void synchronize()
  return () => {
    disposed = true
    for (const release of releases.splice(0)) release()
  }
}

/** The newest conversations, under the names that the sidebar has for them. */
export function desktopTrayConversationSnapshot({
  sessions,
  workspaces,
  locale,
}: Pick<Services, 'sessions' | 'workspaces' | 'locale'>): DesktopTrayConversationSnapshot {
  const { byId } = sessions.list.getSnapshot()
  const { items, archivedSessionIds } = workspaces.list.getSnapshot()
  const titleOfDefault = locale.bind(NS)('workspace.defaultName')
  const archived = new Set(archivedSessionIds)
  const newest: DesktopTrayConversation[] = []
  for (const { workspaceId, title, sessionIds } of items) {
    const workspaceTitle = workspaceDisplayTitle(title, titleOfDefault)
    for (const sessionId of sessionIds) {
      const row = byId[sessionId]
      if (!row || row.blank || row.origin === 'subagent' || archived.has(sessionId)) continue
      const { displayTitle, updatedAt } = row
      // From the end: there may be thousands, and most are older than all of these.
      const place = newest.findLastIndex((one) => one.updatedAt >= updatedAt) + 1
      // Two workspaces may list the same one.
      if (place === MAX_CONVERSATIONS || newest.some((one) => one.sessionId === sessionId)) continue
      newest.splice(place, 0, { sessionId, title: displayTitle, workspaceId, workspaceTitle, updatedAt })
      newest.length = Math.min(newest.length, MAX_CONVERSATIONS)
    }
  }
  return { conversations: newest }
}
