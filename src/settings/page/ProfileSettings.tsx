import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import { type FormEvent, useId, useRef, useState } from 'react'
import type { DesktopSettingsProfile, DesktopSettingsView } from '../desktop-settings-contract.ts'
import type { GroupProps } from './DesktopSettingsSection.tsx'
import { Choice, Group } from './settings-controls.tsx'

interface Props extends GroupProps {
  view: DesktopSettingsView | undefined
  onView: (view: DesktopSettingsView) => void
  onRetry: () => void
  onRestart: () => void
}

/** Which profile starts next. Until then the page goes on showing the one that runs. */
export function ProfileSettings(props: Props) {
  const { t, busy, view, onRetry } = props
  return (
    <Group title={t('profileTitle')} intro={t('profileIntro')}>
      {view ? (
        <>
          <Profiles {...props} view={view} />
          <CreateProfile {...props} />
        </>
      ) : busy === 'load' ? (
        <p role="status">{t('loading')}</p>
      ) : (
        <div className="kvrDesktopSettings__actions">
          <p role="alert">{t('unavailable')}</p>
          <Button onClick={onRetry}>{t('retry')}</Button>
        </div>
      )}
    </Group>
  )
}

function Profiles(props: Props & { view: DesktopSettingsView }) {
  const { t, api, busy, restarting, run, view, onView, onRestart } = props
  const list = useRef<HTMLDivElement>(null)
  const [pendingDelete, setPendingDelete] = useState<string>()
  const idle = busy === undefined && !restarting

  const select = (name: string) =>
    run('select-profile', async () => {
      const { restartRequired } = await api.selectProfile(name)
      if (restartRequired) onRestart()
    })
  const remove = (name: string) => {
    // The pressed button goes at once, and its row after it.
    list.current?.focus({ preventScroll: true })
    return run('delete-profile', async () => {
      onView(await api.deleteProfile(name))
      setPendingDelete(undefined)
    })
  }

  return (
    <div
      ref={list}
      role="radiogroup"
      aria-label={t('profileTitle')}
      tabIndex={-1}
      className="kvrDesktopSettings__profiles"
    >
      {view.profiles.map((profile) => {
        const { name, selectable, deletable } = profile
        const isCurrent = name === view.current
        return (
          <Choice
            key={name}
            title={name}
            body={t(stateOf(profile))}
            status={isCurrent ? t('activeProfile') : undefined}
            selected={isCurrent}
            disabled={!selectable || !idle}
            action={() => void select(name)}
            aside={
              deletable &&
              !isCurrent &&
              idle && (
                <DeleteProfile
                  t={t}
                  name={name}
                  pending={name === pendingDelete}
                  onAsk={() => setPendingDelete(name)}
                  onCancel={() => setPendingDelete(undefined)}
                  onConfirm={() => void remove(name)}
                />
              )
            }
          />
        )
      })}
    </div>
  )
}

function stateOf({ exists, webCapable, selectable }: DesktopSettingsProfile): string {
  if (!webCapable || !selectable) return 'profileUnavailable'
  return exists ? 'profileReady' : 'profileMissing'
}

interface DeleteProps extends Pick<GroupProps, 't'> {
  name: string
  pending: boolean
  onAsk: () => void
  onCancel: () => void
  onConfirm: () => void
}

function DeleteProfile({ t, name, pending, onAsk, onCancel, onConfirm }: DeleteProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is drawn and laid out in its own way.
    <div
      role="group"
      aria-label={t(pending ? 'confirmDeleteProfile' : 'deleteProfile')}
      className="kvrDesktopSettings__delete"
    >
      {pending && <p role="alert">{t('deleteProfileWarning')}</p>}
      {pending && (
        <Button look="danger" aria-description={name} onClick={onConfirm}>
          {t('confirmDeleteProfile')}
        </Button>
      )}
      {/* One button for both, so that the focus, and a second click of a hasty hand, rest on the harmless choice. */}
      <Button look="quiet" aria-description={name} onClick={pending ? onCancel : onAsk}>
        {t(pending ? 'cancelDeleteProfile' : 'deleteProfile')}
      </Button>
    </div>
  )
}

const MAX_TYPED_NAME_LENGTH = 128

/** The new profile is there to be chosen, no more. */
function CreateProfile({ t, api, busy, restarting, run, onView }: Props) {
  const id = useId()
  const field = useRef<HTMLInputElement>(null)
  const [name, setName] = useState('')
  const trimmed = name.trim()

  const create = async (event: FormEvent) => {
    event.preventDefault()
    if (!trimmed || busy || restarting) return
    const created = await run('create-profile', async () => onView(await api.createProfile(trimmed)))
    if (created) setName('')
    field.current?.focus({ preventScroll: true })
  }
  return (
    <form className="kvrDesktopSettings__create" onSubmit={create}>
      <label htmlFor={id}>{t('profileName')}</label>
      <input
        ref={field}
        id={id}
        type="text"
        maxLength={MAX_TYPED_NAME_LENGTH}
        autoComplete="off"
        spellCheck={false}
        placeholder={t('profileNamePlaceholder')}
        value={name}
        disabled={restarting}
        readOnly={busy !== undefined}
        onChange={(event) => setName(event.target.value)}
      />
      <Button
        type="submit"
        busy={busy === 'create-profile'}
        disabled={!trimmed || restarting || (busy !== undefined && busy !== 'create-profile')}
      >
        {t(busy === 'create-profile' ? 'creatingProfile' : 'create')}
      </Button>
    </form>
  )
}
