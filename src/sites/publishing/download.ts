/*
 * Clones a cloud site into a local folder or updates the copy that is there, and turns failures
 * into answer objects. maintainSite hands one Download object to bringHere, which records the copy
 * and the lease in it, so that a later failure still finds both. A lease is begun before the
 * clone, finished with an outcome, completed with the answer on success, and released last.
 * failureAnswer runs after the lease is finished, since it reports the access state that is left.
 */
import { hash } from 'node:crypto'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { messageOf } from '../../common/message-of.ts'
import {
  LocalSiteCloneConflictError,
  LocalSiteCloneRecoveryError,
  LocalSiteGitAuthenticationError,
  LocalSiteGitCancelledError,
  LocalSiteGitOutputLimitError,
  LocalSiteGitPermissionError,
  LocalSiteGitProcessActiveError,
  LocalSiteGitRepositoryNotFoundError,
  LocalSiteGitTimeoutError,
  SiteNeedsIntegrationError,
  SiteOwnershipError,
} from '../errors.ts'
import { isSafeSiteDirectoryName, repositoryDirectoryName, siteDirectorySlug } from '../folder-names.ts'
import { localSiteGitFailureHint } from '../git/failures.ts'
import { sameLocalSiteProjectRoot } from '../paths.ts'
import type { LocalSiteView } from '../projects/views.ts'
import { BRANCH_PATTERN, GIT_PROVIDERS } from '../projects/wishes.ts'
import type { SiteGitProvider } from '../site.ts'
import {
  errorAnswer,
  findCloudSite,
  findCopy,
  orRefuse,
  readAgain,
  refuseCall,
  type SiteGitCall,
  SiteGitRefusal,
} from './call.ts'
import type { SiteGitDownloadLease, SiteGitDownloadOutcome } from './membership.ts'
import type { SiteGitWishOf } from './wishes.ts'

interface Download {
  call: SiteGitCall
  wish: SiteGitWishOf<'maintain'>
  site: CloudSite
  cloudSites: CloudSite[]
  /** The one that is here already. */
  copy?: LocalSiteView
  lease?: SiteGitDownloadLease
}

/** Brings a site of the cloud to this machine, or its copy up to date. Goes on when the page has lost its connection. */
export async function maintainSite(wish: SiteGitWishOf<'maintain'>, call: SiteGitCall): Promise<object> {
  const { site, cloudSites } = await findCloudSite(call, wish.siteId)
  const { provider } = site
  // Stands before the try, so this refusal reaches the caller as it is and doesn't pass through
  // failureAnswer.
  if (!isGitProvider(provider)) {
    refuseCall(`暂不支持自动拉取代码平台“${provider}”，请联系Velquarin处理。`, 'unsupported-provider')
  }
  const download: Download = { call, wish, site, cloudSites }
  let outcome: SiteGitDownloadOutcome = 'success'
  try {
    return await bringHere(download, provider)
  } catch (cause) {
    const { scope, access } = call
    outcome = outcomeOf(cause)
    // When the account has changed meanwhile, this throws out of the catch and no answer is made;
    // the finally below still runs.
    scope.assertCurrent()
    if (download.lease) access.finishDownload(scope, site, download.lease, outcome)
    return await failureAnswer(download, cause)
  } finally {
    // After "active" the lease stays held: the record's running download makes beginDownload
    // refuse a second one beside a Git that may still write.
    if (download.lease && outcome !== 'active') call.access.releaseDownload(download.lease)
  }
}

/** The folder that a copy of the site gets. */
export function cloudSiteSlug({ repoName, repoUrl, name, siteId }: CloudSite): string {
  if (repoName !== undefined && isSafeSiteDirectoryName(repoName)) return repoName
  const slug = repositoryDirectoryName(repoUrl) ?? siteDirectorySlug(name) ?? siteDirectorySlug(siteId)
  // Cut from the hash of siteId, so the same site gets the same name each time: "site-" and 12
  // hexadecimal digits.
  return slug ?? `site-${hash('sha256', siteId).slice(0, 12)}`
}

async function bringHere(download: Download, provider: SiteGitProvider): Promise<object> {
  const { call, wish, site, cloudSites } = download
  const { parts, scope, access, gone } = call
  const copy = await findCopy(call, site)
  gone.throwIfAborted()
  // Recorded before the clone, because failureAnswer takes integrationRoot from it.
  download.copy = copy
  if (copy) parts.integration?.invalidateOffers(copy.root)
  const { parentDir, accessVersion, retryAuthentication } = wish
  // An existing copy needs a lease just when the wish has an accessVersion. A first copy needs one
  // in any case, and beginDownload refuses it without a version.
  if (!copy || accessVersion) {
    download.lease = orRefuse(() => access.beginDownload(scope, site, parentDir, accessVersion))
  }

  // A status that can't be read costs the answer its changed field, not the download.
  const headOf = async (root: string) => (await parts.sites.gitStatus(root).catch(() => undefined))?.head
  const before = copy && (await headOf(copy.root))
  const { siteId, name, repoUrl: remoteUrl, branch = '' } = site
  const here = await parts.sites.clone(
    {
      siteSlug: cloudSiteSlug(site),
      name,
      remoteUrl,
      provider,
      parentDir,
      branch: BRANCH_PATTERN.test(branch) ? branch : 'master',
    },
    { cloudSiteId: siteId, retryAuthentication },
  )
  // The heads are compared only if the clone ended in the folder of the former copy; in another
  // folder a difference would not mean an update.
  const after = copy && before && sameLocalSiteProjectRoot(copy.root, here.root) ? await headOf(here.root) : undefined
  const sites = await readAgain(call, cloudSites)
  const setup = await parts.sites.setupOfferForRoot(here.root).catch(() => undefined)

  // Heads a1 and b2 give changed: true, a1 twice gives false. With either unknown the field is
  // absent, which must not be read as "unchanged".
  const changed = before && after ? { changed: before !== after } : {}
  const answer = { status: 'maintained', site: here, cloudSite: site, sites, ...changed, ...setup }
  // finishDownload uses up the verification and the chosen folder; completeDownload then keeps the
  // answer under the lease's version for five minutes, where downloadResult finds it.
  if (download.lease) {
    access.finishDownload(scope, site, download.lease, 'success')
    access.completeDownload(scope, download.lease, answer)
  }
  return answer
}

