import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'

/** One site on this machine, as it is remembered. */
export interface LocalSite {
  id: string
  name: string
  root: string
  url: string
  port: number
  addedAt: string
  /** Only of a site that is linked to a repository in the cloud. */
  git?: LocalSiteGitLink
}

export interface LocalSiteGitLink {
  remoteUrl: string
  branch: string
  provider: SiteGitProvider
  owner?: SiteOwner
  /** In milliseconds since the epoch. */
  lastFetchAt?: number
}

export type SiteGitProvider = 'gitcode' | 'codeup' | 'gitea'

/** The account, organisation and cloud site that a copy belongs to. */
export interface SiteOwner {
  accountId: string
  tenantId: string
  siteId: string
}

/** Who is signed in, as JSON text of the organisation's id and the user's id or phone number. */
export type SiteOwnerKey = string

/** What a site's process is doing. */
export interface LocalSiteRuntime {
  status: 'stopped' | 'starting' | 'running' | 'stopping' | 'failed' | 'external-running'
  /** Whether this application has started it, and may end it. */
  managed: boolean
  port?: number
  url?: string
  message?: string
}

/** With what Git runs for sites. */
export interface LocalSiteGitRuntime {
  subprocess: Pick<SubprocessService, 'spawn'>
  bootstrap: { gitExecutable: string; pathDirs: readonly string[] }
  traceLogFile?: string
  /** Without it, repositories only get to say what is harmless. */
  consent?: RepositoryConsent
}

/** The user's word on what repositories bring along. `settings` are texts such as "filter.x.clean = ./clean.sh". */
export interface RepositoryConsent {
  has(folder: string, settings: readonly string[]): Promise<boolean>
  /** Whether the user agrees now. A yes holds for exactly these. */
  ask(folder: string, settings: readonly string[]): Promise<boolean>
  /** For settings that are the user's own. */
  give(folder: string, settings: readonly string[]): Promise<void>
}
