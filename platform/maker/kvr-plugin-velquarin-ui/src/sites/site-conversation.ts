import type { PageContext } from '@kestrove-ai/kvr-client'

/** One that works in the site's folder: that on the page, if it does so, else the one of the last message, else a new one. */
export async function conversationAbout({ workspaces, sessions }: PageContext, root: string): Promise<string> {
  const { workspaceId, path, sessionIds } = await workspaces.create({ path: root })
  const { archivedSessionIds } = workspaces.list.getSnapshot()
  const { ids, byId } = sessions.list.getSnapshot()
  const known = ids.filter(
    (id) => byId[id]!.cwd === path && sessionIds.includes(id) && !archivedSessionIds.includes(id),
  )
  return known.find((id) => byId[id]!.retainedBy.mainView) ?? known[0] ?? (await sessions.create({ workspaceId }))
}
