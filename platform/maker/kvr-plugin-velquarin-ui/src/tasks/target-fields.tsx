import { workspaceTitle } from '@kestrove-ai/kvr-api-remotes'
import { named } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ModelCatalog, WorkspaceListItem } from '@kestrove-ai/kvr-session'
import { useEffect, useState } from 'react'
import { Choice } from './fields.tsx'
import type { TaskTarget } from './tasks-api.ts'
import { listAgents } from './tasks-api.ts'
import type { Translate } from './texts.ts'

/** Where tasks can run, and with what. */
export interface TaskPlaces {
  workspaces: () => readonly WorkspaceListItem[]
  present: () => WorkspaceListItem | undefined
  watchModels: (listener: (catalog: ModelCatalog) => void) => () => void
}

/** Where a task runs, and with which model. */
export function TargetFields({
  t,
  target,
  places,
  change,
}: {
  t: Translate
  target: TaskTarget
  places: TaskPlaces
  change: (target: TaskTarget) => void
}) {
  const [agents, setAgents] = useState<TaskTarget[]>([])
  const [catalog, setCatalog] = useState<ModelCatalog>()
  useEffect(() => places.watchModels(setCatalog), [places])
  useEffect(() => {
    const show = (found: Awaited<ReturnType<typeof listAgents>>) => setAgents(found.map(agentTarget))
    // Conversations remain.
    listAgents().then(show, () => undefined)
  }, [])

  const model = target.mode === 'new_chat' ? target.model : undefined
  const offered = catalog?.providers.flatMap(({ id: provider, models }) =>
    models.map(({ id, name }) => [keyOf({ provider, model: id }), name] as const),
  )
  const newChats = places.workspaces().map(({ path }): TaskTarget => ({ mode: 'new_chat', workspacePath: path, model }))
  const targets = withOwn([...newChats, ...agents], target, placeOf)
  const models = withOwn(offered ?? [], model && ([keyOf(model), model.model] as const), ([key]) => key)
  // A new chat needs one, and the user's is the likeliest.
  useEffect(() => {
    if (catalog?.current && target.mode === 'new_chat' && !target.model) change({ ...target, model: catalog.current })
  }, [catalog, target, change])
  return (
    <>
      <Choice
        label={t('form.target')}
        value={placeOf(target)}
        options={targets.map((one) => [placeOf(one), targetWords(t, one, places)])}
        change={(place) => change(targets.find((one) => placeOf(one) === place)!)}
      />
      {target.mode === 'new_chat' && models.length > 0 && (
        <Choice
          label={t('form.model')}
          value={keyOf(model)}
          options={models}
          change={(key) => change({ ...target, model: JSON.parse(key) })}
        />
      )}
    </>
  )
}

function agentTarget({ provider, id, title }: { provider: string; id: string; title: string }): TaskTarget {
  return { mode: 'plugin', workspacePath: '/', provider, targetId: id, targetTitle: title }
}

/** Tells one place from another, whatever model works there. */
function placeOf(target: TaskTarget): string {
  if (target.mode === 'plugin') return JSON.stringify([target.provider, target.targetId])
  return target.mode === 'new_chat' ? target.workspacePath : target.sessionId
}

function targetWords(t: Translate, target: TaskTarget, { workspaces }: TaskPlaces): string {
  if (target.mode === 'plugin') return target.targetTitle
  if (target.mode === 'current_chat') return t('target.chat', { title: target.sessionTitle })
  const removed = removedFolder(target, workspaces())
  if (removed) return named(t('gone'), removed)
  const workspace = workspaceOf(target, workspaces())
  const place = workspace ? workspaceTitle(workspace.title, t('workspace.defaultName')) : target.workspacePath
  return t('target.new', { place })
}

/** The folder in which the task would run, if nobody can work there any more. */
export function removedFolder(target: TaskTarget, workspaces: readonly WorkspaceListItem[]): string | undefined {
  // Those of a page that has just begun are still to come.
  if (target.mode !== 'new_chat' || !workspaces.length) return undefined
  const { workspaceId, path = target.workspacePath } = workspaceOf(target, workspaces) ?? {}
  const folders = globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__?.getSnapshot()
  return workspaceId && folders?.get(workspaceId)?.status !== 'missing' ? undefined : path
}

function workspaceOf({ workspacePath }: TaskTarget, workspaces: readonly WorkspaceListItem[]) {
  return workspacePath === '/' ? workspaces[0] : workspaces.find(({ path }) => path === workspacePath)
}

function keyOf(model: { provider: string; model: string } | undefined): string {
  return model ? JSON.stringify({ provider: model.provider, model: model.model }) : ''
}

/** The task's own choice stays possible, also when it is no longer offered. */
function withOwn<T>(offered: readonly T[], own: T | undefined, keyOf: (one: T) => string): readonly T[] {
  return own === undefined || offered.some((one) => keyOf(one) === keyOf(own)) ? offered : [own, ...offered]
}
