/*
 * Lets the user enter a model service's address, key and models, and has the host check and store
 * them. A save first reads the address locally, then sends the input, and the report that returns
 * may correct the fields, suggest models or name a problem. `outcome` holds the one message shown
 * at a time and also decides whether the form is busy and which field is marked wrong. Saving and
 * removing the key both run inside `attempt`, where thrown errors become such messages.
 */
import { accept, type RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type { SlotProps } from '@kestrove-ai/kvr-client'
import type { RemoteMethods } from '@kestrove-ai/kvr-client-connection/client'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { EndpointReport, ModelCatalog, ModelsRemote } from '@kestrove-ai/kvr-session'
import { type FormEvent, useRef, useState } from 'react'
import { isSameServer, readEndpoint } from './endpoint.ts'
import { Field } from './form-parts.tsx'
import type { Texts } from './texts/en.ts'

type Finding = NonNullable<EndpointReport['finding']>
/**
 * These are also the `name` attributes of the inputs, by which `field` finds them.
 */
type FieldName = 'address' | 'key' | 'models'

/** What the form says below its fields. */
type Outcome =
  | { state: 'checking' }
  | { state: 'done'; text: string }
  /** `anyway` offers to save all the same. */
  | { state: 'failed'; text: string; field?: FieldName; anyway?: boolean }

/**
 * Limits the names in a message; the suggestions below the models field hold all that were
 * offered.
 */
const SHOWN_MODELS = 6
const MODELS_ID = 'kvr-settings-offered-models'

/**
 * A kind that is not listed, such as `changed`, belongs to no field: its message shows, but no
 * field is marked and the focus stays.
 */
const FIELD_OF: Partial<Record<Finding['kind'], FieldName>> = {
  unreachable: 'address',
  certificate: 'address',
  'no-model-service': 'address',
  'key-missing': 'key',
  'key-refused': 'key',
  'unknown-model': 'models',
}

/** The user's own endpoint. Others that the settings hold stay as they are. */
export function EndpointForm({
  t,
  remote,
  own,
}: Pick<SlotProps<Texts>, 't'> & {
  remote: RemoteMethods<ModelsRemote>
  own: ModelCatalog['providers'][number] | undefined
}) {
  const form = useRef<HTMLFormElement>(null)
  // `own` fills the field on the first render; a later `own` does not replace what stands there.
  // The address is state because the hint about the key depends on it while typing, whereas key
  // and models are read from the form when needed.
  const [address, setAddress] = useState(own?.baseUrl ?? '')
  const [outcome, setOutcome] = useState<Outcome>()
  const [offered, setOffered] = useState<readonly string[]>([])
  // Whether the saved key may be spoken of as this address's key. Changing `/v1` to `/v2` on one
  // server keeps it true; another server makes it false.
  const known = !own || isSameServer(address, own.baseUrl)
  const field = (name: FieldName) => form.current!.elements.namedItem(name) as HTMLInputElement

  const fail = (failure: Omit<Extract<Outcome, { state: 'failed' }>, 'state'>) => {
    setOutcome({ state: 'failed', ...failure })
    if (failure.field) field(failure.field).focus()
  }
  // An address that the host rejects gets the same words at the same field as one that
  // `readEndpoint` rejects. Other errors have no field, and a lost connection has a text of its
  // own.
  const attempt = async (work: () => Promise<void>) => {
    try {
      await work()
    } catch (error) {
      const { code, message } = error as RemoteError
      if (code === 'models/invalid-endpoint') fail({ field: 'address', text: t('endpoint.address.wrong') })
      else fail({ text: code === 'remote/disconnected' ? t('away') : t('notSaved', { reason: t(message) }) })
    }
  }
  // `anyway` asks the host to store the endpoint in spite of what it finds.
  const save = (anyway: boolean) =>
    attempt(async () => {
      const endpoint = readEndpoint(address, field('models').value)
      if (!endpoint) return fail({ field: 'address', text: t('endpoint.address.wrong') })
      setOutcome({ state: 'checking' })
      // An empty field is sent as undefined, not as an empty key, which is what `removeKey` sends
      // to delete the saved one.
      const key = field('key').value.trim() || undefined
      // Remembered because the user can go on typing during the check: the host's list replaces
      // the field's text only if that is still the same afterwards.
      const typed = field('models').value
      const { saved, baseUrl, models, finding } = accept(await remote.save({ id: own?.id, ...endpoint, key, anyway }))
      const corrected = baseUrl !== endpoint.baseUrl
      if (models && field('models').value === typed) field('models').value = models.join(', ')
      // What was typed meanwhile stays.
      setAddress((now) => (now === address ? baseUrl : now))
      // Suggestions from an earlier check go away unless this one brings new ones.
      setOffered(finding?.kind === 'unknown-model' ? finding.offered : [])
      // A finding may also come with a successful save. It then does not count as a failure but
      // chooses the text that names the saved address.
      if (finding && !saved) {
        // Saving anyway is offered only when at least one model was named.
        return fail({ field: FIELD_OF[finding.kind], text: textOf(t, finding), anyway: endpoint.models.length > 0 })
      }
      // The stored key leaves the field, so the next save does not send it again.
      field('key').value = ''
      setOutcome({
        state: 'done',
        text: finding ? t(corrected ? 'endpoint.saved.corrected' : 'endpoint.saved', { address: baseUrl }) : t('saved'),
      })
    })
  const removeKey = () =>
    attempt(async () => {
      accept(await remote.setKey(own!.id, ''))
      // The button that had the focus is gone.
      field('key').focus()
      setOutcome({ state: 'done', text: t('endpoint.key.removed') })
    })

  // While this is true a second submit, such as by Enter, is ignored, and typing does not clear
  // the outcome. Otherwise a change removes the last message.
  const busy = outcome?.state === 'checking'
  const wrong = outcome?.state === 'failed' ? outcome.field : undefined
  return (
    <form
      ref={form}
      className="kvr-settings-card"
      noValidate
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        if (!busy) void save(false)
      }}
      onChange={() => busy || setOutcome(undefined)}
    >
      <h3>{t('endpoint')}</h3>
      <p>{t('endpoint.hint')}</p>
      <Field
        name="address"
        label={t('endpoint.address')}
        placeholder="https://api.example.com/v1"
        value={address}
        onChange={(event) => setAddress(event.target.value)}
        inputMode="url"
        aria-invalid={wrong === 'address'}
      />
      <Field
        name="key"
        type="password"
        label={t('endpoint.key')}
        hint={own?.hasKey && !known ? t('endpoint.key.other', { address: own.name }) : undefined}
        placeholder={t(own?.hasKey && known ? 'endpoint.key.saved' : 'endpoint.key.optional')}
        autoComplete="new-password"
        aria-invalid={wrong === 'key'}
        action={
          own?.hasKey && (
            <Button look="quiet" onClick={removeKey}>
              {t('endpoint.key.remove')}
            </Button>
          )
        }
      />
      <Field
        name="models"
        label={t('endpoint.models')}
        hint={t('endpoint.models.hint')}
        defaultValue={own?.models.map((model) => model.id).join(', ')}
        aria-invalid={wrong === 'models'}
        list={MODELS_ID}
      />
      <datalist id={MODELS_ID}>
        {offered.map((model) => (
          <option key={model} value={model} />
        ))}
      </datalist>
      <div className="kvr-settings-actions">
        <Button type="submit" look="primary" busy={busy}>
          {t('save')}
        </Button>
        {outcome?.state === 'failed' && outcome.anyway && (
          <Button onClick={() => save(true)}>{t('endpoint.anyway')}</Button>
        )}
        {busy && <span>{t('endpoint.checking')}</span>}
        {outcome?.state === 'done' && <span role="status">{outcome.text}</span>}
        {outcome?.state === 'failed' && <span role="alert">{outcome.text}</span>}
      </div>
    </form>
  )
}

