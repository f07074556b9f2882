import type { LocalSite } from '../local-site.ts'
import type { LocalSitesState } from './local-sites-state.ts'

/** For a server that should be running, whose first page may take long. */
export const SITE_PAGE_PROBE_TIMEOUT_MS = 30_000

export interface LocalSiteProbeResult {
  status: 'open' | 'plugin-inactive' | 'not-running'
  /** As it was found. */
  site: LocalSite
  /** With which it was looked for. */
  runId: string | undefined
}

/** The ports on which a site may be found, in the order in which they are tried. */
export function probePorts(_preferredPort: number, _observedPort?: number): number[] {
  throw new Error('probes of sites are not built yet')
}

/**
 * Looks for a page of this very project with the visual editor. A page without the editor counts only on
 * `pluginInactivePorts`. Without a run id it is that of our own server, if there is one. With a signal the server is
 * known to be ours, so an answer that will never be the right one throws `LocalSiteReadinessError`.
 */
export async function probeSite(
  _state: LocalSitesState,
  _site: LocalSite,
  _ports: readonly number[],
  _pluginInactivePorts: readonly number[],
  _timeoutMs?: number,
  _runId?: string,
  _signal?: AbortSignal,
): Promise<LocalSiteProbeResult> {
  throw new Error('probes of sites are not built yet')
}
