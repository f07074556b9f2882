import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isAbsent } from '../../common/regular-file.ts'
import { readEditorUpdateRecovery } from '../editor/install.ts'
import type { SiteOwnershipScope } from '../sign-in.ts'
import type { LocalSite, LocalSiteGitLink, LocalSiteRuntime } from '../site.ts'
import type { LocalSitesState } from './local-sites-state.ts'
import { probeSite, recordProbe } from './probe.ts'
import { readPersistedSites, validPort } from './registry.ts'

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

export async function listSites(state: LocalSitesState, { id }: { id?: string } = {}): Promise<LocalSiteView[]> {
  const sites = (await readPersistedSites(state)).filter((site) => id === undefined || site.id === id)
  await Promise.all(sites.map((site) => recheckExternalServer(state, site)))
  return await Promise.all(sites.map((site) => withFolderFacts(state, site)))
}

export function decorate(state: LocalSitesState, { git, ...site }: LocalSite): LocalSiteView {
  const runtime = state.processManager()?.snapshot(site.id) ?? { status: 'stopped', managed: false }
  if (!git) return { ...site, runtime }
  const check = git.owner ? undefined : state.legacyLinkChecks.get(site.id)
  const linkCheck = check && isScopeCurrent(check.scope) && (check.checking ? 'checking' : 'confirmation-required')
  const access = state.ownership.access({ ...site, git })
  return { ...site, git: { ...git, access, ...(linkCheck && { linkCheck }) }, runtime }
}

export function isScopeCurrent({ session, signal }: SiteOwnershipScope): boolean {
  return !signal.aborted && session.isCurrent()
}

/** A server that somebody else has started also ends without a word. */
async function recheckExternalServer(state: LocalSitesState, site: LocalSite): Promise<void> {
  const { status, port } = state.processManager()?.snapshot(site.id) ?? {}
  if (status !== 'external-running' || port === undefined || !validPort(port)) return
  const isCurrent = state.beginProbe(site.id)
  const found = await probeSite(state, site, [port], [port])
  if (isCurrent()) recordProbe(state, found)
}

async function withFolderFacts(state: LocalSitesState, site: LocalSite): Promise<LocalSiteView> {
  const { root } = site
  const [hasRepository, recovery, directoryExists] = await Promise.all([
    !site.git && isPresent(path.join(root, '.git')),
    readEditorUpdateRecovery(root),
    isFolder(root),
  ])
  const view = { ...decorate(state, site), ...(hasRepository && { gitDetected: true as const }) }
  if (!recovery || state.editorUpdater.busy(root)) return directoryExists ? view : { ...view, directoryExists }
  const { blockedReason, backupDirectory } = recovery
  const message = backupDirectory ? `${blockedReason} 备份目录：${backupDirectory}` : blockedReason
  return { ...view, runtime: { status: 'failed', managed: false, message } }
}

async function isPresent(file: string): Promise<boolean> {
  const found = await stat(file).catch(() => undefined)
  return !!found && (found.isDirectory() || found.isFile())
}

/** True also when that can't be said now. */
async function isFolder(root: string): Promise<boolean> {
  try {
    return (await stat(root)).isDirectory()
  } catch (error) {
    return !isAbsent(error)
  }
}