function isGitProvider(provider: string): provider is SiteGitProvider {
  return (GIT_PROVIDERS as readonly string[]).includes(provider)
}

type ErrorClass = abstract new (...args: any[]) => Error

/**
 * Used twice: outcomeOf makes "git" of these, which ends the verification, and failureAnswer adds
 * canRetryAuthentication for them.
 */
const REFUSED_BY_PLATFORM: ErrorClass[] = [
  LocalSiteGitAuthenticationError,
  LocalSiteGitPermissionError,
  LocalSiteGitRepositoryNotFoundError,
]
const FOLDER_FAILURES = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'EEXIST']

/**
 * Decides what finishDownload leaves of the receipt. Whatever isn't recognised becomes "retry",
 * which keeps the folder and the right to download for another 30 minutes. A cancelled Git counts
 * as "git": the folder stays, but access has to be verified again.
 */
function outcomeOf(cause: unknown): SiteGitDownloadOutcome {
  if (cause instanceof LocalSiteGitProcessActiveError) return 'active'
  if (cause instanceof SiteOwnershipError) return 'blocked'
  if (isOneOf(cause, [...REFUSED_BY_PLATFORM, LocalSiteGitCancelledError])) return 'git'
  const isOfFolder =
    isOneOf(cause, [LocalSiteCloneConflictError, LocalSiteCloneRecoveryError]) ||
    FOLDER_FAILURES.includes((cause as NodeJS.ErrnoException).code ?? '')
  return isOfFolder ? 'directory' : 'retry'
}

function isOneOf(cause: unknown, failures: readonly ErrorClass[]): boolean {
  return failures.some((failure) => cause instanceof failure)
}

async function failureAnswer({ call, wish, site, copy }: Download, cause: unknown): Promise<object> {
  const { parts, scope, access, gone, reportError } = call
  // An abort is no failure to explain, so it goes on to the caller unchanged.
  if (cause === gone.reason) throw cause
  const integrationRoot = copy?.root
  // Reads the access state when the answer is made, thus after finishDownload, so it shows what
  // still holds.
  const withAccess = (answer: object) =>
    wish.accessVersion ? { ...answer, access: { siteId: site.siteId, ...access.state(scope, site) } } : answer

  if (cause instanceof SiteGitRefusal) return withAccess(errorAnswer(cause.code, cause.message))
  // Without a copy there is no integrationRoot to name, and the same error falls through to the
  // general answer at the end.
  if (cause instanceof LocalSiteGitOutputLimitError && integrationRoot) return outputLimitAnswer(cause, integrationRoot)
  if (cause instanceof SiteNeedsIntegrationError && integrationRoot) {
    const answer = { ...errorAnswer('failed', cause.message), integrationRoot }
    try {
      // With an offer the answer goes out at once; if none is made or the offer fails, the plain
      // answer with integrationRoot follows.
      const integration = await parts.integration?.offer(cause, 'pull')
      if (integration) return { ...answer, integration }
    } catch {
      // The user has been told of the need itself.
    }
    return withAccess(answer)
  }
  if (cause instanceof LocalSiteCloneConflictError) {
    return withAccess(errorAnswer('clone-conflict', conflictMessage(cause, cloudSiteSlug(site))))
  }
  const hint = localSiteGitFailureHint(cause)
  if (!hint) reportError(cause)
  // The raw message is added where there is no hint, and for authentication and timeouts also
  // beside the hint.
  const isDetailed = !hint || isOneOf(cause, [LocalSiteGitAuthenticationError, LocalSiteGitTimeoutError])
  const message = hint ?? '拉取站点失败。请检查网络、仓库地址与分支名后重试。'
  const detail = isDetailed ? messageOf(cause) : ''
  const answer = errorAnswer('failed', detail ? `${message}\n${detail}` : message)
  return withAccess(isOneOf(cause, REFUSED_BY_PLATFORM) ? { ...answer, canRetryAuthentication: true } : answer)
}

/** An agent can find out why there is so much. */
export function outputLimitAnswer({ message }: LocalSiteGitOutputLimitError, integrationRoot: string): object {
  return { ...errorAnswer('failed', message), integrationRoot, diagnosticAvailable: true }
}

function conflictMessage({ reason }: LocalSiteCloneConflictError, folder: string): string {
  const taken =
    `目标文件夹已存在，请换一个位置或名称。原有文件会保留；可在此窗口点击“重新选择文件夹”，选择另一个存放位置后继续拉取。\n目标文件夹：${folder}` satisfies Sentence
  return reason === 'other-owner' ? `已有文件夹关联了其他账号、企业或项目。${taken}` : taken
}
