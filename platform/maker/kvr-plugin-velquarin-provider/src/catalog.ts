/*
 * Keeps one current snapshot of the models on offer and tells listeners when it is replaced. While
 * the context has an `llm` service, the catalog is read once at the start and again after each
 * change of that service's settings; without the service it shows loading. Readings may overlap,
 * and the last one started wins.
 */
import type {} from '@kestrove-ai/kvr-llm'
import type { Context } from '@kestrove-ai/ravlin'

/** The models that the user can choose: all that the host offers, also those that the user has set up. */
export interface CatalogSnapshot {
  status: 'loading' | 'ready' | 'empty' | 'error'
  groups: CatalogGroup[]
  /** Whose models are missing, and why. */
  warning?: string
}

export interface CatalogGroup {
  provider: string
  name: string
  models: { id: string; name: string }[]
}

export interface ModelCatalog {
  /** The same object until something changes. */
  catalogSnapshot(): CatalogSnapshot
  subscribeCatalogChanges(listener: () => void): () => void
}

const LOADING: CatalogSnapshot = Object.freeze({ status: 'loading', groups: [] })

export function modelCatalog(ctx: Context): ModelCatalog {
  const listeners = new Set<() => void>()
  let snapshot = LOADING
  let newest = 0
  const show = async (reading: CatalogSnapshot | Promise<CatalogSnapshot>) => {
    newest += 1
    const mine = newest
    const next = await reading
    // A newer reading has begun meanwhile: if the first ends after the second has started, `mine`
    // is 1 and `newest` 2, so its result is dropped.
    if (mine !== newest) return
    snapshot = next
    for (const listener of [...listeners]) listener()
  }
  ctx.inject(['llm'], (scope) => {
    // Runs when the service goes away. It counts as a reading too, so one still under way can't
    // bring the old groups back.
    scope.effect(() => () => show(LOADING))
    scope.on('settings/document-updated', (ns) => (ns === 'llm' ? show(readCatalog(scope)) : undefined))
    void show(readCatalog(scope))
  })
  return {
    catalogSnapshot: () => snapshot,
    subscribeCatalogChanges(listener) {
      // A wrapper for each subscription, so a function subscribed twice is called twice and each
      // stop removes just its own.
      const hear = () => listener()
      listeners.add(hear)
      return () => void listeners.delete(hear)
    },
  }
}

async function readCatalog({ llm }: Context): Promise<CatalogSnapshot> {
  const problems: string[] = []
  const groups = await Promise.all(
    llm.providers().map(async (provider) => {
      const { id, name } = provider
      // Caught for each provider, since one rejection would otherwise fail the whole
      // `Promise.all`.
      const found = await provider.models().catch((error: Error) => {
        problems.push(`${name}: ${error.message}`)
        return []
      })
      return { provider: id, name, models: found.map((model) => ({ id: model.id, name: model.name })) }
    }),
  )
  const offered = groups.filter(({ models }) => models.length)
  const status = offered.length ? 'ready' : problems.length ? 'error' : 'empty'
  return { status, groups: offered, ...(problems.length && { warning: problems.join('\n') }) }
}
