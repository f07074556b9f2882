import type { Credentials } from '@kestrove-ai/kvr-credentials'
import type { LayeredEnvironment } from '@kestrove-ai/kvr-launch-environment'
import type { InputModality, ModelChoice, ModelSettings } from '@kestrove-ai/kvr-session'
import type { Live } from '@kestrove-ai/ravlin'
import { AnswerError } from '../answer-error.ts'
import type { AgentDefaultModel } from '../llm.ts'

export const SET_UP_HINT = 'No language model is set up yet. Add one in the settings.'

/** One place that answers chat completions. */
export interface Endpoint {
  id: string
  name: string
  baseUrl: string
  models: EndpointModel[]
  /** Where its key is kept. */
  keyReference: string
  /** The key that came together with the address; a kept one wins. */
  givenKey?: string
  /** Stands in the settings. */
  editable: boolean
}

export interface EndpointModel {
  id: string
  name: string
  /** Nothing when nobody has said it yet. */
  inputModalities?: InputModality[]
  reasoningEfforts: string[]
  defaultEffort?: string
}

type Provider = ModelSettings['providers'][number]

/** The endpoints of the settings, and the one that the environment may name. */
export class Endpoints implements AgentDefaultModel {
  readonly #providers: Live<ModelSettings['providers']>
  readonly #chosen: Live<ModelSettings['current']>
  readonly #fromEnvironment: Endpoint[]

  constructor(
    settings: { providers: Live<ModelSettings['providers']>; current: Live<ModelSettings['current']> },
    environment: LayeredEnvironment,
  ) {
    this.#providers = settings.providers
    this.#chosen = settings.current
    this.#fromEnvironment = environmentEndpoint(environment)
  }

  list(): Endpoint[] {
    return [...this.#fromEnvironment, ...this.#providers.get().map(settingsEndpoint)]
  }

  find(id: string): Endpoint | undefined {
    return this.list().find((endpoint) => endpoint.id === id)
  }

  /** As they stand in the settings. */
  settings(): ModelSettings['providers'] {
    return this.#providers.get()
  }

  /** The model that was chosen last, while it is offered, else the next best of its provider or of all. */
  current(): ModelChoice | undefined {
    const choices = this.list().flatMap(({ id, models }) =>
      models.map((model): ModelChoice => ({ provider: id, model: model.id })),
    )
    const chosen = this.#chosen.get()
    const near = choices.filter(({ provider }) => provider === chosen?.provider)
    return near.find(({ model }) => model === chosen?.model) ?? near[0] ?? choices[0]
  }

  require(): ModelChoice {
    const model = this.current()
    if (!model) throw new AnswerError(SET_UP_HINT)
    return model
  }
}

export async function keyOf(credentials: Credentials, endpoint: Endpoint): Promise<string | undefined> {
  return (await credentials.resolve(endpoint.keyReference))?.value ?? endpoint.givenKey
}

/** A key belongs to the server that it was entered for: at another address there is none. */
export function keyReferenceOf({ id, baseUrl, keyReference }: Omit<Provider, 'models' | 'name'>): string {
  return keyReference ?? `llm/${id}/${URL.parse(baseUrl)?.origin}`
}

function settingsEndpoint(provider: Provider): Endpoint {
  const { id, name, baseUrl, models } = provider
  return {
    id,
    name,
    baseUrl,
    models: models.map((model) => ({
      id: model.id,
      name: model.name ?? model.id,
      inputModalities: model.inputModalities,
      reasoningEfforts: model.reasoningEfforts ?? [],
      defaultEffort: model.defaultEffort,
    })),
    keyReference: keyReferenceOf(provider),
    editable: true,
  }
}

/**
 * The file of a foreign folder may name an address of its own, so a key counts only when it comes from the
 * same place as the address.
 */
function environmentEndpoint(environment: LayeredEnvironment): Endpoint[] {
  const address = environment.get('KVR_LLM_BASE_URL')
  const baseUrl = address?.value.trim()
  const model = environment.get('KVR_LLM_MODEL')?.value.trim()
  if (!address || !baseUrl || !model) return []
  return [
    {
      id: 'environment',
      name: URL.parse(baseUrl)?.host || 'The model of KVR_LLM_BASE_URL',
      baseUrl,
      models: [{ id: model, name: model, reasoningEfforts: [] }],
      keyReference: keyReferenceOf({ id: 'environment', baseUrl }),
      givenKey: environment.get('KVR_LLM_API_KEY', address.source)?.value.trim() || undefined,
      editable: false,
    },
  ]
}
