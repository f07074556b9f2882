import { workspaceTitle } from '@kestrove-ai/kvr-api-remotes'
import type { Translate } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Button, Modal } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ModelCatalog, WorkspaceListItem } from '@kestrove-ai/kvr-session'
import { type ReactNode, useEffect, useId, useState } from 'react'
import { language } from '../pages/language.ts'
import { momentWords, ownTimezone, weekdayName } from './task-words.ts'
import type { Task, TaskDraft, TaskPreview, TaskSchedule, TaskTarget } from './tasks-api.ts'
import { askTasks, listAgents } from './tasks-api.ts'

/** Where tasks can run, and with what. */
export interface TaskPlaces {
  workspaces: () => readonly WorkspaceListItem[]
  watchModels: (listener: (catalog: ModelCatalog) => void) => () => void
}

interface TaskFormProps {
  t: Translate
  /** The one to be changed; without it there will be a new one. */
  task: Task | undefined
  places: TaskPlaces
  plan: (prompt: string) => Promise<void>
  saved: () => void
  close: () => void
}

/** After this pause of the user the host is asked what the schedule means. */
const PAUSE_MS = 250

/** How many characters an instruction may have. */
const MOST = 1500

/** What was typed for a new task and neither saved nor cancelled. It outlives the dialog, and the window too. */
const unsaved = createSnapshotStore<Partial<TaskDraft>>({}, { persist: 'kvr.tasks.unsaved' })

export function TaskForm({ t, task, places, plan, saved, close }: TaskFormProps) {
  const form = useId()
  const [draft, setDraft] = useState<TaskDraft>(() =>
    task ? draftOf(task) : { ...newDraft(places), ...unsaved.getSnapshot() },
  )
  const [state, setState] = useState<{ busy?: boolean; refusal?: string }>({})
  const change = (part: Partial<TaskDraft>) => setDraft((last) => ({ ...last, ...part }))
  const type = (part: Pick<TaskDraft, 'title'> | Pick<TaskDraft, 'instruction'>) => {
    change(part)
    if (!task) unsaved.set({ ...unsaved.getSnapshot(), ...part })
  }
  const end = () => {
    if (!task) unsaved.set({})
    close()
  }
  const attempt = async (work: () => Promise<unknown>) => {
    setState({ busy: true })
    try {
      await work()
      saved()
      end()
    } catch (error) {
      setState({ refusal: (error as Error).message })
    }
  }
  const save = () =>
    attempt(() => {
      if (!task) return askTasks('create', { body: draft })
      // The list shows the words of a template for its task, and they are true only of the template's steps.
      const isRewritten = task.description && task.instruction !== draft.instruction
      return askTasks('update', { id: task.id, body: { ...draft, ...(isRewritten && { description: '' }) } })
    })
  const wish = draft.instruction.trim()
  const { length } = wish
  return (
    <Modal
      open
      title={t(task ? 'change' : 'new')}
      closeLabel={t('close')}
      onClose={close}
      footer={
        <>
          {!task && wish && (
            <Button look="quiet" onClick={() => attempt(() => plan(t('plan.prompt', { wish })))}>
              {t('plan')}
            </Button>
          )}
          <Button onClick={end}>{t('cancel')}</Button>
          <Button look="primary" type="submit" form={form} busy={state.busy}>
            {t('save')}
          </Button>
        </>
      }
    >
      <form
        id={form}
        className="velquarin-form velquarin-task-form"
        onSubmit={(event) => {
          event.preventDefault()
          if (!state.busy) void save()
        }}
      >
        <Labelled label={t('form.title')}>
          <input
            data-modal-autofocus
            required
            maxLength={80}
            value={draft.title}
            onChange={({ target }) => type({ title: target.value })}
          />
        </Labelled>
        <Labelled label={t('form.instruction')}>
          <textarea
            required
            rows={4}
            // With `maxLength` the field would cut off what is pasted, without a word.
            ref={(field) =>
              field?.setCustomValidity(length > MOST ? t('form.instruction.long', { length, most: MOST }) : '')
            }
            value={draft.instruction}
            onChange={({ target }) => type({ instruction: target.value })}
          />
        </Labelled>
        <ScheduleFields t={t} schedule={draft.schedule} change={(schedule) => change({ schedule })} />
        <div className="velquarin-task-fields velquarin-task-place">
          <TargetFields t={t} target={draft.target} places={places} change={(target) => change({ target })} />
          <Choice
            label={t('form.notification')}
            value={draft.notification}
            options={(['all', 'important', 'fail', 'none'] as const).map((value) => [
              value,
              t(`notification.${value}`),
            ])}
            change={(notification) => change({ notification })}
          />
        </div>
        <NextRuns t={t} draft={draft} id={task?.id} />
        {state.refusal && <p role="alert">{state.refusal}</p>}
      </form>
    </Modal>
  )
}

