import type { WorkspaceList, WorkspaceListItem } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'

/** The remote `workspaces`. */
export function offerWorkspaces(ctx: Context): void {
  const { workspaceRegistry: registry } = ctx
  const pages = new Set<(list: WorkspaceList) => void>()
  ctx.on('workspaces/changed', () => {
    for (const send of pages) send(registry.describe())
  })
  ctx.effect(() =>
    ctx.remotes.register(
      'workspaces',
      {
        create: async (_call, input: { path: string; title?: string }): Promise<WorkspaceListItem> => {
          const { id } = await registry.create(input.path, input.title)
          return registry.describe().items.find(({ workspaceId }) => workspaceId === id)!
        },
        rename: (_call, id: string, title: string) => registry.rename(id, title),
        delete: (_call, id: string) => registry.delete(id),
        pinSession: (_call, id: string) => registry.pinSession(id),
        unpinSession: (_call, id: string) => registry.unpinSession(id),
        archiveSession: (_call, id: string) => registry.archiveSession(id),
        unarchiveSession: (_call, id: string) => registry.unarchiveSession(id),
      },
      {
        list: (send) => {
          pages.add(send)
          send(registry.describe())
          return () => pages.delete(send)
        },
      },
    ),
  )
}
