import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { testCloud, testGitRuntime } from '../git/test-git.ts'
import type { LocalSite, LocalSiteGitLink, LocalSiteGitRuntime } from '../local-site.ts'
import { siteId } from '../project-paths.ts'
import { SiteOwnership } from '../site-ownership.ts'
import { LocalSitesService } from './local-sites.ts'
import type { LocalSitesState } from './local-sites-state.ts'

export const MEI = { accountId: 'mei', tenantId: 'acme' }

/** The sites of somebody who is signed in, and may be another one at any time. */
export function testSites(runtime: LocalSiteGitRuntime, cloudSites: CloudSite[]) {
  const home = testFolder()
  const file = path.join(home, 'local-sites.json')
  const account: { current?: typeof MEI } = { current: MEI }
  const ownership = new SiteOwnership(
    () => {
      const { current } = account
      return current && { ...current, isCurrent: () => account.current === current }
    },
    async () => cloudSites,
  )
  const none = undefined
  const service = new LocalSitesService(file, fetch, none, none, runtime, none, none, none, ownership)
  const { state } = service as unknown as { state: LocalSitesState }
  const rows = (): LocalSite[] => JSON.parse(readFileSync(file, 'utf8')).sites
  const register = (...sites: { root: string; git?: LocalSiteGitLink }[]) => {
    const known = { url: 'http://127.0.0.1:4321/', port: 4321, addedAt: '2026-01-01T00:00:00.000Z' }
    const written = sites.map((site) => ({ id: siteId(site.root), name: 'site', ...known, ...site }))
    writeFiles(home, { 'local-sites.json': { version: 1, sites: written } })
  }
  return { home, account, ownership, service, state, rows, register }
}

/** One linked copy of a repository on this machine, and another computer's. */
export async function testLinkedSite() {
  const runtime = await testGitRuntime()
  const { remoteUrl, copy } = testCloud()
  const cloudSite: CloudSite = {
    ...{ siteId: 'shop', id: 'repository', name: 'Shop' },
    ...{ provider: 'gitea', repoUrl: remoteUrl, branch: 'main' },
  }
  const cloudSites = [cloudSite]
  const sites = testSites(runtime, cloudSites)
  const [mine, theirs] = [copy(), copy()]
  const publishTheirs = (files: Record<string, string>) => {
    const commit = theirs.commit(files)
    theirs.git('push', '--quiet')
    return commit
  }
  const owner = { ...MEI, siteId: cloudSite.siteId }
  const link: LocalSiteGitLink = { remoteUrl, branch: 'main', provider: 'gitea', owner }
  sites.register({ root: mine.root, git: link })
  return { ...sites, ...mine, runtime, remoteUrl, copy, cloudSite, cloudSites, link, publishTheirs }
}
