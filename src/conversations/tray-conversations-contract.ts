/**
 * Fixes the names and shapes by which a page exchanges tray conversations with the desktop:
 * snapshots go out through `update`, the user's choices come back through `onAction`. The bridge
 * hangs on `window` under a computed key and is optional, so a page must look whether it is there.
 */
export const DESKTOP_TRAY_CONVERSATIONS_BRIDGE = 'kvrDesktopTrayConversations'
export const TRAY_CONVERSATIONS_UPDATE = 'desktop.tray-conversations.update'
export const TRAY_CONVERSATIONS_ACTION = 'desktop.tray-conversations.action'

declare global {
  interface Window {
    [DESKTOP_TRAY_CONVERSATIONS_BRIDGE]?: DesktopTrayConversationsBridge
  }
}

export interface DesktopTrayConversation {
  sessionId: string
  title: string
  workspaceId: string
  workspaceTitle: string
  updatedAt: number
}

export interface DesktopTrayConversationSnapshot {
  /** 20 at most. */
  conversations: readonly DesktopTrayConversation[]
}

/** What the user has chosen in the tray, for the page to do. */
export type DesktopTrayConversationAction = { type: 'open-session'; sessionId: string } | { type: 'new-chat' }

interface DesktopTrayConversationsBridge {
  update(snapshot: DesktopTrayConversationSnapshot): Promise<void>
  onAction(listener: (action: DesktopTrayConversationAction) => void): () => void
}
