import { hash } from 'node:crypto'
import { readdir, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { syncFolderSync } from 'durable-files'
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { z } from 'zod'
import { replacePrivateFile } from '../../common/private-file.ts'
import { parseJson } from '../../common/records.ts'
import { readTextIfPresent } from '../../common/regular-file.ts'
import { folderIdentity, isPresent } from '../git/folder-identity.ts'
import { refuse } from '../git/refuse.ts'
import { sameLocalSiteProjectRoot } from '../paths.ts'

const status = z.string().nullish()
const Repository: z.ZodType<CloudSite> = z.object({
  siteId: z.string(),
  id: z.string(),
  name: z.string(),
  provider: z.string(),
  repoUrl: z.string(),
  repoName: z.string().optional(),
  branch: z.string().optional(),
  cnStatus: status,
  usStatus: status,
  cnPreviewUrl: status,
  usPreviewUrl: status,
})

const Receipt = z.object({
  /** As a real path. */
  root: z.string(),
  /** Of the folder, from when its way into the cloud began. */
  rootIdentity: z.string(),
  name: z.string(),
  description: z.string(),
  /** "creating" while nobody knows whether there is a repository. "saved" was written by earlier versions. */
  phase: z.enum(['creating', 'repository', 'saved']).transform((phase) => (phase === 'saved' ? 'repository' : phase)),
  /** The organisation that the repository is created in, as a hash. */
  creationScope: z.string().optional(),
  /** In milliseconds since the epoch. */
  creationStartedAt: z.number().optional(),
  /** Ids of the sites that were there before. */
  before: z.array(z.string()).optional(),
  repository: Repository.optional(),
  /** The account on the code platform that becomes a member. */
  username: z.string().optional(),
  /** Whether it was invited. */
  requested: z.boolean().optional(),
  /** An upload has begun whose end nobody was told. */
  uploading: z.boolean().optional(),
  // How far it has come.
  gitIdentity: z.string().optional(),
  adoptedGit: z.boolean().optional(),
  initializingGit: z.boolean().optional(),
  baseSha: z.string().optional(),
  commitSha: z.string().optional(),
  bootstrapFiles: z.array(z.string()).optional(),
})

/** How far a project has come on its way into the cloud. */
export type SiteCloudSetupReceipt = z.output<typeof Receipt>

const Stored = Receipt.extend({ tenantId: z.string().optional() }).transform(({ tenantId, ...receipt }) => {
  if (receipt.repository) return withoutCreation(receipt)
  const isOlder = receipt.phase === 'creating' && !receipt.creationScope && tenantId !== undefined
  return isOlder ? { ...receipt, creationScope: hash('sha256', tenantId) } : receipt
})

/** One file for each project. They outlast the application, so that no project ever gets a second repository. */
export class SiteCloudReceipts {
  readonly #directory: string

  constructor(directory: string) {
    this.#directory = directory
  }

  key(root: string, platform = process.platform): string {
    return hash('sha256', platform === 'win32' ? root.toLowerCase() : root)
  }

  /**
   * Makes way for a site that was added after another one had begun in its place, and answers whether it had to. What is
   * known of that one waits for its folder, which has another name by now.
   */
  async makeWay(root: string, addedAt: string): Promise<boolean> {
    const file = this.#file(root)
    const written = await stat(file).catch(() => undefined)
    if (!written || written.mtimeMs >= Date.parse(addedAt)) return false
    const { data: receipt } = Stored.safeParse(parseJson((await readTextIfPresent(file)) ?? ''))
    if (!receipt || receipt.rootIdentity === (await folderIdentity(root))) return false
    await rename(file, this.#file(receipt.rootIdentity))
    return true
  }

  async read(root: string): Promise<SiteCloudSetupReceipt | undefined> {
    const receipt = await this.#find(root)
    if (receipt && receipt.rootIdentity !== (await folderIdentity(root))) refuse('项目目录已被替换，请重新检查。')
    return receipt
  }

  /**
   * Takes the folder that is there now for the project's own, as its user says that it is: a backup was restored, for one.
   * `hasCommit` says whether its repository has that commit. Without it, the upload begins anew.
   */
  async renew(root: string, hasCommit: (commitSha: string) => Promise<boolean>): Promise<void> {
    const receipt = await this.#find(root)
    if (!receipt) return
    const { gitIdentity, adoptedGit, initializingGit, baseSha, commitSha, bootstrapFiles, ...others } = receipt
    const gitDir = path.join(root, '.git')
    const isWhole = (await isPresent(gitDir)) && (!commitSha || (await hasCommit(commitSha)))
    const progress = { adoptedGit, initializingGit, baseSha, commitSha, bootstrapFiles }
    await this.persist({
      ...others,
      ...(isWhole && { ...progress, gitIdentity: gitIdentity && (await folderIdentity(gitDir)) }),
      rootIdentity: await folderIdentity(root),
    })
  }

  async persist(receipt: SiteCloudSetupReceipt): Promise<void> {
    await replacePrivateFile(this.#file(receipt.root), `${JSON.stringify(receipt)}\n`)
  }

  async discard(root: string): Promise<void> {
    const file = this.#file(root)
    if ((await readTextIfPresent(file)) === undefined) return
    await rm(file, { force: true })
    // Were it to come back after a loss of power, the project would wait for a repository that was never made.
    syncFolderSync(this.#directory)
  }

  async #find(root: string): Promise<SiteCloudSetupReceipt | undefined> {
    const text = (await readTextIfPresent(this.#file(root))) ?? (await this.#takeAlong(root))
    if (text === undefined) return undefined
    const { data: receipt } = Stored.safeParse(parseJson(text))
    if (!receipt || !sameLocalSiteProjectRoot(receipt.root, root)) refuse('保存进度中的项目目录不匹配，请重新检查。')
    const { phase, repository, initializingGit, gitIdentity, commitSha } = receipt
    const hasBegun = phase === 'creating' || repository || initializingGit || gitIdentity || commitSha
    return hasBegun ? { ...receipt, root } : undefined
  }

  /** What was written of the folder before it got another name. */
  async #takeAlong(root: string): Promise<string | undefined> {
    for (const name of await readdir(this.#directory).catch(() => [])) {
      const former = path.join(this.#directory, name)
      const { data: receipt } = Stored.safeParse(parseJson((await readTextIfPresent(former)) ?? ''))
      if (receipt?.rootIdentity !== (await folderIdentity(root).catch(() => ''))) continue
      await this.persist({ ...receipt, root })
      await rm(former, { force: true })
      return await readTextIfPresent(this.#file(root))
    }
    return undefined
  }

  #file(root: string): string {
    return path.join(this.#directory, `${this.key(root)}.json`)
  }
}

/** What is only needed until a repository is known. */
export function withoutCreation(receipt: SiteCloudSetupReceipt): SiteCloudSetupReceipt {
  const { before: _before, creationScope: _scope, creationStartedAt: _startedAt, ...others } = receipt
  return { ...others, phase: 'repository' }
}
