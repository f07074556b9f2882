import type { SlotProps } from '@kestrove-ai/kvr-client'
import { Button, Spinner, StateDot } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import { momentWords } from './task-words.ts'
import type { TaskRun } from './tasks-api.ts'
import { listRuns } from './tasks-api.ts'
import type { Translate } from './texts.ts'

interface RunProps extends Pick<SlotProps, 'useSessionStatus'> {
  t: Translate
  openSession: (id: string) => void
}

interface TaskRunsProps extends RunProps {
  /** Of the task. */
  id: string
  latest?: TaskRun
}

/** As the sidebar marks the conversations of runs. */
const DOTS = { running: 'ongoing', waiting: 'warning', completed: 'done', failed: 'failed', cancelled: 'idle' } as const

/** What a task has done, newest first. */
export function TaskRuns({ id, latest, ...props }: TaskRunsProps) {
  const { t } = props
  const [pages, setPages] = useState(1)
  const [found, setFound] = useState<Awaited<ReturnType<typeof listRuns>> | 'failed'>()
  const newest = latest && `${latest.id} ${latest.status}`
  // A run that begins or ends changes the list.
  useEffect(() => {
    const reading = new AbortController()
    const show = (next: typeof found) => reading.signal.aborted || setFound(next)
    listRuns(id, pages, reading.signal).then(show, () => show('failed'))
    return () => reading.abort()
  }, [id, pages, newest])

  if (!found) return <Spinner />
  if (found === 'failed') return <small role="alert">{t('failed')}</small>
  return (
    <>
      <ol aria-label={t('history')}>
        {found.runs.map((run) => (
          <li key={run.id}>
            <RunLine {...props} run={run} />
          </li>
        ))}
      </ol>
      {found.hasMore && (
        <Button look="quiet" onClick={() => setPages(pages + 1)}>
          {t('runs.older')}
        </Button>
      )}
    </>
  )
}

/** How a run goes or has ended. It leads to the conversation, which says more. */
export function RunLine({ t, run, openSession, useSessionStatus }: RunProps & { run: TaskRun }) {
  const { startedAt, status, error, sessionId } = run
  const isAsking = useSessionStatus((statuses) => statuses[sessionId ?? '']?.pendingInteraction !== undefined)
  const state = status === 'running' && isAsking ? 'waiting' : status
  return (
    <button
      type="button"
      className="velquarin-task-run"
      data-state={state}
      title={sessionId ? t('run.open') : undefined}
      disabled={!sessionId}
      onClick={() => openSession(sessionId!)}
    >
      <StateDot state={DOTS[state]} />
      <span>{[t(`run.${state}`), momentWords(startedAt), error && t(error)].filter(Boolean).join(' · ')}</span>
    </button>
  )
}
