import { randomUUID } from 'node:crypto'
import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type { EndpointInput, EndpointReport, ModelSettings } from '@kestrove-ai/kvr-session'
import type {} from '@kestrove-ai/kvr-settings'
import type { Context } from '@kestrove-ai/ravlin'
import { evaluated } from '@kestrove-ai/ravlin-plugin-loader'
import { z } from 'zod'
import type { Endpoints } from './endpoints.ts'
import { keyReferenceOf } from './endpoints.ts'
import type { EndpointFinding } from './inspection.ts'
import { inspectEndpoint } from './inspection.ts'
import { listedName, nearest } from './model-names.ts'

type Provider = ModelSettings['providers'][number]
type Finding = NonNullable<EndpointReport['finding']>

const Input = z.object({
  id: z.string().min(1).optional(),
  baseUrl: z.url({ protocol: /^https?$/ }),
  isGuess: z.boolean().optional(),
  models: z.array(z.string().trim().min(1)),
  key: z.string().trim().optional(),
  anyway: z.boolean().optional(),
})

/** Saves an endpoint of the user after a look at it; with a finding that stands in the way only when asked to. */
export async function saveEndpoint(
  ctx: Context,
  endpoints: Endpoints,
  { input, signal }: { input: EndpointInput; signal: AbortSignal },
): Promise<EndpointReport> {
  const { success, data } = Input.safeParse(input)
  if (!success) throw new RemoteError('models/invalid-endpoint', 'This is no address of a language model.')
  const { baseUrl, isGuess, models, key, anyway } = data
  const former = endpoints.settings().find(({ id }) => id === data.id)
  const id = former?.id ?? (endpoints.find('endpoint') ? randomUUID() : 'endpoint')
  const next = change({ id, former, baseUrl, models })
  if (anyway && models.length) {
    await store(ctx, endpoints, { next, former, key, anyway })
    return { saved: true, baseUrl }
  }
  const kept = await ctx.credentials.resolve(keyReferenceOf(next))
  const found = await inspectEndpoint({ name: next.name, baseUrl, key: key || kept?.value }, { signal, isGuess })
  const finding = findingOf(found, models)
  if (finding.kind !== 'ready') return { saved: false, baseUrl: found.baseUrl, finding }
  const offered = found.kind === 'ready' ? found.models : undefined
  const listed = models.map((model) => (offered && listedName(model, offered)) ?? model)
  const right = change({ id, former, baseUrl: found.baseUrl, models: listed })
  // Where the server sends whoever asks from http to https, its key goes along.
  const moved = keyReferenceOf(right) !== keyReferenceOf(next) ? kept?.value : undefined
  const conflict = await store(ctx, endpoints, { next: right, former, key: key || moved })
  if (conflict) return { saved: false, baseUrl: found.baseUrl, finding: conflict }
  return { saved: true, baseUrl: found.baseUrl, models: listed, finding }
}

interface Wish {
  id: string
  former: Provider | undefined
  baseUrl: string
  models: readonly string[]
}

/** What is known of the key and the models counts only for the server that it was learned of. */
function change({ id, former, baseUrl, models }: Wish): Provider {
  const url = new URL(baseUrl)
  const same = former && URL.parse(former.baseUrl)?.origin === url.origin ? former : undefined
  return {
    ...(same?.keyReference && { keyReference: same.keyReference }),
    id,
    name: same?.name ?? url.host,
    baseUrl,
    models: [...new Set(models)].map((model) => same?.models.find(({ id }) => id === model) ?? { id: model }),
  }
}

function findingOf(found: EndpointFinding, models: readonly string[]): Finding {
  if (found.kind === 'unreachable' || found.kind === 'certificate') return { kind: found.kind, code: found.code }
  if (found.kind !== 'ready') return { kind: found.kind }
  const { models: offered } = found
  const unknown = models.length ? offered && models.find((model) => !listedName(model, offered)) : ''
  if (unknown === undefined) return { kind: 'ready' }
  return { kind: 'unknown-model', model: unknown, offered: nearest(unknown, offered ?? []) }
}

interface Saving {
  next: Provider
  /** As the form knew it. */
  former: Provider | undefined
  key: string | undefined
  /** Also in the place of what somebody else has written there. */
  anyway?: boolean
}

/** Changes this endpoint only: the file may hold others by now. Answers what somebody else has made of it meanwhile. */
async function store(
  { settings, credentials }: Context,
  endpoints: Endpoints,
  { next, former, key, anyway }: Saving,
): Promise<Finding | undefined> {
  let conflict: Finding | undefined
  let saved = next
  await settings.update('llm', (user) => {
    const known = (evaluated(user.providers) as Provider[] | undefined) ?? endpoints.settings()
    const place = known.findIndex(({ id }) => id === next.id)
    const present = known[place]
    // What somebody has written as an expression stays one.
    const providers = Array.isArray(user.providers) ? (user.providers as Provider[]) : known
    if (!anyway && former && present && whatCounts(present) !== whatCounts(former)) {
      conflict = { kind: 'changed', address: present.baseUrl, models: modelsOf(present) }
      // Readers learn of it all the same.
      return { providers }
    }
    // A new one takes nobody's place.
    if (present && !former) saved = { ...next, id: randomUUID() }
    const isNew = !present || !former
    return {
      providers: isNew ? [...providers, saved] : providers.with(place, saved),
      // Services that the host learns of only now don't become the first choice by that.
      ...(!user.current && known.some(({ id }) => !endpoints.find(id)) && { current: endpoints.current() }),
    }
  })
  if (conflict) return conflict
  const reference = keyReferenceOf(saved)
  if (key) await credentials.store(reference, key)
  // A key that the user named himself may serve something else too.
  if (former && !former.keyReference && keyReferenceOf(former) !== reference) {
    await credentials.remove(keyReferenceOf(former))
  }
  return undefined
}

function whatCounts(provider: Provider): string {
  return JSON.stringify([provider.baseUrl, modelsOf(provider)])
}

/** By hand a service can be written down without any. */
function modelsOf({ models = [] }: Partial<Provider>): string[] {
  return models.map(({ id }) => id)
}
