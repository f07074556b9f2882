import { accept } from '@kestrove-ai/kvr-api-remotes'
import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import type { RemoteMethods } from '@kestrove-ai/kvr-client-connection/client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { ModelCatalog, ModelsRemote } from '@kestrove-ai/kvr-session'
import { useState } from 'react'
import { EndpointForm } from './endpoint-form.tsx'
import { Row } from './form-parts.tsx'
import type { Texts } from './texts/en.ts'

type Props = SlotProps<Texts> &
  HooksOf<{ models: ExternalStore<ModelCatalog | null> }> & { remote: RemoteMethods<ModelsRemote> }

export function ModelSection({ t, useModels, remote }: Props) {
  const models = useModels()
  const [failure, setFailure] = useState('')
  const choices = models?.providers.flatMap(({ id, name, models }) =>
    models.map((model) => ({ key: JSON.stringify([id, model.id]), label: model.name, provider: name })),
  )
  const current = models?.current && JSON.stringify([models.current.provider, models.current.model])
  const choose = async (key: string) => {
    setFailure('')
    const [provider, model] = JSON.parse(key)
    try {
      accept(await remote.select({ provider, model }))
    } catch (error) {
      setFailure(t('notSaved', { reason: t((error as Error).message) }))
    }
  }
  return (
    <>
      <h2>{t('model')}</h2>
      {choices && choices.length > 0 && (
        <Row label={t('model.current')} hint={t('model.current.hint')}>
          <select
            aria-label={t('model.current')}
            value={current ?? ''}
            onChange={(event) => void choose(event.target.value)}
          >
            {choices.map(({ key, label, provider }) => (
              <option key={key} value={key}>
                {label} · {provider}
              </option>
            ))}
          </select>
        </Row>
      )}
      {failure && <p role="alert">{failure}</p>}
      {models && <EndpointForm t={t} remote={remote} own={models.providers.find(({ editable }) => editable)} />}
    </>
  )
}
