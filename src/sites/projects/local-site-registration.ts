import type { LocalSiteIssue } from './local-site-inspection.ts'
import type { SiteSetupOffer } from './local-site-setup.ts'
import type { LocalSiteView } from './local-site-view.ts'
import type { LocalSitesState } from './local-sites-state.ts'

export interface LocalSiteAddition {
  issues: LocalSiteIssue[]
  /** Only without issues. */
  site?: LocalSiteView
  /** How the issues can be mended. */
  setup?: SiteSetupOffer
}

export async function addSite(_state: LocalSitesState, _root: string): Promise<LocalSiteAddition> {
  throw new Error('the registration of sites is not built yet')
}

/** Forgets the site, with its files left alone, and answers the others. */
export async function removeSite(_state: LocalSitesState, _id: string): Promise<LocalSiteView[]> {
  throw new Error('the registration of sites is not built yet')
}

/** The same for whoever may do so although something holds the site, as its folder is gone. */
export async function removeOwned(
  _state: LocalSitesState,
  _id: string,
  _reason: 'local-registration' | 'missing-clone',
): Promise<LocalSiteView[]> {
  throw new Error('the registration of sites is not built yet')
}
