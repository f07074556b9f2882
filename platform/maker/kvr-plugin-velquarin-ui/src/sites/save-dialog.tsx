import type { Translate } from '@kestrove-ai/kvr-client'
import { useStore } from '@kestrove-ai/kvr-client-store'
import { Button, Modal, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import { useAttempt } from '../pages/use-attempt.ts'
import { isDone, isUnderWay, type SiteSave } from './save-state.ts'
import { wordsOf } from './save-words.ts'
import type { MergePlan, SiteSaves } from './site-saves.ts'
import type { LocalSite } from './sites-api.ts'
import { useChanges } from './use-changes.ts'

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
        {refusal && <p role="alert">{t(refusal)}</p>}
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
