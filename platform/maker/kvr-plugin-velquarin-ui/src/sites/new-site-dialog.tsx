import { Button, Modal, useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import {
  DEFAULT_SITE_PROJECT_SETTINGS,
  type SiteProjectSettings,
  validSiteProjectApiKey,
  validVelquarinLocalProjectName,
} from 'kvr-plugin-velquarin-provider/contracts'
import { useId, useState } from 'react'
import { askLocalSites } from './sites-api.ts'
import type { SitesWork } from './sites-work.ts'
import type { Translate } from './texts.ts'

const FEATURES = ['MEMBER_CENTER', 'PERSONAL_CENTER', 'REGISTRATION', 'CART'] as const

/** Asks for what a new site begins with. */
export function NewSiteDialog({ t, work, close }: { t: Translate; work: SitesWork; close: () => void }) {
  const form = useId()
  const [name, setName] = useState('')
  const [folder, setFolder] = useState<{ directory: string; token: string }>()
  const [settings, setSettings] = useState<SiteProjectSettings>(DEFAULT_SITE_PROJECT_SETTINGS)
  const { busy, refusal, attempt } = useAttempt()
  const choose = async () => {
    const { directory, token } = await askLocalSites({ action: 'choose-project-directory' })
    const character = directory && /[#?]/.exec(directory)?.[0]
    if (character) throw new Error(t('form.badFolder', { character }))
    if (!directory || !token) return undefined
    const chosen = { directory, token }
    setFolder(chosen)
    return chosen
  }
  const change = (part: Partial<SiteProjectSettings>) => setSettings((last) => ({ ...last, ...part }))
  const wrong = (isRight: boolean, text: string) => (input: HTMLInputElement | null) => {
    const problem = t(text)
    // Each drawing comes here, and must not take away what the page says of an empty field.
    if (!isRight) input?.setCustomValidity(problem)
    else if (input?.validationMessage === problem) input.setCustomValidity('')
  }
  return (
    <Modal
      open
      title={t('new')}
      description={t('new.hint')}
      closeLabel={t('close')}
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t('cancel')}</Button>
          <Button look="primary" type="submit" form={form} busy={busy}>
            {t('create')}
          </Button>
        </>
      }
    >
      <form
        id={form}
        className="velquarin-form"
        onSubmit={(event) => {
          event.preventDefault()
          const dialog = event.currentTarget
          attempt(async () => {
            const { token } = folder ?? (await choose()) ?? {}
            // Whoever has closed the dialog meanwhile wants no site.
            if (!token || !dialog.isConnected) return
            const refusal = await work.create({ token, name, settings })
            if (!refusal) return close()
            // It is said here, unless the user has left.
            if (dialog.isConnected) work.forget(token)
            throw new Error(refusal)
          })
        }}
      >
        <label>
          {t('form.name')}
          <input
            data-modal-autofocus
            required
            maxLength={80}
            value={name}
            ref={wrong(!name || (validVelquarinLocalProjectName(name) && !name.includes('#')), 'form.badName')}
            onChange={({ target }) => setName(target.value)}
          />
        </label>
        <div className="velquarin-new-site-folder">
          <span>{t('form.folder')}</span>
          <small>{folder?.directory}</small>
          <Button busy={busy} onClick={() => attempt(choose)}>
            {t('form.choose')}
          </Button>
        </div>
        <fieldset>
          <legend>{t('form.features')}</legend>
          {FEATURES.map((feature) => (
            <label key={feature}>
              <input
                type="checkbox"
                checked={settings[feature] === 1}
                onChange={({ target }) => change({ [feature]: target.checked ? 1 : 0 })}
              />
              {t(`feature.${feature}`)}
            </label>
          ))}
        </fieldset>
        {settings.CART === 1 && (
          <label>
            {t('form.paypal')}
            <input
              maxLength={256}
              value={settings.paypal_client_id}
              onChange={({ target }) => change({ paypal_client_id: target.value })}
            />
          </label>
        )}
        <label>
          {t('form.key')}
          <input
            autoComplete="off"
            value={settings.API_KEY}
            ref={wrong(validSiteProjectApiKey(settings.API_KEY), 'form.badKey')}
            onChange={({ target }) => change({ API_KEY: target.value })}
          />
        </label>
        {refusal && <p role="alert">{t(refusal)}</p>}
      </form>
    </Modal>
  )
}
