/*
 * Decides whether a site may be entered, in two steps. `prepare` goes through the obstacles in
 * order, stops at the first one, and otherwise stores a permit that ties site, folder, owner and a
 * hash of the package files to a random token. `accept` later takes that token, checks all of this
 * against the present state and uses up one action of the permit. The permits live in memory only,
 * so a new instance knows none of the old tokens. Since both methods wait for files and host
 * calls, they check again afterwards what may have changed meanwhile.
 */
import { createHash, randomBytes } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import { isMissing } from '../../common/regular-file.ts'
import { LocalSiteGitOutputLimitError } from '../errors.ts'
import type { LocalSite, SiteOwnerKey } from '../site.ts'
import { type EditorUpdateRecovery, readEditorUpdateRecovery } from './install.ts'
import { SiteEditorUpdateChecker, type SiteEditorUpdateInfo } from './newer-version.ts'
import type { SiteEditorUpdateOffer } from './updates.ts'
import { EDITOR_PACKAGE } from './version.ts'

/**
 * Two minutes, the last millisecond included: issued at 0, a permit admits at 120_000 but not at
 * 120_001.
 */
const PERMIT_MS = 120_000
const MAX_PERMITS = 64
/**
 * Holds for each file alone, not for their sum.
 */
const MAX_METADATA_BYTES = 16 * 1024 * 1024

/** What an entry depends on. */
const METADATA = [
  'package.json',
  'package-lock.json',
  'npm-shrinkwrap.json',
  'pnpm-lock.yaml',
  'yarn.lock',
  '.npmrc',
  'pnpm-workspace.yaml',
  `node_modules/${EDITOR_PACKAGE}/package.json`,
]

/** What the preflight asks of the sites. */
export interface SiteEntryHost {
  siteEntryOwner(): SiteOwnerKey | undefined
  /** Whether anything holds the project. */
  isEditorUpdating(root: string): boolean
  assertGitWorkflow(root: string, action: 'start'): Promise<void>
  setupOfferForSite(id: string): Promise<{ setup?: object } | undefined>
  dependenciesPending(root: string): Promise<boolean>
  offerEditorUpdate(root: string, update: SiteEditorUpdateInfo): Promise<SiteEditorUpdateOffer>
}

/** A restart counts as a start. */
export type SiteEntryAction = 'start' | 'open'

export interface SiteEntryPreflightResult {
  status: 'entry-preflight'
  site: LocalSite
  state: 'blocked' | 'setup' | 'update' | 'ready'
  /** Why it is blocked. */
  message?: string
  diagnosticAvailable?: true
  update?: EditorUpdateRecovery | SiteEditorUpdateOffer
  setup?: object
  /** Admits the entry, for a short time. */
  token?: string
}

/**
 * What was true when the token was given out. Apart from `actions`, which collects what has been
 * used, nothing in it changes.
 */
interface Permit {
  id: string
  root: string
  owner: SiteOwnerKey
  fingerprint: string
  expires: number
  actions: Set<SiteEntryAction>
}

/** Looks at a site before anybody enters it, and admits only whoever has seen the answer while it still holds. */
export class SiteEntryPreflight {
  readonly #sites: SiteEntryHost
  readonly #checker: SiteEditorUpdateChecker
  readonly #now: () => number
  readonly #permits = new Map<string, Permit>()

  constructor(sites: SiteEntryHost, checker = new SiteEditorUpdateChecker(), now = Date.now) {
    this.#sites = sites
    this.#checker = checker
    this.#now = now
  }

