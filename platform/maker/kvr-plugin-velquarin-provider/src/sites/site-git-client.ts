import { z } from 'zod'
import { askForSites, type SiteFailure, type SiteIdentity, type SiteRequest } from './site-service.ts'

/** A site of the organisation, with its repository and what is published of it. */
export type CloudSite = z.infer<typeof CloudSite>
const CloudSite = z.object({
  siteId: z.string(),
  /** Of the repository. */
  id: z.string(),
  name: z.string(),
  /** "gitcode", "codeup", "gitea", or one that is newer than this. */
  provider: z.string(),
  repoUrl: z.string(),
  repoName: z.string().optional(),
  branch: z.string().optional(),
  cnStatus: z.string().nullish(),
  usStatus: z.string().nullish(),
  cnPreviewUrl: z.string().nullish(),
  usPreviewUrl: z.string().nullish(),
})

export type SiteBuildReceipt = z.infer<typeof SiteBuildReceipt>
const SiteBuildReceipt = z.object({
  buildRecordId: z.string().optional(),
  buildNumber: z.number().optional(),
  buildStatus: z.string().optional(),
  buildTime: z.string().optional(),
})

const RepositoryMembership = z.object({ userExists: z.boolean(), repositoryMember: z.boolean(), username: z.string() })

const Workbench = z.object({
  members: z.object({ enabled: z.boolean(), modules: z.array(z.string()) }),
  displayEmail: z.string(),
})

export class VelquarinSiteGitError extends Error implements SiteFailure {
  override name = 'VelquarinSiteGitError'
  readonly kind: SiteFailure['kind']
  readonly status: number | undefined
  readonly requestNotSent: boolean

  constructor({ message, kind, status, requestNotSent }: SiteFailure) {
    super(message)
    this.kind = kind
    this.status = status
    this.requestNotSent = requestNotSent
  }
}

/** What a person has begun for one account and organisation; it ends when they change. */
export interface SiteOperation {
  signal: AbortSignal
  assertCurrent(): void
}

export interface SiteGitClientOptions {
  identity(): SiteIdentity | undefined
  /** The one in which a call is made, if any. */
  operation?(): SiteOperation | undefined
}

/** The cloud sites of the organisation that is signed in. */
export class VelquarinSiteGitClient {
  readonly #options: SiteGitClientOptions

  constructor(options: SiteGitClientOptions) {
    this.#options = options
  }

  /** One that can't be read is left out. */
  async listSites(): Promise<CloudSite[]> {
    const sites = await this.#ask('sites', z.array(CloudSite.nullable().catch(null)))
    return sites.filter((site) => site !== null)
  }

  createRepository(name: string, description: string): Promise<CloudSite> {
    return this.#ask('sites', CloudSite, { body: { repoName: name, description } })
  }

  /** Sends the invitation, which the account's owner has to accept. */
  async joinRepository(repositoryId: string, username: string): Promise<void> {
    await this.#ask(`repositories/${encodeURIComponent(repositoryId)}/invitations`, z.unknown(), { body: { username } })
  }

  checkRepositoryMembership(
    repositoryId: string,
    username: string,
    signal?: AbortSignal,
  ): Promise<z.infer<typeof RepositoryMembership>> {
    const path = `repositories/${encodeURIComponent(repositoryId)}/members/${encodeURIComponent(username)}`
    return this.#ask(path, RepositoryMembership, { signal })
  }

  triggerBuild(siteId: string, commit: string, target: 'CN' | 'US'): Promise<SiteBuildReceipt> {
    return this.#ask(`sites/${encodeURIComponent(siteId)}/builds`, SiteBuildReceipt, { body: { commit, target } })
  }

  /** Which member features the organisation has switched on for its sites. */
  async publishMemberConfig(): Promise<{ enabled: boolean; modules: string[] }> {
    return (await this.#ask('workbench', Workbench)).members
  }

  /** Whether the sites can send mail: "ready", "missing", or what is wrong with it. */
  async publishDisplayEmail(): Promise<string> {
    return (await this.#ask('workbench', Workbench)).displayEmail
  }

  async #ask<S extends z.ZodType>(path: string, shape: S, request: SiteRequest = {}): Promise<z.output<S>> {
    const operation = this.#options.operation?.()
    operation?.assertCurrent()
    const signals = [operation?.signal, request.signal].filter((signal) => signal !== undefined)
    const limited = { ...request, signal: signals.length ? AbortSignal.any(signals) : undefined }
    const fail = (failure: SiteFailure) => new VelquarinSiteGitError(failure)
    const answer = await askForSites(path, shape, { ...limited, identity: this.#options.identity(), fail })
    operation?.assertCurrent()
    return answer
  }
}
