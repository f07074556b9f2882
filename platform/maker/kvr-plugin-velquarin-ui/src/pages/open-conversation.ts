import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-ui-workspace/client'

/** Also one that its user has archived: it comes back first, as the main view stays empty for those. */
export async function openConversation({ workspaces, uiWorkspace }: PageContext, id: string): Promise<void> {
  if (workspaces.list.getSnapshot().archivedSessionIds.includes(id)) await uiWorkspace.unarchiveSession(id)
  uiWorkspace.openSession(id)
}
