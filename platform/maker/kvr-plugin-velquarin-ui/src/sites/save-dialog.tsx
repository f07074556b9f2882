import type { Translate } from '@kestrove-ai/kvr-client'
import { useStore } from '@kestrove-ai/kvr-client-store'
import { Button, Modal, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import { useAttempt } from '../pages/use-attempt.ts'
import { oneByOne } from './one-by-one.ts'
import { wordsOf } from './save-words.ts'
import { isDone, isUnderWay, type MergePlan, type SiteSave, type SiteSaves } from './site-saves.ts'
import { askRepository, type LocalSite } from './sites-api.ts'

interface SaveDialogProps {
  t: Translate
  site: LocalSite
  saves: SiteSaves
  close: () => void
}

/** Saves a site to the cloud and tells how that goes, also when it is closed meanwhile and opened again. */
export function SaveDialog({ t, site: { name, root }, saves, close }: SaveDialogProps) {
  const save = useStore(saves.known)[root]
  const { busy, refusal, attempt } = useAttempt()
  useEffect(() => void attempt(() => saves.start(root)), [root, saves])
  const isRunning = save !== undefined && isUnderWay(save)
  const hasFailed = save !== undefined && !isRunning && !isDone(save)
  const canMerge = save?.kind === 'save' && save.task.integrationAvailable
  return (
    <Modal open title={t('save.title', { name })} closeLabel={t('close')} onClose={close}>
      <div className="velquarin-form velquarin-cloud-dialog">
        <p role="status">
          {(busy || isRunning) && <Spinner />} {save ? wordsOf(t, save) : busy && t('save.checking')}
        </p>
        <div className="velquarin-cloud-steps">
          {isRunning && (
            <Button busy={busy} onClick={() => attempt(() => saves.stop(root, save))}>
              {t('save.stop')}
            </Button>
          )}
          {save?.kind === 'merge' && (
            <Button look="quiet" onClick={() => saves.show(save.task.sessionId)}>
              {t('save.conversation')}
            </Button>
          )}
          {!busy && !isRunning && (refusal || (hasFailed && !canMerge)) && (
            <Button onClick={() => attempt(() => saves.start(root))}>{t('save.again')}</Button>
          )}
          {hasFailed && (
            <Help key={save.task.id} t={t} root={root} save={save} saves={saves} busy={busy} attempt={attempt} />
          )}
        </div>
        {refusal && <p role="alert">{refusal}</p>}
      </div>
    </Modal>
  )
}

/** How the last save of a site went, for its row. */
export function SaveWords({ t, root, saves }: Pick<SaveDialogProps, 't' | 'saves'> & { root: string }) {
  const save = useStore(saves.known, (known) => known[root])
  const isChanged = useChanges(root, save !== undefined && isDone(save))
  useEffect(() => void saves.remember(root), [root, saves])
  return save && <span className="velquarin-site-state">{isChanged ? t('save.since') : wordsOf(t, save)}</span>
}

const CHANGES_MS = 60_000

/** Whether a site that was saved has something new since. */
function useChanges(root: string, isSaved: boolean): boolean {
  const [isChanged, setChanged] = useState(false)
  useEffect(() => {
    setChanged(false)
    if (!isSaved) return
    let isOver = false
    let isAwaited = false
    let isLooking = false
    const look = async () => {
      isAwaited = false
      if (isOver || document.hidden) return
      const { repo } = await askRepository<{ repo?: { changed: number; ahead: number } }>({ action: 'status', root })
      if (!isOver) setChanged(repo !== undefined && repo.changed + repo.ahead > 0)
    }
    const lookQuietly = async () => {
      isAwaited = true
      // Whoever changes windows all the time, or has a site on a drive that is gone, would have them gather.
      if (isLooking) return
      isLooking = true
      while (isAwaited) await oneByOne(look).catch(() => undefined)
      isLooking = false
    }
    void lookQuietly()
    const timer = setInterval(lookQuietly, CHANGES_MS)
    // Whoever comes back from another program may have changed it there.
    window.addEventListener('focus', lookQuietly)
    return () => {
      isOver = true
      clearInterval(timer)
      window.removeEventListener('focus', lookQuietly)
    }
  }, [root, isSaved])
  return isChanged
}

interface HelpProps extends Pick<SaveDialogProps, 't' | 'saves'> {
  root: string
  save: SiteSave
  busy?: boolean
  attempt: ReturnType<typeof useAttempt>['attempt']
}

/** What an agent can do about a save that has failed. The user reads its plan before it merges anything. */
function Help({ t, root, save, saves, busy, attempt }: HelpProps) {
  const [plan, setPlan] = useState<MergePlan>()
  const { kind, task } = save
  if (kind === 'merge' || !task.integrationAvailable) {
    return (
      <Button busy={busy} onClick={() => attempt(() => saves.askForHelp(root, save))}>
        {t('save.help')}
      </Button>
    )
  }
  const agree = () =>
    attempt(async () => (plan ? saves.merge(root, task, plan) : setPlan(await saves.planMerge(root, task))))
  return (
    <>
      {plan && <p>{plan.plan}</p>}
      <Button look="primary" busy={busy} onClick={agree}>
        {t(plan ? 'save.confirm' : 'save.merge')}
      </Button>
    </>
  )
}
