import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import type { SiteOwnership, SiteOwnershipScope, SiteOwnershipSession } from '../sign-in.ts'

const MINUTE = 60_000
const MEMBERSHIP_MS = 30 * MINUTE
const VERIFICATION_MS = 5 * MINUTE
const DOWNLOAD_MS = 30 * MINUTE
const REVOCATION_MS = 30 * MINUTE
const RESULT_MS = 5 * MINUTE

/** What is known of the user's way to one cloud site, for the page. Times are in milliseconds since the epoch. */
export interface SiteGitAccessState {
  /** Whether the account is known to be a member of the repository. */
  joined: boolean
  accessVersion?: string
  username?: string
  joinedUntil?: number
  parentDir?: string
  verifiedUntil?: number
  downloadUntil?: number
  downloading?: boolean
}

/** Says that an account is a member of a site's repository, and what has followed from that. */
export interface SiteGitAccessReceipt {
  /** Of the site as it was then. */
  readonly key: string
  readonly session: SiteOwnershipSession
  readonly username: string
  readonly joinedUntil: number
  verifiedUntil?: number
  /** Where the user wants the copy. */
  parentDir?: string
  verifying?: true
  download?: SiteGitDownload
}

interface SiteGitDownload {
  parentDir: string
  /** Counts only when it doesn't run. */
  until: number
  running: boolean
  readonly version: string
  readonly session: SiteOwnershipSession
}

/** The right to download a site, held while that is done. */
export interface SiteGitDownloadLease {
  readonly siteId: string
  readonly receipt: SiteGitAccessReceipt
  readonly download: SiteGitDownload
}

/**
 * How a download went: "active" when Git may still be at work, "blocked" when it isn't the user's site, "git" when the
 * code platform has refused the user, "directory" when the folder won't do, "retry" for all else.
 */
export type SiteGitDownloadOutcome = 'success' | 'active' | 'blocked' | 'git' | 'directory' | 'retry'

/** One cloud site for one account in one organisation. */
interface SiteRecord {
  /** Counts the requests, so that the answer to a former one has no effect. */
  revision: number
  /** Does the same for choices of a folder. */
  directoryRevision: number
  /** The page's name for the present attempt. */
  version?: string
  /** The revision of the membership check that runs. */
  membershipCheck?: number
  receipt?: SiteGitAccessReceipt
  /** Whatever becomes of the receipt, there is never a second download beside this one. */
  running?: SiteGitDownload
  /** By version, until when it stays revoked. */
  readonly revoked: Map<string, number>
  /** By version, what a page that has lost its connection can still ask for. */
  readonly results: Map<string, { session: SiteOwnershipSession; until: number; result: object }>
}

const accesses = new WeakMap<SiteOwnership, SiteGitAccess>()

/** There is one for as long as the host runs, and nothing of it lasts longer. */
export function siteGitAccess(ownership: SiteOwnership): SiteGitAccess {
  const access = accesses.get(ownership) ?? new SiteGitAccess()
  accesses.set(ownership, access)
  return access
}

/**
 * What the user has shown on the way to the first copy of a cloud site: that the account is a member of its repository,
 * that Git reaches it, and which folder the copy is for. Each refusal's message is for the user.
 */
export class SiteGitAccess {
  readonly #sites = new Map<string, SiteRecord>()

  /** Forgets what no longer holds, now that the organisation has these sites. */
  reconcile(scope: SiteOwnershipScope, sites: readonly CloudSite[]): void {
    const listed = new Set(sites.map((site) => receiptKey(scope, site)))
    for (const record of this.#sites.values()) {
      const { receipt } = record
      if (!receipt) continue
      if (!isLive(receipt) || !listed.has(receipt.key)) delete record.receipt
      else if (!isValid(receipt.download) && receipt.verifiedUntil && !isAhead(receipt.verifiedUntil)) {
        delete receipt.verifiedUntil
        delete receipt.parentDir
      }
    }
  }

  resetSite(scope: SiteOwnershipScope, siteId: string): number {
    this.clearSiteDirectory(scope, siteId)
    const record = this.#record(scope, siteId)
    delete record.membershipCheck
    delete record.version
    delete record.receipt
    record.revision += 1
    return record.revision
  }

  /** Ends an attempt that the page has given up, also before it has begun. */
  revoke(scope: SiteOwnershipScope, siteId: string, version: string): void {
    const record = this.#recordNow(scope, siteId)
    for (const { revoked } of this.#sites.values()) {
      for (const [former, until] of revoked) if (!isAhead(until)) revoked.delete(former)
    }
    record.revoked.set(version, Date.now() + REVOCATION_MS)
    if (record.version === version) this.resetSite(scope, siteId)
  }

