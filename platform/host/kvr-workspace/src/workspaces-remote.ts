/*
 * Offers the workspace registry to pages as callable methods and a live list. Arguments are
 * checked against schemas before a method passes them to the registry. Results of changes reach
 * the pages by another path: the registry emits `workspaces/changed`, and the one listener here
 * sends an update to each page in `pages`.
 */
import { checked, RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type { WorkspaceListItem, WorkspaceListUpdate } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { activityOf, stopActivity } from './session-activity.ts'

const id = z.string().min(1)
const one = z.tuple([id])
const New = z.object({ path: z.string().min(1), title: z.string().optional() })
const Archive = z.object({ stopActivity: z.boolean().optional() })

/** The remote `workspaces`. */
export function offerWorkspaces(ctx: Context): void {
  const { workspaceRegistry: registry } = ctx
  const pages = new Set<(update: WorkspaceListUpdate) => void>()
  // A session id comes with the event only when its attachment is all that changed. Pages then get
  // that one pair instead of the whole list, which may hold thousands of ids; in other cases they
  // get everything.
  ctx.on('workspaces/changed', (sessionId) => {
    const workspaceId = sessionId && registry.workspaceOf(sessionId)
    const update = workspaceId ? { attached: { workspaceId, sessionId } } : registry.describe()
    for (const send of pages) send(update)
  })
  ctx.effect(() =>
    ctx.remotes.register(
      'workspaces',
      {
        create: checked(z.tuple([New]), async (_call, { path, title }): Promise<WorkspaceListItem> => {
          // The registry answers an object with functions and without `createdAt`, so the plain
          // list item of the same id is looked up for the page.
          const created = await registry.create(path, title)
          return registry.describe().items.find(({ workspaceId }) => workspaceId === created.id)!
        }),
        rename: checked(z.tuple([id, z.string()]), (_call, workspace, title) => registry.rename(workspace, title)),
        delete: checked(one, (_call, workspace) => registry.delete(workspace)),
        insertBefore: checked(z.tuple([id, id.nullish()]), (_call, ...[workspace, anchor]) =>
          registry.insertBefore(workspace, anchor ?? undefined),
        ),
        pinSession: checked(one, (_call, session) => registry.pinSession(session)),
        unpinSession: checked(one, (_call, session) => registry.unpinSession(session)),
        archiveSession: checked(z.tuple([id, Archive.optional()]), async (_call, session, options = {}) => {
          // Stopping comes before the check, so work that still goes on after it refuses the
          // archiving as well.
          if (options.stopActivity) await stopActivity(ctx, session)
          const activity = activityOf(ctx, session)
          if (activity.length) {
            throw new RemoteError('workspace/session-active', 'Work goes on in this conversation.', { activity })
          }
          await registry.archiveSession(session)
        }),
        unarchiveSession: checked(one, (_call, session) => registry.unarchiveSession(session)),
      },
      {
        list: (send) => {
          // Joining and the first full list happen in one synchronous step, so no change can fall
          // between them unseen.
          pages.add(send)
          send(registry.describe())
          return () => pages.delete(send)
        },
      },
    ),
  )
}
