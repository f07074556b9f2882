/*
 * Turns an unchecked value from the page into a short, sorted list of conversations, and splits
 * such a list in two. One bad entry makes the whole snapshot fail, whereas an unusable title only
 * gives way to an id. The split relies on the order it is given, so it needs a list with the
 * newest first, as the parser answers it.
 */
import { isRecord } from '../common/records.ts'
import type { DesktopTrayConversation, DesktopTrayConversationSnapshot } from './tray-conversations-contract.ts'

const MAX_CONVERSATIONS = 20
const MAX_ID_LENGTH = 512
const MAX_LABEL_LENGTH = 160

/** Reads what the page tells of its conversations; the newest stands first in the answer. */
export function parseDesktopTrayConversationSnapshot(value: unknown): DesktopTrayConversationSnapshot {
  const listed = isRecord(value) ? value.conversations : undefined
  if (!Array.isArray(listed) || listed.length > MAX_CONVERSATIONS)
    throw new Error('Invalid desktop tray conversation snapshot')
  const found = new Map<string, DesktopTrayConversation>()
  for (const entry of listed) {
    const conversation = parseConversation(entry)
    // The first entry of an id wins, even if a later one has a newer time.
    if (!found.has(conversation.sessionId)) found.set(conversation.sessionId, conversation)
  }
  return { conversations: [...found.values()].sort((one, other) => other.updatedAt - one.updatedAt) }
}

/** The latest conversation of a few workspaces each, and all the others. */
export function partitionDesktopTrayConversations(
  conversations: readonly DesktopTrayConversation[],
  limit = 3,
): { featured: DesktopTrayConversation[]; more: DesktopTrayConversation[] } {
  const featured = new Map<string, DesktopTrayConversation>()
  for (const conversation of conversations) {
    // Looked at before each entry, so a limit of 0 features nothing and leaves everything in
    // `more`.
    if (featured.size === limit) break
    if (!featured.has(conversation.workspaceId)) featured.set(conversation.workspaceId, conversation)
  }
  const shown = new Set(featured.values())
  // With workspaces A, A, B, C, D and a limit of 3, the first A, B and C are featured; the second
  // A and D go to `more`, in their old order.
  return { featured: [...shown], more: conversations.filter((conversation) => !shown.has(conversation)) }
}

function parseConversation(value: unknown): DesktopTrayConversation {
  const { sessionId: session, workspaceId: workspace, title, workspaceTitle, updatedAt } = isRecord(value) ? value : {}
  const sessionId = idOf(session)
  const workspaceId = idOf(workspace)
  // `Number.isFinite` converts nothing, so a time given as the text '5' is refused as well.
  if (!sessionId || !workspaceId || !Number.isFinite(updatedAt) || Number(updatedAt) < 0)
    throw new Error('Invalid desktop tray conversation')
  return {
    sessionId,
    title: menuText(title, sessionId),
    workspaceId,
    workspaceTitle: menuText(workspaceTitle, workspaceId),
    updatedAt: Number(updatedAt),
  }
}

function idOf(value: unknown): string {
  const id = typeof value === 'string' ? value.trim() : ''
  // An id that is too long is refused, not cut: two long ids could become the same one.
  return id.length <= MAX_ID_LENGTH ? id : ''
}

/** One line, which no menu gets too wide for. */
function menuText(value: unknown, fallback: string): string {
  const text = typeof value === 'string' ? value.replace(/[\r\n\t]+/g, ' ').trim() : ''
  // Never half of a character that takes two places.
  return text.slice(0, MAX_LABEL_LENGTH).replace(/[\uD800-\uDBFF]$/, '') || fallback
}