  /** Begins anew with this attempt. Answers the request's revision. */
  beginRequest(scope: SiteOwnershipScope, siteId: string, version: string): number {
    const record = this.#recordNow(scope, siteId)
    if (isAhead(record.revoked.get(version))) throw new Error('此操作已取消，请重新操作。')
    const revision = this.resetSite(scope, siteId)
    record.version = version
    return revision
  }

  beginMembershipCheck(scope: SiteOwnershipScope, siteId: string, version: string): number {
    const record = this.#recordNow(scope, siteId)
    if (record.membershipCheck !== undefined) throw new Error('正在检测是否已加入仓库，请等待当前检测完成。')
    record.membershipCheck = this.beginRequest(scope, siteId, version)
    return record.membershipCheck
  }

  /** Also after the account has changed: the check would stand in the way when its user comes back. */
  finishMembershipCheck(scope: SiteOwnershipScope, siteId: string, revision: number): void {
    const record = this.#record(scope, siteId)
    if (record.membershipCheck === revision) delete record.membershipCheck
  }

  isCurrentRevision(scope: SiteOwnershipScope, siteId: string, revision: number): boolean {
    return this.#recordNow(scope, siteId).revision === revision
  }

  /** The account is a member. False when that is no longer what the user wants to know. */
  confirmed(scope: SiteOwnershipScope, site: CloudSite, username: string, revision: number): boolean {
    if (!this.isCurrentRevision(scope, site.siteId, revision)) return false
    const joinedUntil = Date.now() + MEMBERSHIP_MS
    const receipt = { key: receiptKey(scope, site), session: scope.session, username, joinedUntil }
    this.#record(scope, site.siteId).receipt = receipt
    return true
  }

  state(scope: SiteOwnershipScope, site: CloudSite): SiteGitAccessState {
    const { version } = this.#recordNow(scope, site.siteId)
    const receipt = this.#liveReceipt(scope, site)
    const state = { joined: receipt !== undefined, ...(version !== undefined && { accessVersion: version }) }
    if (!receipt) return state
    const { username, joinedUntil, parentDir, verifiedUntil, download } = receipt
    const isVerified = verifiedUntil !== undefined && (isAhead(verifiedUntil) || isValid(download))
    return {
      ...state,
      username,
      joinedUntil,
      ...(parentDir !== undefined && { parentDir }),
      ...(isVerified && { verifiedUntil }),
      ...(isValid(download) && { downloadUntil: download.until, downloading: download.running }),
    }
  }

  /** Begins to verify that Git reaches the repository. */
  begin(scope: SiteOwnershipScope, site: CloudSite): SiteGitAccessReceipt {
    const receipt = this.#liveReceipt(scope, site)
    if (!receipt) throw new Error('尚未确认已加入仓库，请先检测是否已加入仓库。')
    if (receipt.verifying) throw new Error('Git 访问正在验证，请等待或取消当前验证。')
    if (receipt.download?.running) throw new Error('拉取仍在进行，请等待当前操作结束。')
    delete receipt.verifiedUntil
    delete receipt.download
    receipt.verifying = true
    return receipt
  }

