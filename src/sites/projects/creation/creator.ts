/*
 * Leads the creation of a project from the chosen folder to its result, and leaves the work on
 * files to `makeProject`. Choosing a folder yields a random token for an offer, which holds the
 * attempts, the running operation and the last result. `begin` records an attempt under the id
 * from the page and calls `create`, which checks the request and then starts `#run` or joins the
 * operation that exists. Meanwhile `status` and `cancel` work on the same offer. An offer runs one
 * creation at a time, and a failed one can be tried again.
 */
import { randomBytes } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import {
  normalizeSiteProjectSettings,
  type SiteProjectSettings,
  VELQUARIN_LOCAL_PROJECT_NAME_ERROR,
  validVelquarinLocalProjectName,
} from 'kvr-plugin-velquarin-provider/contracts'
import type { SiteOwnerKey } from '../../site.ts'
import { failedCreation, makeProject, type NewProject, OWNER_CHANGED } from './folder.ts'
import type {
  ProjectCreationOperation,
  ProjectCreationProgress,
  ProjectCreationResult,
  ProjectCreationSteps,
} from './steps.ts'

/** A folder that the user has chosen, and what has become of it. */
interface ProjectDirectoryOffer {
  directory: string
  /** When the folder was chosen, or the last operation ended. */
  createdAt: number
  /** By the id that the page has given to each. */
  attempts: Map<string, ProjectCreationAttempt>
  /** Stays after a failure that has left a folder: no other project may take its place. */
  project?: NewProject
  /**
   * Present from the start of `#run` until `makeProject` has answered. `attemptId` is undefined
   * when `create` was called without one.
   */
  running?: { controller: AbortController; attemptId: string | undefined; progress: ProjectCreationProgress }
  /** Is under way or has succeeded. */
  operation?: Promise<ProjectCreationResult>
  result?: ProjectCreationResult
  isCancelledBeforeStart?: true
}

/**
 * What one run needs. `project` is the same object as in the offer, so a `root` that `makeProject`
 * notes on it is there for the next try.
 */
interface Attempt {
  offer: ProjectDirectoryOffer
  project: NewProject
  ownerKey: SiteOwnerKey | undefined
  attemptId: string | undefined
}

interface ProjectCreationAttempt {
  /** Nothing for an attempt that was cancelled before it came. */
  asked?: { name: string; settings: string }
  result?: ProjectCreationResult
}

const UNFIT = '网站无法在这样的文件夹中运行。'

const OFFER_TTL_MS = 30 * 60_000
const MAX_OFFERS = 32
const MAX_ATTEMPTS = 32

/** Makes new projects in folders that the user has chosen. */
export class LocalSiteProjectCreator {
  readonly #offers = new Map<string, ProjectDirectoryOffer>()
  readonly #steps: ProjectCreationSteps
  readonly #validateDirectory: (directory: string) => Promise<boolean>
  #isClosed = false

  constructor(
    finish: ProjectCreationSteps['finish'],
    validateDirectory = async (_directory: string) => true,
    setup: ProjectCreationSteps['setup'] = () => undefined,
    starterEditorVersion: ProjectCreationSteps['starterEditorVersion'],
  ) {
    this.#steps = { finish, setup, starterEditorVersion }
    this.#validateDirectory = validateDirectory
  }

