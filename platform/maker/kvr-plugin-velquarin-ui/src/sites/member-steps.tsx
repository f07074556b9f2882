import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import { useState } from 'react'
import type { Translate } from './texts.ts'

interface MemberStepsProps {
  t: Translate
  busy?: boolean
  /** The account that was last asked about. */
  username?: string
  isInvited?: boolean
  isMember: boolean
  /** Git reaches the repository with the user's login. */
  isAuthorized: boolean
  invite: (username: string) => void
  check: (username: string) => void
  authorize: () => void
}

/** Makes the user's account on the code platform a member of a repository, and has the user sign in there. */
export function MemberSteps(props: MemberStepsProps) {
  const { t, busy, isInvited, isMember, isAuthorized, invite, check, authorize } = props
  const [typed, setTyped] = useState<string>()
  const username = typed ?? props.username ?? ''
  const isSame = isMember && username.trim() === props.username
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        if (!isSame) check(username.trim())
        else if (!isAuthorized) authorize()
      }}
    >
      <label>
        {t('member.name')}
        <input
          data-modal-autofocus
          autoComplete="off"
          maxLength={160}
          value={username}
          onChange={({ target }) => setTyped(target.value)}
        />
      </label>
      {isSame ? (
        <p role="status">{t(isAuthorized ? 'member.authorized' : 'member.joined')}</p>
      ) : (
        <p>{t(isInvited ? 'member.invited' : 'member.hint')}</p>
      )}
      {!isSame && (
        <div className="velquarin-cloud-steps">
          <Button busy={busy} disabled={!username.trim()} onClick={() => invite(username.trim())}>
            {t('member.invite')}
          </Button>
          <Button look="primary" type="submit" busy={busy} disabled={!username.trim()}>
            {t('member.check')}
          </Button>
        </div>
      )}
      {isSame && !isAuthorized && (
        <Button look="primary" type="submit" busy={busy}>
          {t('member.authorize')}
        </Button>
      )}
    </form>
  )
}
