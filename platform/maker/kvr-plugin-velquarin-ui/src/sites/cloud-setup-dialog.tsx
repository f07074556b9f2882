import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, installStyles, Modal, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useId, useState } from 'react'
import { useAttempt } from '../pages/use-attempt.ts'
import { askCloudSetup, type CloudSetup } from './cloud-api.ts'
import css from './cloud-dialogs.css?inline'
import { MemberSteps } from './member-steps.tsx'
import { oneByOne } from './one-by-one.ts'
import { ServerFee } from './server-fee.tsx'
import type { LocalSite } from './sites-api.ts'

installStyles('kvr-plugin-velquarin-ui', 'cloud-dialogs', css)

const PROGRESS_MS = 1000

interface CloudSetupDialogProps {
  t: Translate
  /** One that is only on this computer. */
  site: LocalSite
  close: () => void
}

/** Brings a site into the cloud for the first time. Closed and opened again, it goes on where it was. */
export function CloudSetupDialog({ t, site: { name, root }, close }: CloudSetupDialogProps) {
  const [setup, setSetup] = useState<CloudSetup>()
  const { busy, refusal, attempt } = useAttempt()
  const load = async (action: string, more = {}) => {
    const next = await askCloudSetup({ action, root, ...more })
    setSetup((last) => ({ ...next, service: next.service ?? last?.service }))
  }
  const ask = (action: string, more = {}) =>
    attempt(async () => {
      try {
        await load(action, more)
      } catch (error) {
        // A step that was done may have lapsed, and has to be offered again.
        if (setup) await load('status').catch(() => undefined)
        throw error
      }
    })
  useEffect(() => void ask('check-service'), [])
  useEffect(() => {
    if (setup?.phase !== 'uploading') return
    const timer = setTimeout(() => ask('status'), PROGRESS_MS)
    return () => clearTimeout(timer)
  }, [setup, refusal])

  const isReady = setup?.phase === 'repository' && setup.authorized && setup.service?.active
  return (
    <Modal
      open
      title={t('setup.title', { name })}
      closeLabel={t('close')}
      onClose={close}
      footer={
        isReady && (
          <Button look="primary" busy={busy} onClick={() => ask('upload')}>
            {t('setup.upload')}
          </Button>
        )
      }
    >
      <div className="velquarin-form velquarin-cloud-dialog">
        {setup ? <Step t={t} name={name} setup={setup} busy={busy} ask={ask} /> : !refusal && <Spinner />}
        {(refusal ?? setup?.error) && <p role="alert">{refusal ?? setup?.error}</p>}
        {setup?.foreignCommit && (
          <Button busy={busy} onClick={() => ask('upload', { acceptedCommit: setup.foreignCommit })}>
            {t('setup.accept')}
          </Button>
        )}
        {!setup && refusal && <Button onClick={() => ask('check-service')}>{t('retry')}</Button>}
      </div>
    </Modal>
  )
}

/** How a first upload stands, for the row of a site whose dialog is closed. */
export function SetupWords({ t, root }: { t: Translate; root: string }) {
  const [setup, setSetup] = useState<CloudSetup>()
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    const look = async () => {
      if (isOver) return
      const next = await askCloudSetup({ action: 'status', root }).catch(() => undefined)
      if (isOver) return
      setSetup(next)
      if (next?.phase === 'uploading') timer = setTimeout(look, PROGRESS_MS)
    }
    void oneByOne(look)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [root])
  const words = setup?.phase === 'uploading' ? t('setup.uploading') : t(setup?.error ?? '')
  return words && <span className="velquarin-site-state">{words}</span>
}

interface StepProps {
  t: Translate
  /** What the user calls the site. */
  name: string
  setup: CloudSetup
  busy?: boolean
  ask: (action: string, more?: object) => void
}

function Step({ t, name, setup, busy, ask }: StepProps) {
  const { phase, username, requested, joined, authorized, service } = setup
  if (phase === 'saved') return <p role="status">{t('setup.saved')}</p>
  if (phase === 'uploading') {
    return (
      <p role="status">
        <Spinner /> {t('setup.uploading')}
      </p>
    )
  }
  if (!service?.active) {
    return (
      <>
        <ServerFee t={t} bought={() => ask('check-service')} />
        <small>{t('setup.needs')}</small>
      </>
    )
  }
  if (phase !== 'repository') return <RepositoryForm t={t} name={name} setup={setup} busy={busy} ask={ask} />
  return (
    <MemberSteps
      t={t}
      busy={busy}
      username={username}
      isInvited={requested}
      isMember={joined}
      isAuthorized={authorized}
      invite={(name) => ask('join', { username: name })}
      check={(name) => ask('membership', { username: name })}
      authorize={() => ask('authorize')}
    />
  )
}

function RepositoryForm({ t, name: siteName, setup, busy, ask }: StepProps) {
  const form = useId()
  const [name, setName] = useState(setup.name ?? suggestedName(siteName))
  const isBegun = setup.phase === 'creating'
  return (
    <form
      id={form}
      onSubmit={(event) => {
        event.preventDefault()
        ask('create', { name })
      }}
    >
      <label>
        {t('setup.name')}
        <input
          data-modal-autofocus
          required
          pattern="[a-z]+(-[a-z]+)*"
          title={t('setup.nameRule')}
          maxLength={100}
          disabled={isBegun}
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
      </label>
      <small>{t('setup.nameRule')}</small>
      <Button look="primary" type="submit" busy={busy}>
        {t(isBegun ? 'setup.check' : 'setup.create')}
      </Button>
    </form>
  )
}

/** Letters that can't be taken apart into a plain one and its accent. */
const PLAIN: Record<string, string> = { Æ: 'AE', Œ: 'OE', Ø: 'O', Ł: 'L', Đ: 'D' }

/** As much of the site's name as the cloud takes: letters without their accents, and "ss" for "ß". */
function suggestedName(siteName: string): string {
  const letters = siteName.toUpperCase().normalize('NFD').replace(/\p{M}/gu, '')
  const plain = letters.replace(/[ÆŒØŁĐ]/g, (letter) => PLAIN[letter]!)
  return (plain.toLowerCase().match(/[a-z]+/g) ?? []).join('-')
}
