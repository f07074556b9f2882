import type { SlotProps } from '@kestrove-ai/kvr-client'
import { Button, IconButton, Menu, named, useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import Ellipsis from 'lucide-react/icons/ellipsis'
import { memo, useId, useState } from 'react'
import { ConfirmDialog } from '../pages/confirm-dialog.tsx'
import { ListRow } from '../pages/list-page.tsx'
import { RunLine, TaskRuns } from './task-runs.tsx'
import { momentWords, scheduleWords } from './task-words.ts'
import type { Task } from './tasks-api.ts'
import { askTasks, startRun } from './tasks-api.ts'
import type { Translate } from './texts.ts'

interface TaskRowProps extends Pick<SlotProps, 'useSessionStatus'> {
  t: Translate
  task: Task
  /** The folder where it would run, if that is gone. */
  removed: string | undefined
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
  (last, next) =>
    last.t === next.t && last.removed === next.removed && JSON.stringify(last.task) === JSON.stringify(next.task),
)

function DrawnTask({ t, task, removed, changed, change, openSession, useSessionStatus }: TaskRowProps) {
  const { id, title, schedule, enabled, latest } = task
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
  }
  const actions: Record<string, () => void> = {
    change,
    pause: () => void ask('pause', () => askTasks('update', { id, body: { enabled: !enabled } })),
    delete: () => setLeaving(true),
  }
  return (
    <ListRow
      title={title}
      detail={
        <>
          {scheduleWords(t, schedule)} ·{' '}
          {removed ? <b className="velquarin-task-removed">{named(t('gone'), removed)}</b> : planWords(t, task)}
          {latest && !isOpen && (
            <RunLine t={t} run={latest} openSession={openSession} useSessionStatus={useSessionStatus} />
          )}
        </>
      }
    >
      {latest?.status === 'running' ? (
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
      {latest && (
        <Button
          look="quiet"
          aria-label={named(t('history'), title)}
          aria-expanded={isOpen}
          aria-controls={history}
          onClick={() => setOpen(!isOpen)}
        >
          {t('history')}
        </Button>
      )}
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
      {refusal && <small role="alert">{t(refusal)}</small>}
      <div id={history} className="velquarin-task-more" hidden={!isOpen}>
        {isOpen && (
          <TaskRuns t={t} id={id} latest={latest} openSession={openSession} useSessionStatus={useSessionStatus} />
        )}
      </div>
      {isLeaving && (
        <ConfirmDialog
          t={t}
          title={t('delete.title', { title })}
          hint={t('delete.hint')}
          action={t('delete')}
          confirm={() => {
            setLeaving(false)
            void ask('delete', () => askTasks('archive', { id }))
          }}
          close={() => setLeaving(false)}
        />
      )}
    </ListRow>
  )
}

/** When it runs next, or why it doesn't. */
function planWords(t: Translate, { nextRunAt, held, obstacle }: Task): string {
  if (!nextRunAt) return t('paused')
  if (obstacle) return t(`obstacle.${obstacle}`)
  return held ? t('held', { reason: t(held) }) : t('next', { time: momentWords(nextRunAt) })
}