  verified(scope: SiteOwnershipScope, site: CloudSite, receipt: SiteGitAccessReceipt): void {
    if (this.#liveReceipt(scope, site) !== receipt) throw new Error('申请或仓库信息已变化，请重新验证。')
    receipt.verifiedUntil = Math.min(Date.now() + VERIFICATION_MS, receipt.joinedUntil)
  }

  finish(receipt: SiteGitAccessReceipt): void {
    delete receipt.verifying
  }

  /** Whether a folder can be chosen and the site be downloaded. */
  ready(scope: SiteOwnershipScope, site: CloudSite): boolean {
    const receipt = this.#liveReceipt(scope, site)
    return !!receipt && !receipt.verifying && (isValid(receipt.download) || isAhead(receipt.verifiedUntil))
  }

  /** Begins the choice of a folder. */
  clearSiteDirectory(scope: SiteOwnershipScope, siteId: string): number {
    const record = this.#recordNow(scope, siteId)
    const { receipt } = record
    delete receipt?.parentDir
    if (receipt?.download?.running) delete receipt.download
    record.directoryRevision += 1
    return record.directoryRevision
  }

  selectDirectory(scope: SiteOwnershipScope, site: CloudSite, directory: string, revision: number): void {
    const isReady = this.ready(scope, site)
    const { receipt, directoryRevision } = this.#record(scope, site.siteId)
    if (!receipt || !isReady || directoryRevision !== revision) {
      throw new Error('Git 访问验证或目录选择已失效，请重新选择文件夹。')
    }
    receipt.parentDir = directory
    if (receipt.download) receipt.download.parentDir = directory
  }

  assertDownloadIdle(scope: SiteOwnershipScope, siteId: string): void {
    if (this.#recordNow(scope, siteId).running) throw new Error(STILL_DOWNLOADING)
  }

  beginDownload(
    scope: SiteOwnershipScope,
    site: CloudSite,
    parentDir: string | undefined,
    version: string | undefined,
  ): SiteGitDownloadLease {
    const { siteId } = site
    this.assertDownloadIdle(scope, siteId)
    const record = this.#record(scope, siteId)
    const receipt = this.#liveReceipt(scope, site)
    const isAllowed = version !== undefined && version === record.version && this.ready(scope, site)
    if (!receipt || !isAllowed || !parentDir || parentDir !== receipt.parentDir) {
      throw new Error('请先确认已加入仓库、通过 Git 访问验证并选择本地文件夹后再拉取。')
    }
    if (receipt.download?.running) throw new Error(STILL_DOWNLOADING)
    const until = Date.now() + DOWNLOAD_MS
    const download = { parentDir, until, running: true, version, session: scope.session }
    receipt.download = download
    record.results.delete(version)
    record.running = download
    return { siteId, receipt, download }
  }

  downloadRunning(scope: SiteOwnershipScope, siteId: string, version: string): boolean {
    const { running } = this.#recordNow(scope, siteId)
    return running?.version === version && running.session.isCurrent()
  }

  /** Keeps the answer for a page that may not have got it. */
  completeDownload(scope: SiteOwnershipScope, { siteId, download }: SiteGitDownloadLease, result: object): void {
    const kept = { session: scope.session, until: Date.now() + RESULT_MS, result }
    this.#recordNow(scope, siteId).results.set(download.version, kept)
  }

  downloadResult(scope: SiteOwnershipScope, siteId: string, version: string): object | undefined {
    const { results: mine } = this.#recordNow(scope, siteId)
    for (const { results } of this.#sites.values()) {
      for (const [former, { session, until }] of results) {
        if (!session.isCurrent() || !isAhead(until)) results.delete(former)
      }
    }
    return mine.get(version)?.result
  }

  releaseDownload({ siteId, download }: SiteGitDownloadLease): void {
    const record = this.#record(download, siteId)
    if (record.running === download) delete record.running
  }

  /** Without any effect when the user has begun anew meanwhile. */
  finishDownload(
    scope: SiteOwnershipScope,
    site: CloudSite,
    { receipt, download }: SiteGitDownloadLease,
    outcome: SiteGitDownloadOutcome,
  ): void {
    const { receipt: present } = this.#recordNow(scope, site.siteId)
    const isPresent = present === receipt && receipt.key === receiptKey(scope, site) && receipt.download === download
    if (!isPresent || outcome === 'active') return
    if (outcome === 'directory' || outcome === 'retry') {
      Object.assign(download, { running: false, until: Date.now() + DOWNLOAD_MS })
    } else {
      delete receipt.download
      delete receipt.verifiedUntil
    }
    if (outcome !== 'git' && outcome !== 'retry') delete receipt.parentDir
  }

  #liveReceipt(scope: SiteOwnershipScope, site: CloudSite): SiteGitAccessReceipt | undefined {
    const { receipt } = this.#recordNow(scope, site.siteId)
    return receipt?.key === receiptKey(scope, site) && isLive(receipt) ? receipt : undefined
  }

  /** Fails for somebody who has gone. */
  #recordNow(scope: SiteOwnershipScope, siteId: string): SiteRecord {
    scope.assertCurrent()
    return this.#record(scope, siteId)
  }

  #record({ session: { accountId, tenantId } }: Pick<SiteOwnershipScope, 'session'>, siteId: string): SiteRecord {
    const key = JSON.stringify([accountId, tenantId, siteId])
    const known = this.#sites.get(key)
    if (known) return known
    const record = { revision: 0, directoryRevision: 0, revoked: new Map(), results: new Map() }
    this.#sites.set(key, record)
    return record
  }
}

const STILL_DOWNLOADING = '上次拉取仍在进行，请等待进程结束后重新拉取。'

/** A site whose repository is another one needs another receipt. */
function receiptKey({ session: { accountId, tenantId } }: SiteOwnershipScope, site: CloudSite): string {
  const { siteId, id, provider, repoUrl, branch = 'master' } = site
  return JSON.stringify([accountId, tenantId, siteId, id, provider, repoUrl, branch])
}

/** A download that is under way, or may be tried again, holds longer than the membership. */
function isLive({ session, joinedUntil, download }: SiteGitAccessReceipt): boolean {
  return session.isCurrent() && (isValid(download) || isAhead(joinedUntil))
}

function isValid(download: SiteGitDownload | undefined): download is SiteGitDownload {
  return !!download && (download.running || isAhead(download.until))
}

function isAhead(time: number | undefined): boolean {
  return time !== undefined && time > Date.now()
}
