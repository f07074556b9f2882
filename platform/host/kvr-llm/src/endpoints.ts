import { environmentCredential } from '@kestrove-ai/kvr-credentials'
import type { ModelChoice, ModelSettings } from '@kestrove-ai/kvr-session'
import type { Live } from '@kestrove-ai/ravlin'
import type { AgentDefaultModel } from './llm.ts'

export const SET_UP_HINT =
  'No language model is set up yet: add one in the settings, or start the application with KVR_LLM_BASE_URL, KVR_LLM_MODEL and, if it needs one, KVR_LLM_API_KEY.'

/** One place that answers chat completions. */
export interface Endpoint {
  id: string
  name: string
  baseUrl: string
  models: { id: string; name: string }[]
  keyReference: string
}

/** The endpoints of the settings, and the one that the environment may name. */
export class Endpoints implements AgentDefaultModel {
  private readonly providers: Live<ModelSettings['providers']>
  private readonly chosen: Live<ModelSettings['current']>
  private readonly fromEnvironment: Endpoint[]

  constructor(
    settings: { providers: Live<ModelSettings['providers']>; current: Live<ModelSettings['current']> },
    variable: (name: string) => string | undefined,
  ) {
    this.providers = settings.providers
    this.chosen = settings.current
    this.fromEnvironment = environmentEndpoint(variable)
  }

  list(): Endpoint[] {
    const set = this.providers.get().map(({ id, name, baseUrl, models, keyReference = `llm/${id}` }) => ({
      id,
      name,
      baseUrl,
      models: models.map((model) => ({ id: model.id, name: model.name ?? model.id })),
      keyReference,
    }))
    return [...this.fromEnvironment, ...set]
  }

  /** The model that was chosen last, while its provider is there, else the first that there is. */
  current(): ModelChoice | undefined {
    const endpoints = this.list()
    const chosen = this.chosen.get()
    if (chosen && endpoints.some(({ id }) => id === chosen.provider)) return chosen
    return endpoints.flatMap(({ id, models }) => models.map((model) => ({ provider: id, model: model.id })))[0]
  }

  require(): ModelChoice {
    const model = this.current()
    if (!model) throw new Error(SET_UP_HINT)
    return model
  }
}

function environmentEndpoint(variable: (name: string) => string | undefined): Endpoint[] {
  const baseUrl = variable('KVR_LLM_BASE_URL')
  const model = variable('KVR_LLM_MODEL')
  if (!baseUrl || !model) return []
  return [
    {
      id: 'environment',
      name: URL.parse(baseUrl)?.host ?? 'Environment',
      baseUrl,
      models: [{ id: model, name: model }],
      keyReference: environmentCredential('KVR_LLM_API_KEY'),
    },
  ]
}
