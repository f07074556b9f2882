import { readFile, realpath, stat, utimes, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { SiteNeedsIntegrationError } from '../errors.ts'
import { commitIn, lineOf } from './answers.ts'
import { makeChangeFolder, type SiteChangeFolder } from './change-folder.ts'
import { configFlag } from './config.ts'
import { NO_SUBMODULES } from './failures.ts'
import { folderIdentity, isPresent } from './folder-identity.ts'
import { refuse } from './refuse.ts'
import type { LocalSiteGitRunOptions } from './runner.ts'
import { assertNoSiteSaveRecovery } from './save-journal.ts'
import { gitPath, readGitDir } from './unfinished-operation.ts'
import { snapshotHash } from './worktree-snapshot.ts'

/** A linked site whose repository is changed, by somebody who may do so. */
export interface SiteSaveSubject {
  root: string
  branch: string
  remoteUrl: string
  signal: AbortSignal
  /** Git in the root. It fails where output is incomplete, and shows no window unless told to. */
  run: (args: string[], options?: SiteSaveRunOptions) => Promise<string>
  /** Fails when the site may no longer be saved. */
  assertLinked: () => Promise<void>
}

type SiteSaveRunOptions = Pick<
  LocalSiteGitRunOptions,
  'interactive' | 'indexFile' | 'stdin' | 'refTransaction' | 'diffExcerpt'
>

/** All that a save is about to commit, as it was at one moment. */
export interface SiteSaveSnapshot {
  head: string
  /** Of the whole work tree, new files included. */
  tree: string
  /** Of the index as the user has left it. */
  stagedTree: string
  indexHash: string
  config: string
  /** Empty when nothing has changed. */
  status: string
  /** The index that belongs to `tree`, in a private copy. */
  indexFile: string
  /** Another one as soon as any of the above has changed. */
  fingerprint: string
}

export const CHANGED = '保存期间仓库、暂存区或文件已变化。已停止本次保存，请核对改动后重试。'

/** Watches that the repository of a save stays the one it was, and reads it without touching the user's index. */
export class SiteSaveRepository {
  readonly subject: SiteSaveSubject
  readonly gitDir: string
  readonly indexPath: string
  /** For the copies of the index. Goes with the save, unless something has to be looked into. */
  readonly folder: SiteChangeFolder
  readonly #root: string
  readonly #identities: string[]
  #copies = 0

  private constructor(
    subject: SiteSaveSubject,
    places: { root: string; gitDir: string; indexPath: string; folder: SiteChangeFolder },
    identities: string[],
  ) {
    this.subject = subject
    this.gitDir = places.gitDir
    this.indexPath = places.indexPath
    this.folder = places.folder
    this.#root = places.root
    this.#identities = identities
  }

  static async open(subject: SiteSaveSubject): Promise<SiteSaveRepository> {
    await assertLinked(subject)
    const root = await realpath(subject.root)
    const gitDir = await readGitDir(subject.run)
    const identities = await Promise.all([root, gitDir].map(folderIdentity))
    const indexPath = await gitPath(root, subject.run, 'index')
    if (!indexPath) refuse(CHANGED)
    await assertNoSiteSaveRecovery(gitDir)
    const folder = await makeChangeFolder(gitDir)
    return new SiteSaveRepository(subject, { root, gitDir, indexPath, folder }, identities)
  }

  async assertLinked(): Promise<void> {
    await assertLinked(this.subject)
  }

  /** Refuses when another folder has taken the place of the project or of its repository. */
  async assertInPlace(): Promise<void> {
    const root = await realpath(this.subject.root)
    const identities = await Promise.all([root, this.gitDir].map(folderIdentity))
    if (root !== this.#root || identities.join() !== this.#identities.join()) refuse(CHANGED)
  }

  /** Refuses when this is no longer the registered copy, or in the middle of something. */
  async assertValid(): Promise<void> {
    const { run, branch, remoteUrl } = this.subject
    await this.assertLinked()
    await this.assertInPlace()
    const read = async (...args: string[]) => (await run(args)).trim()
    const isSame =
      (await readGitDir(run)) === this.gitDir &&
      (await realpath(lineOf(await run(['rev-parse', '--show-toplevel'])))) === this.#root &&
      (await read('symbolic-ref', '--quiet', '--short', 'HEAD')) === branch &&
      (await read('remote', 'get-url', '--all', 'origin')) === remoteUrl &&
      (await read('remote', 'get-url', '--push', '--all', 'origin')) === remoteUrl
    if (!isSame) refuse(CHANGED)
    const ref = `refs/heads/${branch}`
    const upstream = await read('for-each-ref', '--format=%(upstream:remotename)%09%(upstream:remoteref)', ref)
    if (upstream && upstream !== `origin\t${ref}`) refuse('当前跟踪分支与关联站点不一致，请先核对。')
    await this.#assertNoOperation()
    if (await run(['ls-files', '--unmerged', '-z'])) refuse('索引仍有合并冲突，请先完成本地整合。')
  }

  async snapshot(): Promise<SiteSaveSnapshot> {
    const { run } = this.subject
    await this.assertValid()
    const head = await this.readHead()
    const index = await readFile(this.indexPath)
    const indexHash = snapshotHash(index)
    const config = await run(['config', '--null', '--list'])
    if (configFlag(config, 'core.sparsecheckout')) refuse('稀疏检出请先在项目中明确提交范围，再保存已有提交。')

    const indexFile = path.join(this.folder.path, `index-${++this.#copies}`)
    await writeFile(indexFile, index)
    await copyTimes(this.indexPath, indexFile)
    const onCopy = (...args: string[]) => run(['-c', `core.hooksPath=${this.folder.hooks}`, ...args], { indexFile })
    await onCopy('update-index', '--no-split-index')
    const stagedTree = commitId(await onCopy('write-tree'))
    await onCopy('add', '--all', '--', '.')
    const tree = commitId(await onCopy('write-tree'))

    const status = await run(['status', '--porcelain=v1', '-z', '--untracked-files=all'])
    // Else Git notes in the user's index that a file was written again as it was, whatever it is told of locks.
    const look = ['-c', 'diff.autoRefreshIndex=false', 'diff', '--raw', '--no-ext-diff', '--no-textconv']
    const diff = (...args: string[]) => run([...look, ...args, '--'])
    const hasSubmoduleChange =
      /^:(?:\d+ )?160000 /m.test(await diff(head, tree)) || /^:160000 /m.test(await diff('--ignore-submodules=none'))
    if (hasSubmoduleChange) refuse(NO_SUBMODULES)
    if (snapshotHash(await readFile(this.indexPath)) !== indexHash || (await this.readHead()) !== head) refuse(CHANGED)
    const content = [head, tree, indexHash, snapshotHash(config), status]
    const fingerprint = snapshotHash(JSON.stringify(content))
    return { head, tree, stagedTree, indexHash, config, status, indexFile, fingerprint }
  }

  /** Refuses when anything has changed since. */
  async assertUnchanged({ fingerprint }: SiteSaveSnapshot): Promise<void> {
    if ((await this.snapshot()).fingerprint !== fingerprint) refuse(CHANGED)
  }

  async readHead(): Promise<string> {
    return commitId(await this.subject.run(['rev-parse', '--verify', 'HEAD']))
  }

  async #assertNoOperation(): Promise<void> {
    for (const [name, needsIntegration] of Object.entries(OPERATIONS)) {
      if (!(await isPresent(path.join(this.gitDir, name)))) continue
      if (needsIntegration) throw new SiteNeedsIntegrationError('unfinished')
      refuse('仓库还有未完成的拣选，请完成后再保存云端。')
    }
  }
}

/** The first that is found decides. */
const OPERATIONS = {
  MERGE_HEAD: true,
  CHERRY_PICK_HEAD: false,
  REVERT_HEAD: false,
  'rebase-merge': true,
  'rebase-apply': true,
  sequencer: false,
}

/** Of a tree, too. */
export function commitId(answer: string): string {
  return commitIn(answer) ?? refuse('无法完整核对 Git 提交，请重新检查。')
}

/** Git compares the content of files that are as new as their index. A copy that seemed newer would miss changes. */
export async function copyTimes(from: string, to: string): Promise<void> {
  const { atime, mtime } = await stat(from)
  await utimes(to, atime, mtime)
}

async function assertLinked({ signal, assertLinked }: SiteSaveSubject): Promise<void> {
  signal.throwIfAborted()
  await assertLinked()
  signal.throwIfAborted()
}
