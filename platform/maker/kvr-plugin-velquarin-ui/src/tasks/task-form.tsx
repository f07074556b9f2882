import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Button, Modal, useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useId, useState } from 'react'
import { Choice, Labelled } from './fields.tsx'
import { ScheduleFields } from './schedule-fields.tsx'
import { removedFolder, TargetFields, type TaskPlaces } from './target-fields.tsx'
import { momentWords, ownTimezone } from './task-words.ts'
import type { Task, TaskDraft, TaskPreview } from './tasks-api.ts'
import { askTasks } from './tasks-api.ts'
import type { Translate } from './texts.ts'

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
  const { busy, refusal, attempt } = useAttempt()
  const change = (part: Partial<TaskDraft>) => setDraft((last) => ({ ...last, ...part }))
  const type = (part: Pick<TaskDraft, 'title'> | Pick<TaskDraft, 'instruction'>) => {
    change(part)
    if (!task) unsaved.set({ ...unsaved.getSnapshot(), ...part })
  }
  const end = () => {
    if (!task) unsaved.set({})
    close()
  }
  const keep = (work: () => Promise<unknown>) =>
    attempt(async () => {
      await work()
      saved()
      end()
    })
  const save = () =>
    keep(() => {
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
            <Button look="quiet" onClick={() => keep(() => plan(t('plan.prompt', { wish })))}>
              {t('plan')}
            </Button>
          )}
          <Button onClick={end}>{t('cancel')}</Button>
          <Button look="primary" type="submit" form={form} busy={busy}>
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
          if (!busy) void save()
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
        {!removedFolder(draft.target, places.workspaces()) && <NextRuns t={t} draft={draft} id={task?.id} />}
        {refusal && <p role="alert">{t(refusal)}</p>}
      </form>
    </Modal>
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

function newDraft({ present }: TaskPlaces): TaskDraft {
  return {
    title: '',
    instruction: '',
    target: { mode: 'new_chat', workspacePath: present()?.path ?? '/' },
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
