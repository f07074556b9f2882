import type { LocalSite, LocalSiteGitLink, LocalSiteRuntime } from '../local-site.ts'
import type { LocalSitesState } from './local-sites-state.ts'

/** A site as callers see it. */
export interface LocalSiteView extends LocalSite {
  runtime: LocalSiteRuntime
  git?: LocalSiteGitLink & {
    access: 'unlinked' | 'current' | 'other-owner'
    /** Whether the owner of an older copy is being looked for, or has to be told by the user. */
    linkCheck?: 'checking' | 'confirmation-required'
  }
  /** The project has a repository, but no link. */
  gitDetected?: true
  /** The folder is gone. */
  directoryExists?: false
}

export async function listSites(_state: LocalSitesState, _options: { id?: string } = {}): Promise<LocalSiteView[]> {
  throw new Error('the list of sites is not built yet')
}

export function decorate(_state: LocalSitesState, _site: LocalSite): LocalSiteView {
  throw new Error('the list of sites is not built yet')
}
