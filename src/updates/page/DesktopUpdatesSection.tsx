/*
 * Joins what the api tells with what the user has done on this page, and hands both to
 * `UpdateState`, which chooses what to show. Views arrive through the subscription alone: the api
 * publishes a command's answer before the command settles, so `run` looks at that answer only for
 * an error phase. `busy` and `failed` cover what no view tells, such as a request still under way
 * or refused.
 */
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useId, useState } from 'react'
import type { DesktopUpdatesView, PluginUpdateStatus } from '../updates-contract.ts'
import type { DesktopUpdatesApi } from './desktop-updates-api.ts'
import type { Texts } from './texts.ts'
import { type UpdateOperation, UpdateState } from './UpdateState.tsx'

const PLUGIN_TEXTS: Record<PluginUpdateStatus, string> = {
  checking: 'pluginChecking',
  updated: 'pluginUpdated',
  'waiting-restart': 'pluginWaiting',
  'up-to-date': 'pluginChecked',
  error: 'pluginFailed',
}

/** The page of the settings on which the user looks for a newer release, fetches it and has it installed. */
export function DesktopUpdatesSection({ api, t }: Pick<SlotProps<Texts>, 't'> & { api: DesktopUpdatesApi }) {
  const [view, setView] = useState<DesktopUpdatesView>()
  // Starts as 'load' and leaves it at the first reading, failed or not, or when a command takes
  // its place.
  const [busy, setBusy] = useState<UpdateOperation | 'load' | undefined>('load')
  const [failed, setFailed] = useState<UpdateOperation>()
  const [readFailed, setReadFailed] = useState(false)
  const [dismissed, setDismissed] = useState(false)
  const heading = useId()

  // Ends only the operation it names. If a download is cancelled and a check begun, the late end
  // of the download leaves 'check' standing.
  const end = (operation: typeof busy) => setBusy((now) => (now === operation ? undefined : now))
  useEffect(() => {
    const settle = (hasFailed: boolean) => {
      setReadFailed(hasFailed)
      // Only 'load' is cleared, since readings also arrive while a command runs.
      setBusy((now) => (now === 'load' ? undefined : now))
    }
    return api.subscribe(
      (next) => {
        setView(next)
        settle(false)
      },
      () => settle(true),
    )
  }, [api])

  // `failure` is what a failure is remembered as, and so which text appears. Confirming a release
  // that can't be downloaded here runs an install but fails as 'check'.
  const run = async (
    operation: UpdateOperation,
    work: () => Promise<DesktopUpdatesView | undefined>,
    failure = operation,
  ) => {
    setBusy(operation)
    setFailed(undefined)
    setDismissed(false)
    try {
      const answer = await work()
      // A command can resolve and still have failed; the catch below sees only rejections.
      if (answer?.phase === 'error') setFailed(failure)
    } catch {
      setFailed(failure)
    }
    end(operation)
  }
  const check = () => run('check', api.check)
  const phase = view?.phase
  // Runs when the phase changes, so a reading that repeats the same phase leaves the failure on
  // show. Failed downloads and installs stay until the next command or a cancel.
  useEffect(() => {
    // A check that failed is no news once a later one, perhaps not of this page, has found out more.
    if (phase) setFailed((now) => (now === 'check' ? undefined : now))
  }, [phase])
  const isChecking = phase === 'checking' || busy === 'check'

  return (
    <section className="kvrDesktopUpdates" aria-labelledby={heading}>
      <header>
        <h2 id={heading}>{t('title')}</h2>
        <p>{t('description')}</p>
      </header>
      <div className="kvrDesktopUpdates__card">
        <p className="kvrDesktopUpdates__version">
          <span>{t('currentVersion')}</span>
          <span>{view?.currentVersion || t('versionUnknown')}</span>
        </p>
        {view?.pluginUpdate && <p role="status">{t(PLUGIN_TEXTS[view.pluginUpdate])}</p>}
        <UpdateState
          t={t}
          view={view}
          busy={busy}
          failed={failed}
          readFailed={readFailed}
          dismissed={dismissed}
          onCheck={check}
          // An application that can't fetch the release by itself is told to install, and knows what to do instead.
          onConfirm={() => (view?.canDownload ? run('download', api.download) : run('install', api.install, 'check'))}
          onInstall={() => run('install', api.install)}
          onCancel={async () => {
            // A refused cancel is swallowed and the page is released all the same. If the view
            // still says downloading, that stays on show.
            setFailed(undefined)
            await api.cancel().catch(() => undefined)
            end('download')
          }}
          onLater={() => setDismissed(true)}
        />
        {phase !== 'unavailable' && phase !== 'ready' && (
          <footer>
            <Button
              busy={isChecking}
              disabled={!isChecking && (busy !== undefined || phase === 'downloading')}
              onClick={check}
            >
              {t('checkForUpdates')}
            </Button>
          </footer>
        )}
      </div>
    </section>
  )
}
