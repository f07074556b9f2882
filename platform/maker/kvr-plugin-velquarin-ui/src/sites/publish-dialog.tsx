import type { Translate } from '@kestrove-ai/kvr-client'
import { useStore } from '@kestrove-ai/kvr-client-store'
import { Button, installStyles, Modal, named, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import { useAttempt } from '../pages/use-attempt.ts'
import css from './cloud-dialogs.css?inline'
import {
  isUnderWay,
  keyOf,
  lookAt,
  type Publication,
  type PublishQuestion,
  type PublishTarget,
  publications,
  publish,
  readAddresses,
  readDomain,
  saveDomain,
} from './publications.ts'
import type { LocalSite } from './sites-api.ts'

installStyles('kvr-plugin-velquarin-ui', 'cloud-dialogs', css)

const TARGETS: PublishTarget[] = ['CN', 'US']
/** New sites have this in place of a domain. */
const PLACEHOLDER = 'localhost'

interface PublishDialogProps {
  t: Translate
  site: LocalSite
  close: () => void
  /** Leads to the dialog in which the site is saved. */
  save: () => void
}

/** Publishes a site, at home or abroad, and tells how that goes. Closed and opened again, it tells the same. */
export function PublishDialog({ t, site, close, save }: PublishDialogProps) {
  const { name, root } = site
  const [isDomainOpen, setDomainOpen] = useState(false)
  return (
    <Modal open title={t('publish.title', { name })} closeLabel={t('close')} onClose={close}>
      <div className="velquarin-form velquarin-cloud-dialog">
        {TARGETS.map((target) => (
          <Environment key={target} t={t} root={root} target={target} save={save} />
        ))}
        <details onToggle={({ currentTarget }) => setDomainOpen(currentTarget.open)}>
          <summary>{t('publish.domain')}</summary>
          {isDomainOpen && <DomainForm t={t} root={root} />}
        </details>
      </div>
    </Modal>
  )
}

/** How a site's publications stand, for its row. */
export function PublicationWords({ t, root }: { t: Translate; root: string }) {
  const known = useStore(publications)
  return TARGETS.map((target) => {
    const publication = known[keyOf(root, target)]
    return (
      publication && (
        <span key={target} className="velquarin-site-state">
          {named(t(`publish.${target}`), wordsOf(t, publication))}
        </span>
      )
    )
  })
}

/** What the host says to everybody who publishes a new site abroad. */
const NO_DOMAIN = '请填写网站域名'

/** How the host's message begins while the cloud doesn't answer. */
const NOT_ASKED = '暂时无法查询'

/** The host's own words are shown only where it gives another reason for not knowing how a publication has ended. */
function wordsOf(t: Translate, { state, message }: Publication): string {
  if (message.startsWith(NOT_ASKED)) return t('publish.unasked')
  return t(state === 'unknown' ? message : `publish.${state}`)
}

interface EnvironmentProps {
  t: Translate
  root: string
  target: PublishTarget
  save: () => void
}

function Environment({ t, root, target, save }: EnvironmentProps) {
  const publication = useStore(publications)[keyOf(root, target)]
  const [question, setQuestion] = useState<PublishQuestion>()
  const [address, setAddress] = useState<string | null>()
  const { busy, refusal, attempt } = useAttempt()
  const send = (decision?: Parameters<typeof publish>[2]) =>
    attempt(async () => setQuestion(await publish(root, target, decision)))
  const state = publication?.state
  useEffect(() => void attempt(() => lookAt(root, target)), [root, target])
  useEffect(() => {
    readAddresses(root).then(
      (addresses) => setAddress(addresses[target]),
      () => setAddress(undefined),
    )
  }, [root, target, state])

  const isRunning = publication !== undefined && isUnderWay(publication)
  return (
    <section className="velquarin-publish" aria-label={t(`publish.${target}`)}>
      <div className="velquarin-cloud-steps">
        <strong>{t(`publish.${target}`)}</strong>
        {address && (
          <a href={address} target="_blank" rel="noreferrer">
            {t('publish.visit')}
          </a>
        )}
        <Button busy={busy} aria-disabled={isRunning} onClick={() => send()}>
          {t('publish')}
        </Button>
        {state === 'unknown' && (
          <Button look="quiet" busy={busy} onClick={() => attempt(() => lookAt(root, target, true))}>
            {t('publish.again')}
          </Button>
        )}
      </div>
      {publication && (
        <p role="status">
          {isRunning && <Spinner />} {wordsOf(t, publication)}
        </p>
      )}
      {question && <Question t={t} root={root} question={question} busy={busy} send={send} save={save} />}
      {refusal && <p role="alert">{t(refusal)}</p>}
    </section>
  )
}

interface QuestionProps {
  t: Translate
  root: string
  question: PublishQuestion
  busy?: boolean
  send: (decision: Parameters<typeof publish>[2]) => void
  save: () => void
}

function Question({ t, root, question, busy, send, save }: QuestionProps) {
  if (question.status === 'publish-choice') {
    return (
      <>
        <p>{question.message}</p>
        <div className="velquarin-cloud-steps">
          <Button look="primary" onClick={save}>
            {t('save')}
          </Button>
          <Button busy={busy} onClick={() => send({ source: 'cloud' })}>
            {t('publish.cloud')}
          </Button>
        </div>
      </>
    )
  }
  const { issues, confirmation } = question.check
  const isBlocked = issues.some(({ severity }) => severity === 'error')
  return (
    <>
      {issues.map(({ id, severity, title, message }) => (
        <p key={id}>
          <strong data-severity={severity}>{title === NO_DOMAIN ? t('publish.domain') : title}</strong>
          <br />
          {title === NO_DOMAIN ? t('publish.needsDomain') : message}
        </p>
      ))}
      {!issues.length && <p>{t('publish.clean')}</p>}
      {isBlocked ? (
        <DomainForm t={t} root={root} />
      ) : (
        <Button look="primary" busy={busy} onClick={() => send({ confirmation })}>
          {t('publish.confirm')}
        </Button>
      )}
    </>
  )
}

/** Sets the domain in the copy on this computer, from where it has to be saved. */
function DomainForm({ t, root }: { t: Translate; root: string }) {
  const [config, setConfig] = useState<{ domain: string; version: string }>()
  const [isSaved, setSaved] = useState(false)
  const { busy, refusal, attempt } = useAttempt()
  useEffect(() => {
    void attempt(async () => {
      const { domain, version } = await readDomain(root)
      setConfig({ domain: domain === PLACEHOLDER ? '' : domain, version })
    })
  }, [root])
  if (isSaved) return <p role="status">{t('publish.domainSaved')}</p>
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        if (!config) return
        attempt(async () => {
          await saveDomain(root, config.domain, config.version)
          setSaved(true)
        })
      }}
    >
      {config && (
        <>
          <label>
            {t('publish.domain')}
            <input
              required
              maxLength={2048}
              value={config.domain}
              onChange={({ target }) => setConfig({ ...config, domain: target.value })}
            />
          </label>
          <Button type="submit" busy={busy}>
            {t('publish.saveDomain')}
          </Button>
        </>
      )}
      {refusal && <p role="alert">{t(refusal)}</p>}
    </form>
  )
}
