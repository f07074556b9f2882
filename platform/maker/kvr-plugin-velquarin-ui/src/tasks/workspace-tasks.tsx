import type { PageContext, SlotProps } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { useEffect, useState } from 'react'
import { listTasks, type Task } from './tasks-api.ts'
import { workspaceTasksTexts } from './workspace-tasks-texts.ts'

const NS = 'velquarin-ui.workspace-tasks'

/** Whoever is about to delete a workspace sees which tasks would fail without it. */
export function nameTasksOfWorkspace(ctx: PageContext): void {
  const { slots, locale } = ctx
  const notice = { name: 'workspace.delete.notice', id: 'velquarin-ui.tasks', locale: NS }
  ctx.effect(() => locale.register(NS, workspaceTasksTexts), 'velquarin-ui: texts about tasks of a workspace')
  ctx.effect(
    () => slots.inject(notice.name, () => slots.register(notice, WorkspaceTasks)),
    'velquarin-ui: tasks of a workspace that is deleted',
  )
}

export function WorkspaceTasks({ path, t }: Pick<SlotProps<typeof workspaceTasksTexts.en>, 't'> & { path: string }) {
  const [tasks, setTasks] = useState<readonly Task[]>([])
  useEffect(() => {
    const reading = new AbortController()
    // Without the list the workspace can be deleted all the same.
    listTasks(reading.signal).then(setTasks, () => undefined)
    return () => reading.abort()
  }, [])
  const bound = tasks.filter(({ target }) => target.mode === 'new_chat' && target.workspacePath === path)
  if (!bound.length) return null
  return (
    <div role="status">
      {t('tasks')}
      <ul>
        {bound.map(({ id, title }) => (
          <li key={id}>{title}</li>
        ))}
      </ul>
    </div>
  )
}
