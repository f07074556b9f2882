import type { LocalSite } from '../local-site.ts'
import type { LocalSitesState } from './local-sites-state.ts'

/** Every row that can be read, in the order of the file. Never fails, so it is no ground to write on. */
export async function readPersistedSites(_state: LocalSitesState): Promise<LocalSite[]> {
  throw new Error('the registry of sites is not built yet')
}

/**
 * Changes the registry after all changes that were asked for before. `change` is given the rows, and replaces them by
 * `write`; without that, the file stays as it is.
 */
export async function mutateRegistry<Result>(
  _state: LocalSitesState,
  _change: (sites: LocalSite[], write: (sites: LocalSite[]) => Promise<void>) => Promise<Result>,
): Promise<Result> {
  throw new Error('the registry of sites is not built yet')
}

/** Registers a site, or refreshes it, and answers its row. `authorize` may still refuse right before the write. */
export async function persist(
  _state: LocalSitesState,
  _candidate: LocalSite,
  _authorize?: () => void,
): Promise<LocalSite> {
  throw new Error('the registry of sites is not built yet')
}