  async prepare(site: LocalSite): Promise<SiteEntryPreflightResult> {
    const sites = this.#sites
    const { id, root } = site
    const answer = (state: SiteEntryPreflightResult['state'], more: Partial<SiteEntryPreflightResult> = {}) =>
      ({ status: 'entry-preflight', site, state, ...more }) as const
    const blocked = (message: string, more: Partial<SiteEntryPreflightResult> = {}) =>
      answer('blocked', { message, ...more })

    // Kept for the comparison further down: the owner may change while the steps between are
    // waiting.
    const owner = sites.siteEntryOwner()
    if (owner === undefined) return blocked('请先登录再启动或进入站点。')
    if (sites.isEditorUpdating(root)) return blocked('站点正在更新，请等待完成后重试。')
    // Addresses end there, so its server would look for its own files elsewhere, until its time is over.
    const character = /[#?]/.exec(root)?.[0]
    if (character) {
      return blocked(
        `The path of this folder contains “${character}”, so no site can run in it. Please rename it, then choose it again.` satisfies Sentence,
      )
    }
    try {
      if (site.git) await sites.assertGitWorkflow(root, 'start')
    } catch (error) {
      // A rejection with something other than an `Error` has no message to show, so it gets a
      // general one.
      const message = error instanceof Error ? error.message : '无法确认仓库状态，请重新检查。'
      return blocked(message, error instanceof LocalSiteGitOutputLimitError ? { diagnosticAvailable: true } : {})
    }
    const recovery = await readEditorUpdateRecovery(root)
    if (recovery) return blocked(recovery.blockedReason, { update: recovery })
    const offer = await sites.setupOfferForSite(id)
    if (offer) return answer('setup', { setup: offer.setup })

    // Taken before the version check and again after it. If a lock file changes in between, the
    // two hashes differ and the answer would describe packages that are no longer there.
    const fingerprint = await this.fingerprint(root)
    const { installed, update } = await this.#checker.preflight(root)
    if (sites.siteEntryOwner() !== owner || (await this.fingerprint(root)) !== fingerprint) {
      return blocked('账户或项目依赖已变化，请重新检查。')
    }
    if (!installed) return blocked('无法确认可视化编辑插件的安装版本，请核对依赖和项目配置后重试。')
    // Also given when an update is offered, so that the site can be entered without updating. Its
    // time runs from here, before the offer is worked out.
    const token = this.#permit({ id, root, owner, fingerprint, expires: this.#now() + PERMIT_MS, actions: new Set() })
    return update
      ? answer('update', { token, update: await sites.offerEditorUpdate(root, update) })
      : answer('ready', { token })
  }

  /** Whether the permit admits this now. Each permit does so once for each action. */
  async accept(site: LocalSite, action: SiteEntryAction, token: string | undefined): Promise<boolean> {
    const sites = this.#sites
    const { id, root } = site
    if (!token || sites.isEditorUpdating(root)) return false
    // A check that fails counts as packages missing: in doubt nobody is admitted.
    if (await sites.dependenciesPending(root).catch(() => true)) return false
    const isRefused = site.git && (await sites.assertGitWorkflow(root, 'start').then(...FALSE_OR_TRUE))
    const permit = this.#permits.get(token)
    if (isRefused || permit?.id !== id || permit.root !== root) return false
    // A function, because it has to be asked twice: time, owner and used actions can all change
    // while files are read.
    const isCurrent = () =>
      permit.expires >= this.#now() && permit.owner === sites.siteEntryOwner() && !permit.actions.has(action)
    if (!isCurrent() || (await readEditorUpdateRecovery(root))) return false
    // An unreadable or oversized file gives `undefined`, which equals no stored hash, so it
    // refuses instead of throwing.
    if ((await this.fingerprint(root).catch(() => undefined)) !== permit.fingerprint) return false
    // Files were read meanwhile. From here to the end nothing may come between.
    if (!isCurrent() || sites.isEditorUpdating(root)) return false
    // With an `await` between the last check and this line, two calls with one token could both
    // pass and both be admitted.
    permit.actions.add(action)
    return true
  }

  /**
   * Tells whose permit it is without looking at its time or its used actions; those count in
   * `accept` only.
   */
  owner(token: string | undefined): SiteOwnerKey | undefined {
    return this.#permits.get(token ?? '')?.owner
  }

  /** Changes with everything that says which packages a project has. */
  async fingerprint(root: string): Promise<string> {
    // The folder goes in first, so equal files in two projects still give different hashes.
    const hash = createHash('sha256').update(root)
    for (const name of METADATA) {
      const content = await readMetadata(path.join(root, name))
      // An empty file is something else than none.
      hash.update(JSON.stringify([name, content?.length ?? null])).update(content ?? '')
    }
    return hash.digest('hex')
  }

  #permit(permit: Permit): string {
    // Expired permits go first, so that they don't cost a valid one its place.
    for (const [token, { expires }] of this.#permits) if (expires < this.#now()) this.#permits.delete(token)
    // A `Map` yields its keys in the order they were added, so the oldest goes first. At 64 one is
    // deleted, the size is 63, and the rest of the loop deletes nothing.
    for (const token of this.#permits.keys()) if (this.#permits.size >= MAX_PERMITS) this.#permits.delete(token)
    const token = randomBytes(32).toString('base64url')
    this.#permits.set(token, permit)
    return token
  }
}

/**
 * The two handlers for `then`: fulfilled gives `false`, rejected gives `true`, which reads as "is
 * refused".
 */
const FALSE_OR_TRUE = [() => false, () => true] as const

async function readMetadata(file: string): Promise<Buffer | undefined> {
  try {
    // The size is asked before reading, so that a huge file never gets into memory.
    if ((await stat(file)).size > MAX_METADATA_BYTES) throw new Error('Project metadata exceeds preflight limit')
    return await readFile(file)
  } catch (error) {
    // Only a missing file is a normal case, hashed with `null` as its length. Other errors must go
    // on, or an unreadable file would look like none.
    if (isMissing(error)) return undefined
    throw error
  }
}