function ScheduleFields({
  t,
  schedule,
  change,
}: {
  t: Translate
  schedule: TaskSchedule
  change: (schedule: TaskSchedule) => void
}) {
  const { kind, customUnit, interval, weekdays, dayOfMonth, time } = schedule
  const set = (part: Partial<TaskSchedule>) => {
    const next = { ...schedule, ...part }
    const hasWeekdays = next.kind === 'weekly' || next.customUnit === 'weeks'
    change(hasWeekdays && !next.weekdays.length ? { ...next, weekdays: [1] } : next)
  }
  const numberField = (label: string, value: number, max: number, name: 'interval' | 'dayOfMonth') => (
    <Labelled label={label}>
      <input
        type="number"
        required
        min={1}
        max={max}
        value={value || ''}
        onChange={({ target }) => set({ [name]: target.valueAsNumber || 0 })}
      />
    </Labelled>
  )
  return (
    <>
      <div className="velquarin-task-fields">
        <Choice
          label={t('form.schedule')}
          value={kind}
          options={(['hourly', 'daily', 'weekdays', 'weekly', 'custom'] as const).map((value) => [value, t(value)])}
          change={(kind) => set({ kind, interval: 1, customUnit: kind === 'custom' ? 'days' : undefined })}
        />
        {kind === 'hourly' && numberField(t('form.hours'), interval, 168, 'interval')}
        {customUnit && (
          <>
            {numberField(t('form.interval'), interval, 168, 'interval')}
            <Choice
              label={t('form.unit')}
              value={customUnit}
              options={(['days', 'weeks', 'months'] as const).map((value) => [value, t(`unit.${value}`)])}
              change={(unit) => set({ customUnit: unit })}
            />
          </>
        )}
        {customUnit === 'months' && numberField(t('form.day'), dayOfMonth, 31, 'dayOfMonth')}
        <Labelled label={t('form.time')}>
          <input
            type="time"
            lang={language()}
            required
            value={time}
            onChange={({ target }) => set({ time: target.value })}
          />
        </Labelled>
      </div>
      {(kind === 'weekly' || customUnit === 'weeks') && (
        <fieldset>
          <legend>{t('form.weekdays')}</legend>
          {[1, 2, 3, 4, 5, 6, 7].map((day) => (
            <label key={day}>
              <input
                type="checkbox"
                aria-label={weekdayName(day, 'long')}
                checked={weekdays.includes(day)}
                onChange={({ target }) =>
                  set({ weekdays: target.checked ? [...weekdays, day] : weekdays.filter((other) => other !== day) })
                }
              />
              {weekdayName(day)}
            </label>
          ))}
        </fieldset>
      )}
    </>
  )
}

function TargetFields({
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

/** What the host makes of the draft. */
function NextRuns({ t, draft, id }: { t: Translate; draft: TaskDraft; id: string | undefined }) {
  const [preview, setPreview] = useState<TaskPreview>()
  useEffect(() => {
    const asking = new AbortController()
    const { signal } = asking
    const show = (next?: TaskPreview) => signal.aborted || setPreview(next)
    // The times are known before the words are.
    const body = { ...draft, title: draft.title.trim() || '-', instruction: draft.instruction.trim() || '-' }
    const ask = () => askTasks<TaskPreview>('preview', { body, signal }).then(show, () => show())
    const timer = setTimeout(ask, PAUSE_MS)
    return () => {
      clearTimeout(timer)
      asking.abort()
    }
  }, [draft])
  if (!preview) return null
  const isDouble = preview.duplicateId !== null && preview.duplicateId !== id
  return (
    <small role="status">
      {t('form.next')} {preview.nextRuns.map(momentWords).join(' · ')}
      {isDouble && <b>{t('form.double')}</b>}
    </small>
  )
}

function Labelled({ label, children }: { label: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child.
    <label>
      <span>{label}</span>
      {children}
    </label>
  )
}

function Choice<T extends string>({
  label,
  value,
  options,
  change,
}: {
  label: string
  value: T
  options: readonly (readonly [value: T, label: string])[]
  change: (value: T) => void
}) {
  return (
    <Labelled label={label}>
      <select value={value} onChange={({ target }) => change(target.value as T)}>
        {options.map(([key, text]) => (
          <option key={key} value={key}>
            {text}
          </option>
        ))}
      </select>
    </Labelled>
  )
}

function newDraft({ workspaces }: TaskPlaces): TaskDraft {
  return {
    title: '',
    instruction: '',
    target: { mode: 'new_chat', workspacePath: workspaces()[0]?.path ?? '/' },
    schedule: {
      kind: 'weekdays',
      interval: 1,
      weekdays: [],
      dayOfMonth: 1,
      time: '09:00',
      timezone: ownTimezone(),
      anchorAt: new Date().toISOString(),
    },
    notification: 'all',
    enabled: true,
    creationMode: 'manual',
  }
}

function draftOf({ title, instruction, target, schedule, notification, enabled, creationMode }: Task): TaskDraft {
  return { title, instruction, target, schedule, notification, enabled, creationMode }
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
  const workspace = workspaces().find(({ path }) => path === target.workspacePath) ?? workspaces()[0]
  const place = workspace ? workspaceTitle(workspace.title, t('workspace.defaultName')) : target.workspacePath
  return t('target.new', { place })
}

function keyOf(model: { provider: string; model: string } | undefined): string {
  return model ? JSON.stringify({ provider: model.provider, model: model.model }) : ''
}

/** The task's own choice stays possible, also when it is no longer offered. */
function withOwn<T>(offered: readonly T[], own: T | undefined, keyOf: (one: T) => string): readonly T[] {
  return own === undefined || offered.some((one) => keyOf(one) === keyOf(own)) ? offered : [own, ...offered]
}
