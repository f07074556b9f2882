import { ASTRO_VISUAL_EDITOR_REPO_ROUTE } from 'kvr-plugin-astro-visual-editor'
import {
  type SiteProjectSettings,
  VELQUARIN_LOCAL_SITES_ROUTE,
  VELQUARIN_SITE_GIT_ROUTE,
} from 'kvr-plugin-velquarin-provider/contracts'
import { askHost, HostRefusal } from '../pages/ask-host.ts'

export interface LocalSite {
  id: string
  name: string
  root: string
  url: string
  runtime: {
    status: 'stopped' | 'starting' | 'running' | 'stopping' | 'failed' | 'external-running'
    managed: boolean
    message?: string
  }
  /** Of a site that is linked to a cloud site. */
  git?: {
    remoteUrl: string
    branch: string
    access: 'unlinked' | 'current' | 'other-owner'
    owner?: { siteId: string }
  }
  /** False when its folder is gone. */
  directoryExists?: boolean
  /** What can be done about packages whose exchange was interrupted. */
  recovery?: 'restore' | 'clear'
}

export interface CloudSite {
  siteId: string
  name: string
  provider: string
  repoUrl: string
  repoName?: string
  branch?: string
  /** How the latest builds stand, for visitors at home and abroad. */
  cnStatus?: string | null
  usStatus?: string | null
  /** Where these find it, once it is online. */
  cnPreviewUrl?: string | null
  usPreviewUrl?: string | null
}

/** Work on a project's packages that the user may confirm. */
export interface SetupOffer {
  token: string
  root: string
  projectName: string
  kind: 'install-project-dependencies' | 'install-visual-editor' | 'sync-project-dependencies'
  packageManager?: 'npm' | 'pnpm'
  /** It has its packages, and its own script is to make what it lacks. */
  runsScript?: true
  /** Why it can't be done here. */
  blockedReason?: string
}

/** A newer visual editor, and whether the user may have it. */
export interface EditorUpdate {
  installedVersion: string
  latestVersion: string
  /** `nextDeclaredSpec` only when the project's manifest has to be changed. */
  offer?: { token: string; nextDeclaredSpec?: string }
  blockedReason?: string
}

export interface NewSite {
  /** Stands for the folder in which the site gets its own. */
  token: string
  name: string
  settings: SiteProjectSettings
}

/** What came of a wish, by its `status`, with what belongs to that. */
export interface SiteAnswer {
  status: string
  /** In the host's words. */
  message?: string
  sites?: LocalSite[]
  site?: LocalSite
  /** Why a project can't be a site. */
  issues?: string[]
  setup?: SetupOffer
  update?: EditorUpdate
  /** How far an entry or the creation of a site is. */
  state?: 'blocked' | 'setup' | 'update' | 'ready'
  stage?: string
  root?: string
  token?: string
  directory?: string
  retryable?: boolean
  reason?: 'cancelled'
  /** Whether a pull has brought anything. */
  changed?: boolean
  configurationRequired?: boolean
  /** Of an editor that was updated. */
  installedVersion?: string
}

/** Newest first. */
export async function listLocalSites(signal?: AbortSignal): Promise<LocalSite[]> {
  const { sites } = await askHost<{ sites: LocalSite[] }>(VELQUARIN_LOCAL_SITES_ROUTE, { signal })
  return sites
}

/** `start`, `stop`, `open`, `remove`, `add` and the like, each with its own further keys. */
export function askLocalSites(wish: { action: string; [more: string]: unknown }): Promise<SiteAnswer> {
  return askHost(VELQUARIN_LOCAL_SITES_ROUTE, { body: wish })
}

/** Those of the organisation that was signed in to. */
export async function listCloudSites(signal?: AbortSignal): Promise<CloudSite[]> {
  const { sites } = accepted(await askHost<CloudAnswer<{ sites: CloudSite[] }>>(VELQUARIN_SITE_GIT_ROUTE, { signal }))
  return sites
}

/** `link`, `maintain` and the like. */
export function askSiteGit(wish: { action: string; [more: string]: unknown }): Promise<CloudAnswer<SiteAnswer>> {
  return askHost(VELQUARIN_SITE_GIT_ROUTE, { body: wish })
}

export type CloudAnswer<T> = T | CloudRefusal

interface CloudRefusal {
  status: 'error'
  code?: string
  message: string
  /** Another sign-in to the repository may help. */
  canRetryAuthentication?: true
  /** Of a copy that has to be merged with the cloud first. */
  integrationRoot?: string
}

/** A refusal of the cloud comes like any other answer. */
export function accepted<T extends object>(answer: CloudAnswer<T>): T {
  if ('message' in answer && answer.status === 'error')
    throw new HostRefusal(answer.message, answer.code === 'unauthorized')
  return answer as T
}

interface Failed {
  status: 'failed'
  message: string
  /** The repository waits for the user's decision. */
  isUntrusted?: true
}

/** `save`, `publish` and the like: what is done with a site's repository. Fails in the host's words. */
export async function askRepository<Answer extends object>(
  wish: object,
  route = ASTRO_VISUAL_EDITOR_REPO_ROUTE,
): Promise<Answer> {
  const answer = await askHost<Answer | Failed>(route, { body: wish })
  if (!('status' in answer) || answer.status !== 'failed') return answer as Answer
  const { message, isUntrusted } = answer as Failed
  throw Object.assign(new HostRefusal(message), { isUntrusted })
}