/**
 * Puts a finding into words. The kinds without a branch of their own have a text under their own
 * name.
 */
function textOf(t: SlotProps<Texts>['t'], finding: Finding): string {
  if (finding.kind === 'unreachable' || finding.kind === 'certificate') {
    // The code goes in with its space and brackets, so that nothing is left behind in the sentence
    // when there is none.
    return t(`endpoint.${finding.kind}`, { code: finding.code ? ` (${finding.code})` : '' })
  }
  if (finding.kind === 'changed') {
    return t('endpoint.changed', { address: finding.address, models: finding.models.join(', ') })
  }
  if (finding.kind !== 'unknown-model') return finding.kind === 'ready' ? '' : t(`endpoint.${finding.kind}`)
  const { model, offered } = finding
  // With nothing offered there are no names to list: either the service has no models at all, or
  // the user has yet to name one.
  if (!offered.length) return t(model ? 'endpoint.no-models' : 'endpoint.models.wrong')
  // Of eight offered models the first six are named, followed by ", …"; six or fewer are named in
  // full.
  const more = offered.length > SHOWN_MODELS ? ', …' : ''
  const names = offered.slice(0, SHOWN_MODELS).join(', ') + more
  if (!model) return t('endpoint.models.missing', { offered: names })
  return t('endpoint.unknown-model', { model, offered: names })
}
