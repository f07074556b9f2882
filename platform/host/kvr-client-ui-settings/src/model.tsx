import { accept } from '@kestrove-ai/kvr-api-remotes'
import type { ConfigForm } from '@kestrove-ai/kvr-api-remotes/client'
import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import type { RemoteMethods } from '@kestrove-ai/kvr-client-connection/client'
import { type ExternalStore, useStore } from '@kestrove-ai/kvr-client-store'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ModelCatalog, ModelSettings, ModelsRemote } from '@kestrove-ai/kvr-session'
import { type FormEvent, useState } from 'react'
import { readEndpoint } from './endpoint.ts'
import { Field, Row } from './form-parts.tsx'

type Props = SlotProps &
  HooksOf<{ models: ExternalStore<ModelCatalog | null> }> & { form: ConfigForm; remote: RemoteMethods<ModelsRemote> }

export function ModelSection(props: Props) {
  const { t, useModels, form, remote } = props
  const models = useModels()
  const { status, value } = useStore(form)
  const choices = models?.providers.flatMap(({ id, name, models }) =>
    models.map((model) => ({ key: JSON.stringify([id, model.id]), label: model.name, provider: name })),
  )
  const current = models?.current && JSON.stringify([models.current.provider, models.current.model])
  return (
    <>
      <h2>{t('model')}</h2>
      {choices && choices.length > 0 && (
        <Row label={t('model.current')} hint={t('model.current.hint')}>
          <select
            aria-label={t('model.current')}
            value={current ?? ''}
            onChange={(event) => {
              const [provider, model] = JSON.parse(event.target.value)
              void remote.select({ provider, model })
            }}
          >
            {choices.map(({ key, label, provider }) => (
              <option key={key} value={key}>
                {label} · {provider}
              </option>
            ))}
          </select>
        </Row>
      )}
      {status === 'ready' && models && (
        <EndpointForm
          {...props}
          settings={(value?.providers as ModelSettings['providers'] | undefined) ?? []}
          models={models}
        />
      )}
    </>
  )
}

/** The user's own endpoint. Others that the settings hold stay as they are. */
function EndpointForm({
  t,
  form,
  remote,
  settings,
  models,
}: Props & { settings: ModelSettings['providers']; models: ModelCatalog }) {
  const [own, ...others] = settings
  const id = own?.id ?? 'endpoint'
  const hasKey = models.providers.some((provider) => provider.id === id && provider.hasKey)
  const [state, setState] = useState<'idle' | 'saving' | 'saved'>('idle')
  const [failure, setFailure] = useState<{ field?: string; text: string }>()

  const save = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    const { elements } = event.currentTarget
    const field = (name: string) => elements.namedItem(name) as HTMLInputElement
    const endpoint = readEndpoint(field('address').value, field('models').value)
    if ('wrong' in endpoint) {
      setFailure({ field: endpoint.wrong, text: t(`endpoint.${endpoint.wrong}.wrong`) })
      field(endpoint.wrong).focus()
      return
    }
    setFailure(undefined)
    setState('saving')
    try {
      await form.set('providers', [{ ...own, id, ...endpoint }, ...others])
      const key = field('key').value
      if (key) accept(await remote.setKey(id, key))
      accept(await remote.select({ provider: id, model: endpoint.models[0]!.id }))
      field('key').value = ''
      setState('saved')
    } catch (error) {
      setFailure({ text: (error as Error).message })
      setState('idle')
    }
  }

  return (
    <form className="kvr-settings-card" onSubmit={save} onChange={() => setState('idle')} noValidate>
      <h3>{t('endpoint')}</h3>
      <p>{t('endpoint.hint')}</p>
      <Field
        name="address"
        label={t('endpoint.address')}
        placeholder="https://api.example.com/v1"
        defaultValue={own?.baseUrl}
        inputMode="url"
        aria-invalid={failure?.field === 'address'}
      />
      <Field
        name="key"
        type="password"
        label={t('endpoint.key')}
        placeholder={t(hasKey ? 'endpoint.key.saved' : 'endpoint.key.optional')}
        autoComplete="new-password"
      />
      <Field
        name="models"
        label={t('endpoint.models')}
        hint={t('endpoint.models.hint')}
        defaultValue={own?.models.map((model) => model.id).join(', ')}
        aria-invalid={failure?.field === 'models'}
      />
      <div className="kvr-settings-actions">
        <Button type="submit" look="primary" busy={state === 'saving'}>
          {t('save')}
        </Button>
        {state === 'saved' && <span role="status">{t('saved')}</span>}
        {failure && <span role="alert">{failure.text}</span>}
      </div>
    </form>
  )
}
