import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'

/** The language model that describes what is saved. Nothing can be saved without one. */
export interface SiteModel {
  isMissing(): boolean
  /** Leads to where one is set up. */
  setUp(): void
}

export function siteModel(ctx: PageContext): SiteModel {
  let isMissing = false
  ctx.inject(['remote.models'], (scope) => {
    const hear = ({ hint }: { hint?: unknown }) => {
      isMissing = Boolean(hint)
    }
    scope.effect(() => scope.remote.$watch('models', 'catalog', [], hear), 'velquarin-ui: models for sites')
  })
  return { isMissing: () => isMissing, setUp: () => ctx.get('uiSettings')?.open('model') }
}
