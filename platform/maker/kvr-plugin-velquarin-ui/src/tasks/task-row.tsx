import type { SlotProps, Translate } from '@kestrove-ai/kvr-client'
import { Button, IconButton, Menu, named } from '@kestrove-ai/kvr-client-ui-primitives'
import Ellipsis from 'lucide-react/icons/ellipsis'
import { memo, useId, useRef, useState } from 'react'
import { ListRow } from '../pages/list-page.tsx'
import { RemovalDialog } from '../pages/removal-dialog.tsx'
import { useAttempt } from '../pages/use-attempt.ts'
import { TaskRuns } from './task-runs.tsx'
import { momentWords, scheduleWords } from './task-words.ts'
import type { Task, TaskRun } from './tasks-api.ts'
import { askTasks, startRun } from './tasks-api.ts'
import { useLatestRun } from './use-latest-run.ts'

interface TaskRowProps extends Pick<SlotProps, 'useSessionStatus'> {
  t: Translate
  task: Task
  /** Something is different now. */
  changed: () => void
  change: () => void
  openSession: (id: string) => void
}

/**
 * One task with its state, its history and everything that can be done with it. The list is read again and again and
 * mostly says the same: with hundreds of tasks the page would stand still each time.
 */
export const TaskRow = memo(
  DrawnTask,
  (last, next) => last.t === next.t && JSON.stringify(last.task) === JSON.stringify(next.task),
)

function DrawnTask({ t, task, changed, change, openSession, useSessionStatus }: TaskRowProps) {
  const { id, title, description, instruction, schedule, enabled } = task
  const row = useRef<HTMLLIElement>(null)
  const { latest, look } = useLatestRun(id, row)
  const [menu, setMenu] = useState<HTMLElement>()
  const [isOpen, setOpen] = useState(false)
  const [isLeaving, setLeaving] = useState(false)
  const { busy, refusal, attempt } = useAttempt()
  const [asked, setAsked] = useState('')
  const history = useId()

  const ask = async (what: string, work: () => Promise<unknown>) => {
    setAsked(what)
    await attempt(work)
    changed()
    look()
  }
  const actions: Record<string, () => void> = {
    change,
    pause: () => void ask('pause', () => askTasks('update', { id, body: { enabled: !enabled } })),
    delete: () => setLeaving(true),
  }
  const isRunning = latest?.status === 'running'
  const runSession = (isRunning && latest.sessionId) || undefined
  const isAsking = useSessionStatus((statuses) => statuses[runSession ?? '']?.pendingInteraction !== undefined)
  return (
    <ListRow
      ref={row}
      title={title}
      detail={
        <>
          <span className="velquarin-task-words">{description || instruction}</span>
          {scheduleWords(t, schedule)} · {isAsking ? t('run.waiting') : stateWords(t, task, latest)}
        </>
      }
    >
      {isAsking && (
        <Button
          look="primary"
          aria-label={named(t('run.open'), title)}
          onClick={() => runSession && openSession(runSession)}
        >
          {t('run.open')}
        </Button>
      )}
      {isRunning ? (
        <Button
          aria-label={named(t('stop'), title)}
          busy={busy && asked === 'stop'}
          onClick={() => ask('stop', () => askTasks('cancel-run', { id, runId: latest.id }))}
        >
          {t('stop')}
        </Button>
      ) : (
        <Button
          aria-label={named(t('run'), title)}
          busy={busy && asked === 'run'}
          onClick={() => ask('run', () => startRun(id))}
        >
          {t('run')}
        </Button>
      )}
      <Button
        look="quiet"
        aria-label={named(t('history'), title)}
        aria-expanded={isOpen}
        aria-controls={history}
        onClick={() => setOpen(!isOpen)}
      >
        {t('history')}
      </Button>
      <IconButton
        label={named(t('more'), title)}
        aria-haspopup="menu"
        onClick={({ currentTarget }) => setMenu(currentTarget)}
      >
        <Ellipsis size={17} aria-hidden />
      </IconButton>
      {menu && (
        <Menu
          label={title}
          anchor={menu}
          align="end"
          items={[
            { id: 'change', label: t('change') },
            { id: 'pause', label: t(enabled ? 'pause' : 'resume') },
            { id: 'delete', label: t('delete'), danger: true, separatorBefore: true },
          ]}
          onSelect={(action) => actions[action]!()}
          onClose={() => setMenu(undefined)}
        />
      )}
      {refusal && (
        <small className="velquarin-task-more" role="alert">
          {t(refusal)}
        </small>
      )}
      <div id={history} className="velquarin-task-more" hidden={!isOpen}>
        {isOpen && <TaskRuns t={t} id={id} latest={latest} openSession={openSession} />}
      </div>
      <RemovalDialog
        t={t}
        isOpen={isLeaving}
        title={t('delete.title', { title })}
        hint={t('delete.hint')}
        action={t('delete')}
        remove={() => void ask('delete', () => askTasks('archive', { id }))}
        close={() => setLeaving(false)}
      />
    </ListRow>
  )
}

function stateWords(t: Translate, { nextRunAt, held, obstacle }: Task, latest?: TaskRun): string {
  if (latest?.status === 'running') return t('run.running')
  if (!nextRunAt) return t('paused')
  if (obstacle) return t(`obstacle.${obstacle}`)
  return held ? t('held', { reason: t(held) }) : t('next', { time: momentWords(nextRunAt) })
}
