import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, Spinner, StateDot } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import { momentWords } from './task-words.ts'
import type { TaskRun } from './tasks-api.ts'
import { listRuns } from './tasks-api.ts'

interface TaskRunsProps {
  t: Translate
  /** Of the task. */
  id: string
  latest?: TaskRun
  openSession: (id: string) => void
}

const DOTS = { running: 'ongoing', completed: 'done', failed: 'failed', cancelled: 'idle' } as const

/** What a task has done, newest first. */
export function TaskRuns({ t, id, latest, openSession }: TaskRunsProps) {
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
  if (!found.runs.length) return <small>{t('runs.none')}</small>
  return (
    <>
      <ol aria-label={t('history')}>
        {found.runs.map((run) => (
          <Run key={run.id} t={t} run={run} openSession={openSession} />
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

function Run({ t, run, openSession }: Pick<TaskRunsProps, 't' | 'openSession'> & { run: TaskRun }) {
  const { startedAt, status, error, sessionId } = run
  return (
    <li>
      <StateDot state={DOTS[status]} />
      <span>
        {momentWords(startedAt)} · {t(`run.${status}`)}
        {error && <small>{t(error)}</small>}
      </span>
      {sessionId && (
        <Button look="quiet" onClick={() => openSession(sessionId)}>
          {t('run.open')}
        </Button>
      )}
    </li>
  )
}
