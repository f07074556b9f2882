import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { LocalSiteGitWorkflowError } from '../../errors.ts'
import type { LocalSiteGitRuntime } from '../../site.ts'
import { SITE_GIT_CREDENTIAL_ARGS } from '../credentials.ts'
import { folderIdentity } from '../folder-identity.ts'
import { refuse } from '../refuse.ts'
import { type LocalSiteGitRunOptions, runLocalSiteGit } from '../runner.ts'

/** How far a first upload has come. It outlasts the application, so that the next attempt goes on from there. */
export interface SiteUploadReceipt {
  /** Of the repository's folder, as soon as it is known to be the upload's own. */
  gitIdentity?: string
  /** The project had a repository before. */
  adoptedGit?: boolean
  initializingGit?: boolean
  /** The newest commit of the repository that was there. */
  baseSha?: string
  commitSha?: string
  /** What only the cloud had. */
  bootstrapFiles?: string[]
}

export interface LocalSiteUploadInput {
  /** As a real path. */
  root: string
  /** Of the project's folder, from when its way into the cloud began. */
  rootIdentity: string
  remoteUrl: string
  branch: string
  runtime: LocalSiteGitRuntime
  /** Is changed in place. */
  receipt: SiteUploadReceipt
  /** Puts the receipt on the disk. */
  persist: () => Promise<void>
  /** Ends the upload, as the end of the sign-in does. */
  signal: AbortSignal
  /** The commit of somebody else that the user takes for the new beginning, as long as nothing was uploaded. */
  acceptedCommit?: string
  /** Gets short texts for the user, the same one again as long as an upload gets on. */
  progress: (text: string) => void
}

export type CloudGit = ReturnType<typeof cloudGit>

/** Git in the project, as long as nothing else has taken its place. None of the repository's own hooks run. */
export function cloudGit({ root, rootIdentity, runtime, receipt, signal }: LocalSiteUploadInput) {
  const gitDir = path.join(root, '.git')
  const hooks = path.join(gitDir, 'vlq-cloud-empty-hooks')
  const settings = ['-c', `core.hooksPath=${hooks}`, '-c', 'commit.gpgsign=false']

  async function assertRoot(): Promise<void> {
    signal.throwIfAborted()
    if ((await realpath(root).catch(() => undefined)) !== root || (await folderIdentity(root)) !== rootIdentity) {
      refuse('项目目录已被替换，请重新打开项目。')
    }
    if (receipt.gitIdentity && (await folderIdentity(gitDir)) !== receipt.gitIdentity) refuse(OTHER_REPOSITORY)
  }

  async function run(
    args: string[],
    options: Pick<LocalSiteGitRunOptions, 'indexFile' | 'stdin' | 'readOnly' | 'idleTimeoutMs' | 'advanced'> = {},
  ): Promise<string> {
    await assertRoot()
    return await runLocalSiteGit(runtime, [...SITE_GIT_CREDENTIAL_ARGS, ...settings, '-C', root, ...args], root, {
      ...options,
      signal,
      interactive: false,
      confirmExit: true,
      requireCompleteOutput: true,
    })
  }

  return { gitDir, hooks, assertRoot, run }
}

/** The branch has a commit that the upload has not made. */
export class ForeignCommitError extends LocalSiteGitWorkflowError {
  readonly commitSha: string

  constructor(message: string, commitSha: string) {
    super(message)
    this.commitSha = commitSha
  }
}

export const OTHER_REPOSITORY = 'Git 目录已被替换，请重新检查。'
