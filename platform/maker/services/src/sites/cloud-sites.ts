import { randomBytes } from 'node:crypto'
import { Refusal } from '../server.ts'
import type { Store } from '../store.ts'
import { type Build, type BuildStatus, type BuildTarget, newBuild, statusOf } from './builds.ts'
import type { GitServer } from './git-server.ts'

const TABLE = 'sites'

export interface Site {
  siteId: string
  /** Of its repository. */
  id: string
  tenantId: string
  name: string
  repoName: string
  branch: string
  provider: 'gitcode' | 'codeup' | 'gitea'
  /** Names of the accounts that may use the repository. */
  members: string[]
  /** Names of those who may become members, by invitation. */
  invited: Record<string, string>
  builds: Build[]
}

export type SiteChoice = Pick<Site, 'repoName' | 'name' | 'provider'>

/** The sites of all organisations, each with its repository. */
export class CloudSites {
  readonly #store: Store
  readonly #git: GitServer
  readonly #sites: Site[]

  constructor(store: Store, git: GitServer) {
    this.#store = store
    this.#git = git
    this.#sites = store.table(TABLE, () => [])
    // Nobody goes on with a build in which the services have ended.
    for (const build of this.#sites.flatMap(({ builds }) => builds)) {
      if (build.decided === 'BUILDING') build.decided = 'ABORTED'
    }
  }

  of(tenantId: string): Site[] {
    return this.#sites.filter((site) => site.tenantId === tenantId)
  }

  /** By the id of the site or of its repository. */
  find(tenantId: string, id: string): Site {
    const found = this.of(tenantId).find((site) => site.siteId === id || site.id === id)
    if (!found) throw new Refusal(404, '站点或仓库不存在，请刷新列表后重试。')
    return found
  }

  byRepository(repository: string): Site | undefined {
    return this.#sites.find((site) => repositoryOf(site) === repository)
  }

  async create(tenantId: string, choice: SiteChoice): Promise<Site> {
    if (!/^[a-z]+(?:-[a-z]+)*$/.test(choice.repoName) || choice.repoName.length > 100) {
      throw new Refusal(422, '仓库名仅支持小写字母和中间连字符，最多 100 字符。')
    }
    const site = {
      siteId: newId(),
      id: newId(),
      tenantId,
      ...choice,
      branch: 'master',
      members: [],
      invited: {},
      builds: [],
    }
    if (this.byRepository(repositoryOf(site))) throw new Refusal(409, '当前企业已有同名仓库，请修改仓库名称。')
    // At once, so that nobody else takes the name meanwhile.
    this.#sites.push(site)
    try {
      await this.#git.create(repositoryOf(site), site.branch, `# ${site.name}\n`)
    } catch (cause) {
      this.#sites.splice(this.#sites.indexOf(site), 1)
      this.#git.remove(repositoryOf(site))
      throw cause
    }
    this.#store.save(TABLE)
    return site
  }

  /** Answers the id of the invitation; nothing for who is a member already. */
  invite(site: Site, username: string): string | undefined {
    if (site.members.includes(username)) return undefined
    const id = newId()
    site.invited[id] = username
    this.#store.save(TABLE)
    return id
  }

  accept(invitation: string): Site {
    const site = this.#sites.find(({ invited }) => Object.hasOwn(invited, invitation))
    if (!site) throw new Refusal(404, '邀请不存在或已接受。')
    site.members = [...new Set([...site.members, site.invited[invitation]!])]
    delete site.invited[invitation]
    this.#store.save(TABLE)
    return site
  }

  async build(site: Site, target: BuildTarget, commit: string): Promise<Build> {
    if (!(await this.#git.hasCommit(repositoryOf(site), commit))) {
      throw new Refusal(422, '云端仓库没有这个提交，请先保存云端。')
    }
    const build = newBuild(site.builds, target, commit)
    site.builds.push(build)
    this.#store.save(TABLE)
    return build
  }

  /** The name by which visitors reach a site. Two organisations may have chosen the same one. */
  hostOf({ repoName, siteId }: Site): string {
    const first = this.#sites.find((site) => site.repoName === repoName)
    return first?.siteId === siteId ? repoName : `${repoName}-${siteId.slice(0, 4)}`
  }

  byHost(host: string): Site | undefined {
    return this.#sites.find((site) => this.hostOf(site) === host)
  }

  /** From now on the build answers this. */
  decide(buildId: string, status: BuildStatus): void {
    const build = this.#sites.flatMap(({ builds }) => builds).find(({ id }) => id === buildId)
    if (!build) throw new Refusal(404, '构建不存在。')
    build.decided = status
    this.#store.save(TABLE)
  }
}

/** The path of a site's repository on the Git server. */
export function repositoryOf({ tenantId, repoName }: Pick<Site, 'tenantId' | 'repoName'>): string {
  return `${tenantId}/${repoName}`
}

export function latestBuild({ builds }: Site, target: BuildTarget): Build | undefined {
  return builds.findLast((build) => build.target === target)
}

/** What visitors of an environment get. */
export function publishedBuild({ builds }: Site, target: BuildTarget): Build | undefined {
  return builds.findLast((build) => build.target === target && statusOf(build) === 'SUCCESS')
}

function newId(): string {
  return randomBytes(8).toString('hex')
}