  /** Nothing when the folder may not be used. */
  async chooseDirectory(chosen: string): Promise<{ directory: string; token: string } | undefined> {
    if (this.#isClosed) throw new Error('项目创建服务已关闭')
    if (!path.isAbsolute(chosen) || chosen.includes('\0')) throw new Error('项目保存位置必须是本机绝对路径')
    // Links are resolved first, so the validation and the later creation get the real folder.
    const directory = await realpath(chosen)
    if (!(await stat(directory)).isDirectory()) throw new Error('请选择一个文件夹')
    if (!(await this.#validateDirectory(directory))) return undefined

    for (const [token, offer] of this.#offers) if (isExpired(offer)) this.#offers.delete(token)
    // At 32 offers, the idle one with the oldest `createdAt` makes room. A running one keeps its
    // token, so the choice fails when all 32 are running.
    if (this.#offers.size >= MAX_OFFERS) {
      const idle = [...this.#offers].filter(([, offer]) => !offer.running)
      const [oldest] = idle.sort(([, one], [, other]) => one.createdAt - other.createdAt)
      if (!oldest) throw new Error('选择的保存位置过多，请稍后重试')
      this.#offers.delete(oldest[0])
    }
    const token = randomBytes(32).toString('base64url')
    this.#offers.set(token, { directory, createdAt: Date.now(), attempts: new Map() })
    return { directory, token }
  }

  /** Answers soon, while the creation goes on. The same attempt is only asked how far it is. */
  async begin(
    token: string,
    name: string,
    attemptId: string,
    settings: SiteProjectSettings,
    ownerKey?: SiteOwnerKey,
  ): Promise<ProjectCreationResult> {
    const offer = this.#offers.get(token)
    if (!offer) return await this.create(token, name, settings, ownerKey)
    if (isOtherOwner(offer, ownerKey)) return failedCreation(OWNER_CHANGED)
    const asked = { name, settings: fingerprint(settings) }
    const known = offer.attempts.get(attemptId)
    if (known?.asked && known.asked.name !== name) {
      return failedCreation('本次创建的项目名称不能更改，请重新发起创建。')
    }
    if (known?.asked && known.asked.settings !== asked.settings) {
      return failedCreation('本次创建的初始化配置不能更改，请重新发起创建。')
    }
    // Known attempts are answered before the limit applies. One without `asked` was cancelled
    // before it came, and gets that cancellation here.
    if (known) return this.status(token, attemptId)
    if (offer.attempts.size >= MAX_ATTEMPTS) {
      return failedCreation('初始化尝试次数过多，请通过“添加本地项目”继续。')
    }
    const attempt: ProjectCreationAttempt = { asked }
    // Stored before the first `await`, so a repeated call with this id finds it and starts no
    // second creation.
    offer.attempts.set(attemptId, attempt)
    if (offer.running) {
      // The refusal stays with this id. To try again once the other creation has ended, the page
      // needs a new one.
      attempt.result = failedCreation('这个项目正在初始化，请等待当前操作完成。')
      return attempt.result
    }
    const creation = this.create(token, name, settings, ownerKey, attemptId).then((result) => {
      attempt.result = result
      return result
    })
    // A refusal by `create` settles in microtasks and wins the race. A creation that works on the
    // disk loses to `setImmediate`, and its progress is the answer; `#run` has set `running` by
    // then, since it does so before its first `await`.
    return await Promise.race([creation, setImmediate().then(() => this.status(token, attemptId))])
  }

  status(token: string, attemptId?: string): ProjectCreationResult {
    const offer = this.#offers.get(token)
    if (!offer || attemptId === undefined) {
      // The result may go before the progress because `#run` clears it at the start; otherwise an
      // old failure would hide a new run.
      const last = offer?.result ?? offer?.running?.progress
      return last ?? failedCreation('创建状态已失效，请重新选择文件夹；已生成的项目可通过“添加本地项目”打开。')
    }
    const result = offer.attempts.get(attemptId)?.result
    if (result) return result
    if (offer.running?.attemptId === attemptId) return offer.running.progress
    // An unknown id in a live offer may belong to an attempt that is still on its way.
    if (!isExpired(offer)) return { status: 'project-pending' }
    return failedCreation('保存位置已失效，请重新选择文件夹；已生成的项目可通过“添加本地项目”打开。')
  }

  /** All files stay. Without an attempt, whatever runs for the folder is cancelled. */
  cancel(token: string, attemptId?: string): ProjectCreationResult {
    const offer = this.#offers.get(token)
    if (!offer) return this.status(token, attemptId)
    if (attemptId !== undefined) {
      const attempt = offer.attempts.get(attemptId)
      if (!attempt) return cancelUnseen(offer, attemptId)
      // The late cancellation of an attempt that has ended must not stop another one that runs
      // now.
      if (attempt.result || offer.running?.attemptId !== attemptId) return this.status(token, attemptId)
    }
    if (offer.running) {
      const { controller, progress } = offer.running
      // Set before the abort, whose listeners run at once. The spread keeps `startedAt` and a
      // known `root`.
      offer.running.progress = { ...progress, stage: 'cancelling', detail: '正在停止当前操作，项目文件会保留。' }
      controller.abort(new Error('The creation was cancelled'))
    } else if (!offer.operation && !offer.result) {
      offer.isCancelledBeforeStart = true
      offer.result = failedCreation('创建已停止，请重新选择保存位置后再创建。', { reason: 'cancelled' })
    }
    return this.status(token, attemptId)
  }

  /** Answers how the creation has ended. One that runs or has succeeded is not repeated. */
  async create(
    token: string,
    name: string,
    settings: SiteProjectSettings,
    ownerKey?: SiteOwnerKey,
    attemptId?: string,
  ): Promise<ProjectCreationResult> {
    if (this.#isClosed) return failedCreation('项目创建服务已关闭，请重新打开客户端。')
    if (!validVelquarinLocalProjectName(name)) return failedCreation(VELQUARIN_LOCAL_PROJECT_NAME_ERROR)
    const offer = this.#offers.get(token)
    if (!offer || isExpired(offer)) return failedCreation('保存位置已失效，请重新选择文件夹。')
    if (isOtherOwner(offer, ownerKey)) return failedCreation(OWNER_CHANGED)
    if (offer.isCancelledBeforeStart && offer.result) return offer.result
    if (offer.project && offer.project.name !== name) {
      return failedCreation('这个保存位置已用于另一个项目，请重新选择文件夹。')
    }
    if (offer.project && fingerprint(offer.project.settings) !== fingerprint(settings)) {
      return failedCreation('项目已按原配置开始初始化，请保留原配置重试；如需更改配置，请新建项目。')
    }
    const { directory } = offer
    if (name.includes('#')) return failedCreation(`项目名称不能包含“#”：${UNFIT}`)
    // Addresses end there, and a dev server takes the one for the other. A name can't have a question mark.
    const character = /[#?]/.exec(directory)?.[0]
    if (character) {
      return failedCreation(`保存位置“${directory}”的路径包含“${character}”：${UNFIT}请选择其他文件夹。`)
    }
    offer.project ??= { directory, name, settings: normalizeSiteProjectSettings(settings) }
    // Nothing is awaited before this line, so two calls can't both start a run: the second gets
    // the promise of the first, and its own `attemptId` isn't used.
    offer.operation ??= this.#run({ offer, project: offer.project, ownerKey, attemptId })
    return await offer.operation
  }

  /** For good. Settles when no operation is left. */
  async close(): Promise<void> {
    // Set first, so that `create` starts nothing new while the running operations come to their
    // end.
    this.#isClosed = true
    const running = [...this.#offers.values()].filter((offer) => offer.running)
    for (const offer of running) offer.running?.controller.abort(new Error('The application is closing'))
    await Promise.all(running.map((offer) => offer.operation))
  }

  async #run({ offer, project, ownerKey, attemptId }: Attempt): Promise<ProjectCreationResult> {
    const controller = new AbortController()
    const { signal } = controller
    const startedAt = Date.now()
    const running = { controller, attemptId, progress: { status: 'creating', stage: 'files', startedAt } as const }
    offer.running = running
    offer.result = undefined
    const progress: ProjectCreationOperation['progress'] = (stage, detail) => {
      // After an abort the stage must stay `cancelling`, and a report that comes after the end has
      // nothing to update.
      if (signal.aborted || !offer.running) return
      const { root } = project
      const more = { ...(root !== undefined && { root }), ...(detail !== undefined && { detail }) }
      offer.running.progress = { status: 'creating', stage, startedAt, ...more }
    }
    const result = await makeProject(project, ownerKey, { signal, progress }, this.#steps)
    offer.running = undefined
    offer.result = result
    // The half hour starts again here, which leaves time for a retry even after a long run.
    offer.createdAt = Date.now()
    // A failure frees the place for another run; after a success the promise stays, and later
    // calls of `create` receive it. Because of the `await` above, `create` has stored the promise
    // before it is cleared here.
    if (result.status === 'create-failed') offer.operation = undefined
    // Without a root no folder was left, so the offer may take another name, other settings or
    // another account.
    if (project.root === undefined) offer.project = undefined
    return result
  }
}

function isExpired({ running, createdAt }: ProjectDirectoryOffer): boolean {
  // A running creation doesn't expire, however long it takes. For the others, exactly 30 minutes
  // are still accepted.
  return !running && Date.now() - createdAt > OFFER_TTL_MS
}

function isOtherOwner({ project }: ProjectDirectoryOffer, ownerKey: SiteOwnerKey | undefined): boolean {
  // Refuses only when both sides are known and differ. Without a project, its identity or a key
  // from the caller there is nothing to compare.
  const known = project?.identity?.ownerKey
  return known !== undefined && ownerKey !== undefined && known !== ownerKey
}

function fingerprint(settings: SiteProjectSettings): string {
  return JSON.stringify(normalizeSiteProjectSettings(settings))
}

/** The cancellation of an attempt may arrive before the attempt itself. Nothing that runs is touched. */
function cancelUnseen({ attempts, project }: ProjectDirectoryOffer, attemptId: string): ProjectCreationResult {
  const result = failedCreation('本次创建已停止，已生成的文件会保留。', {
    reason: 'cancelled',
    retryable: !!project?.files,
    ...(project?.root !== undefined && { root: project.root }),
  })
  // With 32 attempts the cancellation isn't kept, but `begin` wouldn't accept a new id then
  // either.
  if (attempts.size < MAX_ATTEMPTS) attempts.set(attemptId, { result })
  return result
}
