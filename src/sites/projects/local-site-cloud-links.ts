import type { LocalSiteView } from './local-site-view.ts'
import type { LocalSitesState } from './local-sites-state.ts'

/** Links a copy that is there already, as the user has asked for. */
export async function linkCloudSite(
  _state: LocalSitesState,
  _root: string,
  _cloudSiteId: string,
): Promise<LocalSiteView> {
  throw new Error('links of sites are not built yet')
}

/** Links older copies where there is no doubt. */
export async function autoLinkLegacySites(_state: LocalSitesState): Promise<void> {
  throw new Error('links of sites are not built yet')
}
