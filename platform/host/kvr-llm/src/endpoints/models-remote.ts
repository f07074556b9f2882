/*
 * Serves the configured models to subscribed pages and carries out the changes they ask for. Each
 * catalog is built afresh from the endpoints and the credentials; the only state kept here is the
 * set of listeners. A new listener gets a catalog at once, and the whole set gets another when the
 * `llm` settings or a credential change. Choosing a model, setting a key and saving an endpoint
 * write elsewhere and push no catalog themselves.
 */
import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-connection'
import type { EndpointInput, ModelCatalog, ModelChoice } from '@kestrove-ai/kvr-session'
import type {} from '@kestrove-ai/kvr-settings'
import type { Context } from '@kestrove-ai/ravlin'
import type { Endpoints } from './endpoints.ts'
import { keyOf, SET_UP_HINT } from './endpoints.ts'
import { saveEndpoint } from './save.ts'

/** The remote `models`. */
export function offerModels(ctx: Context, endpoints: Endpoints): void {
  const pages = new Set<(catalog: ModelCatalog) => void>()
  const tell = async (listeners: Iterable<(catalog: ModelCatalog) => void>) => {
    const catalog = await describe()
    // `pages` is walked only after the wait, so a page that left meanwhile gets nothing.
    for (const send of listeners) send(catalog)
  }
  const describe = async (): Promise<ModelCatalog> => {
    const current = endpoints.current() ?? null
    const providers = await Promise.all(
      endpoints.list().map(async (endpoint) => {
        const { id, name, baseUrl, editable, models } = endpoint
        // Unreadable secrets show when one is used or saved; the models are there all the same.
        const hasKey = Boolean(await keyOf(ctx.credentials, endpoint).catch(() => undefined))
        return {
          id,
          name,
          baseUrl,
          hasKey,
          editable,
          models: models.map((model) => ({ id: model.id, name: model.name })),
        }
      }),
    )
    return { current, providers, hint: current ? null : SET_UP_HINT }
  }
  ctx.on('settings/document-updated', (ns) => (ns === 'llm' ? tell(pages) : undefined))
  ctx.on('credentials/reference-updated', () => tell(pages))
  ctx.effect(() =>
    ctx.remotes.register(
      'models',
      {
        select: (_call, { provider, model }: ModelChoice) => {
          // The caller may hold an older catalog, so the pair is checked against the present list.
          if (!endpoints.find(provider)?.models.some(({ id }) => id === model)) {
            throw new RemoteError('models/unknown-model', 'This model is not offered any more.')
          }
          return ctx.settings.update('llm', { current: { provider, model } })
        },
        setKey: async (_call, provider: string, key: string) => {
          const endpoint = endpoints.find(provider)
          if (!endpoint) throw new RemoteError('models/unknown-provider', 'This provider is not set up any more.')
          if (String(key).trim()) return ctx.credentials.store(endpoint.keyReference, String(key).trim())
          // A blank key means removal. The kept key has to go first, since `keyOf` prefers it:
          // what still resolves afterwards came with the address.
          await ctx.credentials.remove(endpoint.keyReference)
          if (!(await keyOf(ctx.credentials, endpoint))) return
          throw new RemoteError(
            'models/given-key',
            'This key comes from the environment and can only be removed there.',
          )
        },
        save: ({ signal }, input: EndpointInput) => saveEndpoint(ctx, endpoints, { input, signal }),
      },
      {
        catalog: (send) => {
          pages.add(send)
          // Not awaited, as the function that unsubscribes is returned at once; uncaught, a
          // failure would become an unhandled rejection.
          tell([send]).catch((error) => ctx.logger.error('the models could not be listed:', error))
          return () => pages.delete(send)
        },
      },
    ),
  )
}
