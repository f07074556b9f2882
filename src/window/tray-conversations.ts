export const TRAY_CONVERSATIONS_ACTION_CHANNEL = 'desktop.tray-conversations.action'

/** A recent conversation, as the page tells of it. */
export interface DesktopTrayConversation {
  sessionId: string
  title: string
  workspaceId: string
  workspaceTitle: string
  updatedAt: number
}

/** What the user has chosen in the tray, for the page to do. */
export type DesktopTrayConversationAction = { type: 'open-session'; sessionId: string } | { type: 'new-chat' }

/** The latest conversation of a few workspaces each, and all the others. */
export function partitionDesktopTrayConversations(
  conversations: readonly DesktopTrayConversation[],
  limit = 3,
): { featured: DesktopTrayConversation[]; more: DesktopTrayConversation[] } {
  const featured = new Map<string, DesktopTrayConversation>()
  for (const conversation of conversations) {
    if (featured.size === limit) break
    if (!featured.has(conversation.workspaceId)) featured.set(conversation.workspaceId, conversation)
  }
  const shown = new Set(featured.values())
  return { featured: [...shown], more: conversations.filter((conversation) => !shown.has(conversation)) }
}
