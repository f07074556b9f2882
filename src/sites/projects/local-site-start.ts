import type { SiteOwnerKey } from '../local-site.ts'
import type { SiteEditorUpdateHost } from '../runtime/site-editor-updater.ts'
import type { LocalSiteProbeResult } from './local-site-probe.ts'
import type { LocalSiteView } from './local-site-view.ts'
import type { LocalSitesState } from './local-sites-state.ts'

/** Looks for the site's server. Nothing for a site that is not registered. */
export async function openSite(
  _state: LocalSitesState,
  _id: string,
): Promise<{ status: LocalSiteProbeResult['status']; site: LocalSiteView } | undefined> {
  throw new Error('opening of sites is not built yet')
}

/** False when there is no such site. */
export async function startSite(
  _state: LocalSitesState,
  _id: string,
  _owner: SiteOwnerKey | undefined,
): Promise<boolean> {
  throw new Error('starting of sites is not built yet')
}

export async function restartSite(
  _state: LocalSitesState,
  _id: string,
  _owner: SiteOwnerKey | undefined,
): Promise<boolean> {
  throw new Error('restarting of sites is not built yet')
}

/** Whether there was a server of ours to stop. Nothing for a site that is not registered. */
export async function stopSite(_state: LocalSitesState, _id: string): Promise<boolean | undefined> {
  throw new Error('stopping of sites is not built yet')
}

/** What editor updates do to sites. It is made together with the state, so it may only use that later. */
export function editorUpdateHost(_state: LocalSitesState): SiteEditorUpdateHost {
  const fail = () => {
    throw new Error('editor updates of sites are not built yet')
  }
  return { site: fail, reserve: fail, stop: fail, start: fail, snapshot: fail, run: fail }
}
