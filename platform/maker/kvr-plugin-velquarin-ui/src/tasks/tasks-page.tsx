import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import { Button, installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type {} from '@kestrove-ai/kvr-client-ui-workspace/client'
import { useEffect, useState } from 'react'
import { ListPage } from '../pages/list-page.tsx'
import { openConversation } from '../pages/open-conversation.ts'
import type { Page, PanelProps } from '../pages/page.ts'
import { useListing } from '../pages/use-listing.ts'
import { removedFolder, type TaskPlaces } from './target-fields.tsx'
import { TaskForm } from './task-form.tsx'
import { TaskRow } from './task-row.tsx'
import css from './tasks.css?inline'
import type { Task } from './tasks-api.ts'
import { askTasks, listTasks } from './tasks-api.ts'
import { type Texts, tasksTexts } from './texts.ts'

installStyles('kvr-plugin-velquarin-ui', 'tasks', css)

/** What agents do by themselves at its time. */
export const tasks: Page = {
  texts: tasksTexts,
  Panel: TasksPanel,
  inject: (ctx) => ({
    openSession: (id: string) => void openConversation(ctx, id),
    plan: async (prompt: string) => {
      const sessionId = await ctx.sessions.create({ workspaceId: presentWorkspace(ctx)?.workspaceId })
      await askTasks('creation-prompt', { body: { sessionId, prompt } })
      ctx.uiWorkspace.openSession(sessionId)
    },
    places: {
      workspaces: () => ctx.workspaces.list.getSnapshot().items,
      present: () => presentWorkspace(ctx),
      watchModels: (listener) => ctx.remote.$watch('models', 'catalog', [], listener),
    } satisfies TaskPlaces,
  }),
}

/** Where the user is at work, whose files a new task is likely to be about. */
function presentWorkspace({ workspaces, sessions }: PageContext) {
  const { items } = workspaces.list.getSnapshot()
  const { byId } = sessions.list.getSnapshot()
  return items.find(({ sessionIds }) => sessionIds.some((id) => byId[id]?.retainedBy.mainView)) ?? items[0]
}

const REFRESH_MS = 3000

interface Props extends PanelProps<Texts> {
  openSession: (id: string) => void
  /** Lets an agent talk with the user about a new task. */
  plan: (prompt: string) => Promise<void>
  places: TaskPlaces
}

function TasksPanel({ t, close, openSession, plan, places, useSessionStatus }: Props) {
  const listing = useListing(listTasks)
  const { reload } = listing
  const [edited, setEdited] = useState<Task | 'new'>()
  // Tasks begin and end by themselves.
  useEffect(() => {
    const timer = setInterval(() => document.hidden || reload(), REFRESH_MS)
    return () => clearInterval(timer)
  }, [reload])
  return (
    <>
      <ListPage
        t={t}
        close={close}
        listing={listing}
        actions={listing.state === 'ready' && <Button onClick={() => setEdited('new')}>{t('new')}</Button>}
        filters={<small className="velquarin-tasks-note">{t('awake')}</small>}
      >
        {(task) => (
          <TaskRow
            key={task.id}
            t={t}
            task={task}
            removed={removedFolder(task.target, places.workspaces())}
            changed={reload}
            change={() => setEdited(task)}
            openSession={openSession}
            useSessionStatus={useSessionStatus}
          />
        )}
      </ListPage>
      {edited && (
        <TaskForm
          t={t}
          task={edited === 'new' ? undefined : edited}
          places={places}
          plan={plan}
          saved={reload}
          close={() => setEdited(undefined)}
        />
      )}
    </>
  )
}
