/*
 * Shows how far the user has come towards a copy of a cloud site and offers the next step. What
 * the host says is kept in `access`; the steps and buttons follow from it. Requests run through
 * `attempt`, which supplies `busy` and `refusal`. A running copy is followed by a timer that each
 * new `access` sets again, and the dialog closes once the copy is there.
 */
import { Button, installStyles, Modal, Spinner, useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useRef, useState } from 'react'
import { askCloudAccess, askDownload, type CloudAccess } from './cloud-api.ts'
import css from './cloud-dialogs.css?inline'
import { MemberSteps } from './member-steps.tsx'
import type { CloudSite } from './sites-api.ts'
import type { Translate } from './texts.ts'

installStyles('kvr-plugin-velquarin-ui', 'cloud-dialogs', css)

const PROGRESS_MS = 1000

/** Leads the user to the first copy of a cloud site: as a member of its repository, signed in there, with a folder. */
export function CloudAccessDialog({ t, site, close }: { t: Translate; site: CloudSite; close: () => void }) {
  const { siteId } = site
  // Until the host has answered, the user counts as no member.
  const [access, setAccess] = useState<CloudAccess>({ joined: false })
  const [isInvited, setInvited] = useState(false)
  // Once a download has failed, later ones ask for a new authentication.
  const [hasFailed, setFailed] = useState(false)
  const { busy, refusal, attempt } = useAttempt()
  const look = async () => setAccess(await askCloudAccess({ action: 'access-status', siteId }))
  // Sends one step for this site. If it fails, the status is read again before the error goes on
  // to `attempt`.
  const ask = async (action: string, more = {}) => {
    try {
      return await askCloudAccess({ action, siteId, ...more })
    } catch (error) {
      // A step that was done may have lapsed, and has to be offered again.
      await look().catch(() => undefined)
      // The first error is thrown, not one from `look`, so the user reads why the step itself
      // failed.
      throw error
    }
  }
  useEffect(() => void attempt(look), [])

  const { joined, username, accessVersion, verifiedUntil, downloadUntil, downloading, parentDir } = access
  // A user who has closed this meanwhile may look at another dialog.
  const finish = useRef(close)
  // On unmount `finish` becomes a function that does nothing, so an answer that comes late cannot
  // call `close`.
  useEffect(() => {
    return () => {
      finish.current = () => undefined
    }
  }, [])
  // The copy comes also when the page is loaded anew.
  useEffect(() => {
    if (!downloading) return
    const follow = async () => {
      const { running, result } = await askDownload(siteId, accessVersion)
      // A result ends the dialog. While the copy runs, an equal but new `access` makes the effect
      // set the next timer; the same object would end the polling. If there is neither, the status
      // is read again to see where things stand.
      if (result) finish.current()
      else if (running) setAccess({ ...access })
      else await look()
    }
    const timer = setTimeout(() => attempt(follow), PROGRESS_MS)
    return () => clearTimeout(timer)
  }, [access, refusal])
  // The times are not compared with the clock: if one has passed, the host refuses the step, and
  // `ask` fetches the new status.
  const isAuthorized = Boolean(verifiedUntil || downloadUntil)
  const download = async () => {
    try {
      // `parentDir` is set by now, as the button is disabled without it.
      await ask('maintain', { parentDir, accessVersion, ...(hasFailed && { retryAuthentication: true }) })
      finish.current()
    } catch (error) {
      setFailed(true)
      throw error
    }
  }
  return (
    <Modal
      open
      title={t('access.title', { name: site.name })}
      closeLabel={t('close')}
      onClose={close}
      footer={
        <Button look="primary" busy={busy || downloading} disabled={!parentDir} onClick={() => attempt(download)}>
          {t('access.download')}
        </Button>
      }
    >
      <div className="velquarin-form velquarin-cloud-dialog">
        <MemberSteps
          t={t}
          busy={busy}
          username={username}
          isInvited={isInvited}
          isAuthorized={isAuthorized}
          isMember={joined}
          invite={(name) =>
            attempt(async () => {
              // Each `join` and each check of the membership goes out with a new random version.
              // Later requests use the one that the host's status names.
              await ask('join', { username: name, accessVersion: crypto.randomUUID() })
              // Reached only if `join` went through, so a refused invitation is not shown as sent.
              setInvited(true)
              await look()
            })
          }
          check={(name) =>
            attempt(async () =>
              setAccess(await ask('check-membership', { username: name, accessVersion: crypto.randomUUID() })),
            )
          }
          authorize={() => attempt(async () => setAccess(await ask('verify-access')))}
        />
        {downloading && (
          <p role="status">
            <Spinner /> {t('cloning')}
          </p>
        )}
        {joined && isAuthorized && !downloading && (
          <div className="velquarin-cloud-steps">
            {parentDir && <small>{parentDir}</small>}
            <Button
              busy={busy}
              onClick={() =>
                attempt(async () => {
                  // The answer is not used; the chosen folder comes with the status read next.
                  await ask('choose-parent-directory')
                  await look()
                })
              }
            >
              {t('access.folder')}
            </Button>
          </div>
        )}
        {refusal && <p role="alert">{t(refusal)}</p>}
      </div>
    </Modal>
  )
}
