import { randomUUID } from 'node:crypto'
import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type { EndpointInput, EndpointReport, ModelSettings } from '@kestrove-ai/kvr-session'
import type {} from '@kestrove-ai/kvr-settings'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { inspectEndpoint } from './endpoint-check.ts'
import type { Endpoints } from './endpoints.ts'
import { keyReferenceOf } from './endpoints.ts'

type Provider = ModelSettings['providers'][number]

const Input = z.object({
  id: z.string().min(1).optional(),
  baseUrl: z.url({ protocol: /^https?$/ }),
  models: z.array(z.string().trim().min(1)).min(1),
  key: z.string().trim().optional(),
  anyway: z.boolean().optional(),
})

/** Saves an endpoint of the user after a look at it; with a finding that stands in the way only when asked to. */
export async function saveEndpoint(
  ctx: Context,
  endpoints: Endpoints,
  input: EndpointInput,
  signal: AbortSignal,
): Promise<EndpointReport> {
  const { success, data } = Input.safeParse(input)
  if (!success) throw new RemoteError('models/invalid-endpoint', 'This is no address of a language model.')
  const { baseUrl, models, key, anyway } = data
  const former = endpoints.settings().find(({ id }) => id === data.id)
  const id = former?.id ?? (endpoints.find('endpoint') ? randomUUID() : 'endpoint')
  const next = change(id, former, baseUrl, models)
  if (anyway) {
    await store(ctx, endpoints, next, former, key)
    return { saved: true, baseUrl }
  }
  const kept = await ctx.credentials.resolve(keyReferenceOf(next))
  const found = await inspectEndpoint({ name: next.name, baseUrl, key: key || kept?.value }, signal)
  const finding = findingOf(found, models)
  const saved = finding.kind === 'ready'
  if (saved) await store(ctx, endpoints, { ...next, baseUrl: found.baseUrl }, former, key)
  return { saved, baseUrl: found.baseUrl, finding }
}

/** What is known of the key and the models counts only for the server that it was learned of. */
function change(id: string, former: Provider | undefined, baseUrl: string, models: readonly string[]): Provider {
  const url = new URL(baseUrl)
  const same = former && URL.parse(former.baseUrl)?.origin === url.origin ? former : undefined
  return {
    ...(same?.keyReference && { keyReference: same.keyReference }),
    id,
    name: same?.name ?? url.host,
    baseUrl,
    models: models.map((model) => same?.models.find(({ id }) => id === model) ?? { id: model }),
  }
}

function findingOf(
  found: Awaited<ReturnType<typeof inspectEndpoint>>,
  models: readonly string[],
): NonNullable<EndpointReport['finding']> {
  if (found.kind === 'unreachable') return { kind: found.kind, code: found.code }
  if (found.kind !== 'ready') return { kind: found.kind }
  const unknown = models.find((model) => !found.models.includes(model))
  return unknown === undefined ? { kind: 'ready' } : { kind: 'unknown-model', model: unknown, offered: found.models }
}

async function store(
  { settings, credentials }: Context,
  endpoints: Endpoints,
  next: Provider,
  former: Provider | undefined,
  key: string | undefined,
): Promise<void> {
  const providers = endpoints.settings()
  await settings.update('llm', {
    providers: former ? providers.map((other) => (other.id === next.id ? next : other)) : [...providers, next],
  })
  const reference = keyReferenceOf(next)
  if (key) await credentials.store(reference, key)
  // A key that the user named himself may serve something else too.
  if (former && !former.keyReference && keyReferenceOf(former) !== reference) {
    await credentials.remove(keyReferenceOf(former))
  }
}
