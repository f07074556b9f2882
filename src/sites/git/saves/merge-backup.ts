import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { lstat, mkdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { makeFolder } from 'durable-files'
import { createFile } from '../../../common/new-file.ts'
import { commitIn } from '../answers.ts'
import { identityArgs } from '../config.ts'
import { isPresent } from '../folder-identity.ts'
import { gitPath, readGitDir } from '../unfinished-operation.ts'
import {
  assertFitsBackup,
  changedPaths,
  hashFiles,
  type SiteSnapshotFile,
  snapshotFiles,
  snapshotHash,
} from '../work-tree/worktree-snapshot.ts'
import { type SiteSaveTransactionContext, saveSiteGit } from './save.ts'
import type { SiteSaveSnapshot } from './save-repository.ts'

/**
 * The user's work as it was before an agent merged it with the cloud's. The file also has every changed file with its raw
 * content, as "files", which may be too much to be held here.
 */
export interface SiteIntegrationBackup {
  version: 1
  head: string
  /** Of the index as the user had left it. */
  stagedCommit: string
  /** Of the whole work tree, new files included. */
  worktreeCommit: string
  status: string
  indexHash: string
}

export interface SiteIntegrationCheckpoint {
  /** Of the backup. */
  directory: string
  /** What the branch has now. */
  commitSha: string
  /** By which the backup is known later. */
  digest: string
}

const SNAPSHOT = 'snapshot.json'
const DIGEST = 'snapshot.sha256'

/**
 * Keeps all local changes safe and commits them, so that an agent merges commits and no loose files. The backup stays
 * for good. `confirm` fails when the repository is no longer what the user agreed to.
 */
export async function checkpointSiteIntegration(
  context: SiteSaveTransactionContext,
  id: string,
  confirm: () => Promise<void> = async () => undefined,
): Promise<SiteIntegrationCheckpoint> {
  if (!/^[0-9a-f-]{36}$/.test(id)) throw new Error('Invalid checkpoint identity')
  const { root, run } = context
  const gitDir = await readGitDir(run)
  const directory = path.join(gitDir, 'vlq-integration', id)
  const entries = (await run(['ls-files', '-v', '-z'])).split('\0')
  if (entries.some((entry) => /^(?:[a-z]|S )/.test(entry))) {
    throw new Error('项目有被 Git 隐藏的本机文件状态，无法完整保全，已停止合并；原内容保持不变。')
  }
  const readStatus = () => run(['status', '--porcelain=v1', '-z', '--untracked-files=all'])
  const status = await readStatus()
  const paths = changedPaths(status)
  await assertFitsBackup(root, paths)
  const fingerprint = await hashFiles(root, paths, run)

  async function assertUnchanged(): Promise<void> {
    await context.assertMayWrite()
    await confirm()
    const isSame = (await readStatus()) === status && (await hashFiles(root, paths, run)) === fingerprint
    if (!isSame) throw new Error('本机内容在确认后发生变化，已停止合并；请重新检查。')
  }

  async function preserve(snapshot: SiteSaveSnapshot): Promise<void> {
    await assertUnchanged()
    await writeBackup(context, snapshot, { directory, id, status, paths })
  }

  const message = async () => 'Preserve local changes before integration'
  const { commitSha } = await saveSiteGit({ ...context, message }, { preserve, assertUnchanged }).catch(
    async (failure: unknown) => {
      const isKept = failure instanceof Error && (await isPresent(path.join(directory, DIGEST)))
      if (isKept) failure.message += ` 恢复记录保留在：${directory}`
      throw failure
    },
  )
  const digest = await readFile(path.join(directory, DIGEST), 'utf8')
  await readIntegrationBackup(directory, digest)
  return { directory, commitSha, digest }
}

/** Fails when anything in the backup is not as it was written, or it is another one than expected. */
export async function readIntegrationBackup(
  directory: string,
  expectedDigest?: string,
): Promise<SiteIntegrationBackup> {
  const hash = createHash('sha256')
  let text = ''
  let end = -1
  for await (const piece of createReadStream(path.join(directory, SNAPSHOT), { highWaterMark: PIECE_LENGTH })) {
    hash.update(piece)
    if (end >= 0) continue
    // Byte by byte, as a piece may end within a letter.
    text += piece.toString('latin1')
    end = text.indexOf(FILES)
  }
  const digest = hash.digest('hex')
  const written = (await readFile(path.join(directory, DIGEST), 'utf8')).trim()
  if (digest !== written || digest !== (expectedDigest ?? digest)) throw new Error('本地合并备份校验失败，已停止。')
  const record = Buffer.from(text.slice(0, end), 'latin1')
  const backup: SiteIntegrationBackup = JSON.parse(`${record}}`)
  const indexHash = snapshotHash(await readFile(path.join(directory, 'index')))
  if (backup.version !== 1 || backup.indexHash !== indexHash) throw new Error('原暂存区备份校验失败，已停止。')
  return backup
}

async function writeBackup(
  { root, run }: SiteSaveTransactionContext,
  { head, stagedTree, tree, indexHash, config }: SiteSaveSnapshot,
  { directory, id, status, paths }: { directory: string; id: string; status: string; paths: string[] },
): Promise<void> {
  const parent = path.dirname(directory)
  await makeFolder(parent)
  if ((await lstat(parent)).isSymbolicLink()) throw new Error('恢复目录存在重定向，已停止合并。')
  await mkdir(directory)
  const index = await readFile((await gitPath(root, run, 'index')) ?? '')
  if (snapshotHash(index) !== indexHash) throw new Error('暂存区已变化，已停止合并。')
  await createFile(path.join(directory, 'index'), index)

  const hooks = path.join(directory, 'hooks')
  await mkdir(hooks)
  const settings = ['-c', `core.hooksPath=${hooks}`, '-c', 'commit.gpgsign=false', ...identityArgs(config)]
  const commit = async (tree: string) => {
    const answer = await run([...settings, 'commit-tree', tree, '-p', head], { stdin: `${BACKUP_MESSAGE}\n` })
    const commitSha = commitIn(answer)
    if (!commitSha) throw new Error('无法核实恢复快照，已停止合并。')
    return commitSha
  }
  const stagedCommit = await commit(stagedTree)
  const worktreeCommit = await commit(tree)
  const refs = { index: stagedCommit, worktree: worktreeCommit }
  const creations = Object.entries(refs).map(([name, sha]) => `create refs/vlq-integration/${id}/${name} ${sha}`)
  const stdin = ['start', ...creations, 'prepare', 'commit', ''].join('\n')
  await run([...settings, 'update-ref', '--stdin'], { stdin })

  const backup: SiteIntegrationBackup = {
    version: 1,
    head,
    stagedCommit,
    worktreeCommit,
    status,
    indexHash,
  }
  const hash = createHash('sha256')
  const pieces = async function* () {
    for await (const text of textOf(backup, snapshotFiles(root, paths))) {
      const piece = Buffer.from(text)
      hash.update(piece)
      yield piece
    }
  }
  await writeFile(path.join(directory, SNAPSHOT), pieces(), { flag: 'wx', flush: true })
  await createFile(path.join(directory, DIGEST), hash.digest('hex'))
  await readIntegrationBackup(directory)
}

/** Nothing else in it can look like this: quotes within a text are escaped. */
const FILES = ',"files":['
const PIECE_LENGTH = 1024 * 1024

/** Of the backup as JSON, in pieces: the files may be too many to be held at once. */
async function* textOf(backup: SiteIntegrationBackup, files: AsyncIterable<SiteSnapshotFile>): AsyncGenerator<string> {
  let piece = JSON.stringify(backup).slice(0, -1) + FILES
  let separator = ''
  for await (const file of files) {
    piece += separator + JSON.stringify(file)
    separator = ','
    if (piece.length < PIECE_LENGTH) continue
    yield piece
    piece = ''
  }
  yield `${piece}]}`
}

const BACKUP_MESSAGE = 'Desktop integration recovery'
