/*
 * Sets up what tests of cloned and linked sites need: a service over a folder of its own, an
 * account that can change, and repositories to clone from and push to. testSites is the base of
 * the other two. testCloning adds a repository behind a login and a ready clone request,
 * testLinkedSite two copies of one repository, the first of them registered. The service, `rows`
 * and `register` share the file `local-sites.json`.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { runLocalSiteGit } from '../git/runner.ts'
import { lendLogin, testCloud, testCloudSite, testCopy, testGitRuntime } from '../git/test-git.ts'
import { siteId } from '../paths.ts'
import { SiteOwnership } from '../sign-in.ts'
import type { LocalSite, LocalSiteGitLink, LocalSiteGitRuntime } from '../site.ts'
import type { LocalSiteCloneOptions, LocalSiteCloneRequest } from './copies/clone.ts'
import { LocalSitesService } from './local-sites.ts'

type Spec = Parameters<LocalSiteGitRuntime['subprocess']['spawn']>[0]

export const MEI = { accountId: 'mei', tenantId: 'acme' }

/** The sites of somebody who is signed in, and may be another one at any time. */
export function testSites(runtime: LocalSiteGitRuntime, cloudSites: CloudSite[], isSaving?: (root: string) => boolean) {
  const home = testFolder()
  const file = path.join(home, 'local-sites.json')
  const account: { current?: typeof MEI } = { current: MEI }
  const ownership = new SiteOwnership(
    () => {
      const { current } = account
      // Compared by identity: an owner handed out earlier stops being current as soon as `current`
      // is set to another object, even one with the same ids.
      return current && { ...current, isCurrent: () => account.current === current }
    },
    async () => cloudSites,
  )
  const none = undefined
  const service = new LocalSitesService(file, fetch, none, none, runtime, none, none, isSaving, ownership)
  // Read from the disk at each call, so it shows what was really written. It throws while there is
  // no file yet.
  const rows = (): LocalSite[] => JSON.parse(readFileSync(file, 'utf8')).sites
  // Writes the whole list anew, so sites from an earlier call are gone unless they are passed
  // again.
  const register = (...sites: { root: string; git?: LocalSiteGitLink }[]) => {
    const known = { url: 'http://127.0.0.1:4321/', port: 4321, addedAt: '2026-01-01T00:00:00.000Z' }
    const written = sites.map((site) => ({ id: siteId(site.root), name: 'site', ...known, ...site }))
    writeFiles(home, { 'local-sites.json': { version: 1, sites: written } })
  }
  return { home, account, ownership, service, rows, register }
}

/** Somebody's sites, with one in the cloud that is reached over https. `onClone` hears of every clone that has begun. */
export async function testCloning(isSaving?: (root: string) => boolean) {
  const { bootstrap, subprocess } = await testGitRuntime()
  // An object, so that a test can put in its own `onClone` after the runtime has been built.
  const heard = { onClone: (_spec: Spec) => {} }
  const spawn = (spec: Spec) => {
    // Spawned first, so the clone is already running when `onClone` hears of it.
    const handle = subprocess.spawn(spec)
    if (spec.argv.includes('clone')) heard.onClone(spec)
    return handle
  }
  const runtime = { bootstrap, subprocess: { spawn } }
  const { site, login, join, signOut } = await testCloudSite()
  lendLogin(runtime, login)
  const sites = testSites(runtime, [site], isSaving)
  const { repoUrl: remoteUrl, branch = '' } = site
  const request = { siteSlug: 'my-site', name: '我的站点', remoteUrl, branch, provider: 'gitcode' as const }
  /** What somebody else brings into the cloud. */
  const publish = async (files: Record<string, unknown>) => {
    // A new folder each time, so that it can publish more than once.
    const root = path.join(testFolder(), 'other')
    // The login becomes part of the address, so Git needs no other way to ask for it.
    const address = Object.assign(new URL(remoteUrl), login).href
    // The server is in this process, which must not wait for Git.
    const git = (...args: string[]) => runLocalSiteGit({ bootstrap, subprocess }, args, path.dirname(root))
    await git('clone', address, root)
    writeFiles(root, files)
    testCopy(root).commit()
    await git('-C', root, 'push')
  }
  const clone = (changes: Partial<LocalSiteCloneRequest> = {}, options?: LocalSiteCloneOptions) =>
    sites.service.clone({ ...request, ...changes }, options)
  return { ...sites, runtime, heard, site, login, request, join, signOut, publish, clone }
}

/** One linked copy of a repository on this machine, and another computer's. */
export async function testLinkedSite() {
  const runtime = await testGitRuntime()
  const { remoteUrl, copy } = testCloud()
  const cloudSite: CloudSite = {
    siteId: 'shop',
    id: 'repository',
    name: 'Shop',
    provider: 'gitea',
    repoUrl: remoteUrl,
    branch: 'main',
  }
  const cloudSites = [cloudSite]
  // The same array goes to the caller, so a test that changes it changes what the cloud answers
  // next.
  const sites = testSites(runtime, cloudSites)
  const mine = copy()
  const theirs = copy()
  // Pushes from the other copy only. The registered one knows nothing of the commit until it
  // fetches.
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
