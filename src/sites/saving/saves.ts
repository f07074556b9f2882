import { randomUUID } from 'node:crypto'
import { messageOf } from '../../common/message-of.ts'
import {
  LocalSiteGitOutputLimitError,
  LocalSiteGitProcessActiveError,
  LocalSiteGitWorkflowError,
  SiteNeedsIntegrationError,
  SiteNeedsPullError,
} from '../errors.ts'
import { localSiteGitFailureHint } from '../git/failures.ts'
import { refuse } from '../git/refuse.ts'
import { type SiteSavePhase, type SiteSaveResult, saveSiteGit } from '../git/saves/save.ts'
import { causeOf } from '../git/stop-reason.ts'
import { hasSiteIntegrationWork } from '../git/work-state.ts'
import { rootKeyOf } from '../paths.ts'
import type { SiteGitSaveContext } from '../projects/copies/sections.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import type { SiteOwnershipScope } from '../sign-in.ts'
import { findBrokenOff, noteSave } from './broken-off.ts'
import type { SiteSaveMessageGenerator } from './commit-message.ts'
import { isCurrent } from './hand-offs.ts'
import type { SiteIntegrationContinuation, SiteIntegrationOffer } from './merge-offers.ts'
import type { SiteIntegrationService } from './merges.ts'
import { directSession, type SiteSaveAdmission, type SiteSaveSessionRunner } from './session-fence.ts'

/** How far a save to the cloud has come. */
export interface SiteSaveTask {
  id: string
  root: string
  state: 'running' | 'saved' | 'failed' | 'cancelled'
  phase: SiteSavePhase | 'done'
  /** In milliseconds since the epoch, as is the end. */
  startedAt: number
  finishedAt?: number
  /** There from the moment at which the commit may not get lost any more. */
  commitSha?: string
  /** There was nothing to save. */
  unchanged?: boolean
  dependenciesPending?: boolean
  /** For the user. */
  message?: string
  /** An agent can find out why Git has had too much to say. */
  diagnosticAvailable?: boolean
  /** What the user may agree to. */
  integration?: SiteIntegrationOffer
  /** This copy and the cloud have to be merged. */
  integrationAvailable?: boolean
  /** The conversation in which an agent has begun to merge them, and may wait for an answer. */
  mergeSessionId?: string
  /** A pull helps: it brings back the files of an emptied folder, or leads to a merge. */
  pullAvailable?: boolean
}

/** For a save that goes on after a merge. */
export interface SiteSaveContinuation {
  signal: AbortSignal
  /** Fails when the merge is no longer what the user agreed to. */
  assertAgreed(): Promise<void>
  /** What was merged here. */
  head: string
  /** What it was merged with. */
  remote: string
}

interface Task {
  record: SiteSaveTask
  sessionId: string
  /** Whose site it is. */
  owner: SiteOwnershipScope
  abort: AbortController
  /** Whatever ends the save: the sign-in, the user, the time, the application, or the merge before it. */
  signal: AbortSignal
  continuation?: SiteSaveContinuation
  /** Once its user knows how it has ended. */
  forget?: () => Promise<void>
  /** Ends a save in which nothing moves any more. */
  timer?: NodeJS.Timeout
  /** Settles when nothing of it runs any more. */
  done: Promise<void>
}

const LONGEST_SAVE_MS = 10 * 60_000

/** Saves sites to the cloud, one save for each site at a time. */
export class SiteSaveService {
  readonly #sites: LocalSitesService
  readonly #message: SiteSaveMessageGenerator
  readonly #timeoutMs: number
  readonly #session: SiteSaveSessionRunner
  readonly #integration: SiteIntegrationService | undefined
  /** By root; one that has ended stays until the next. */
  readonly #tasks = new Map<string, Task>()
  #isClosed = false

  constructor(
    sites: LocalSitesService,
    message: SiteSaveMessageGenerator,
    timeoutMs = LONGEST_SAVE_MS,
    session = directSession,
    integration?: SiteIntegrationService,
  ) {
    this.#sites = sites
    this.#message = message
    this.#timeoutMs = timeoutMs
    this.#session = session
    this.#integration = integration
  }

  /** Answers at once, while the save goes on. */
  async start(root: string, sessionId: string, continuation?: SiteSaveContinuation): Promise<SiteSaveTask> {
    return await this.#sites.ownership.run(async (owner) => {
      await continuation?.assertAgreed()
      if (this.#isClosed) refuse('保存服务已关闭，请重新打开项目。')
      // A save that an agent's merge would refuse must not take the place of the one that goes on after it.
      if (this.#find(root)?.record.state === 'running' || this.#sites.isGitSaving(root)) {
        refuse('此项目仍在保存，请等待完成或取消。')
      }
      if (!continuation) this.#integration?.invalidateOffers(root)
      const record: SiteSaveTask = {
        id: randomUUID(),
        root,
        state: 'running',
        phase: 'checking',
        startedAt: Date.now(),
      }
      const abort = new AbortController()
      const signal = AbortSignal.any([owner.signal, abort.signal, ...(continuation ? [continuation.signal] : [])])
      const task: Task = { record, sessionId, owner, abort, signal, continuation, done: Promise.resolve() }
      this.#tasks.set(rootKeyOf(root), task)
      task.done = this.#run(task)
      return { ...record }
    })
  }

  /** Nothing for another account. Also tells of a save that the application or the sign-in did not outlast. */
  async inspect(root: string): Promise<SiteSaveTask | undefined> {
    const task = this.#find(root)
    if (!task || !isCurrent(task.owner)) return await this.#brokenOff(root)
    const { record } = task
    if (record.state === 'saved' && record.dependenciesPending) {
      const isPending = await this.#sites.dependenciesPending(root).catch(() => true)
      if (this.#find(root) !== task || !isCurrent(task.owner)) return undefined
      record.dependenciesPending = isPending
      record.message = savedMessage(record.unchanged, isPending)
    }
    return { ...record }
  }

  /** The save has ended once its Git processes have. */
  cancel(root: string, id: string): SiteSaveTask {
    const task = this.#find(root)
    if (task?.record.id !== id) refuse('保存任务已变化，请重新检查。')
    task.owner.assertCurrent()
    if (task.record.state === 'running') {
      task.record.message = '正在停止保存并等待 Git 退出；已有文件和提交会保留。'
      stop(task, '保存已取消。')
    }
    return { ...task.record }
  }

  async dispose(): Promise<void> {
    this.#isClosed = true
    const tasks = [...this.#tasks.values()]
    for (const task of tasks) if (task.record.state === 'running') stop(task, '客户端正在关闭，保存已停止。')
    await Promise.all(tasks.map(({ done }) => done))
  }

  async #brokenOff(root: string): Promise<SiteSaveTask | undefined> {
    const { home, ownership } = this.#sites
    const find = () => ownership.run(({ session }) => findBrokenOff({ home, root }, session))
    const found = await find().catch(() => undefined)
    return found && { ...found, root, state: 'cancelled', phase: 'checking', message: BROKEN_OFF }
  }

  #find(root: string): Task | undefined {
    return this.#tasks.get(rootKeyOf(root))
  }

  /** Never fails: the record tells. */
  async #run(task: Task): Promise<void> {
    const { record, owner, signal } = task
    const releaseOwner = owner.retain()
    const timedOut = () => stop(task, '保存超时，已停止；请重新检查本地及远端状态。')
    task.timer = setTimeout(timedOut, this.#timeoutMs).unref()
    const fence = new Fence(task)
    let outcome: Partial<SiteSaveTask> = { state: 'failed' }
    try {
      const { commitSha, unchanged } = await this.#save(task, fence)
      const dependenciesPending = await this.#sites.dependenciesPending(record.root).catch(() => false)
      const message = savedMessage(unchanged, dependenciesPending)
      outcome = { commitSha, unchanged, dependenciesPending, message, phase: 'done', state: 'saved' }
    } catch (failure) {
      const cause = causeOf(failure, fence.signal)
      const message = (localSiteGitFailureHint(cause) ?? messageOf(cause)) || '保存失败，请重新检查。'
      if (!signal.aborted) await this.#offerHelp(task, fence, cause)
      const isCancelled = signal.aborted && !(cause instanceof LocalSiteGitProcessActiveError)
      const more = [record.commitSha && COMMIT_KEPT, record.mergeSessionId && MERGE_WAITS]
      outcome = {
        message: [message, ...more].filter(Boolean).join(''),
        state: isCancelled ? 'cancelled' : 'failed',
      }
    } finally {
      clearTimeout(task.timer)
      const isTold = outcome.state === 'saved' || !(this.#isClosed || owner.signal.aborted)
      // Before anybody hears of the end: a start right after it would take the save for one that was broken off.
      if (isTold) await task.forget?.().catch(() => undefined)
      Object.assign(record, outcome, { finishedAt: Date.now() })
      releaseOwner()
    }
  }

  async #save(task: Task, fence: Fence): Promise<SiteSaveResult> {
    const { record, sessionId, owner, continuation } = task
    const { root } = record
    return await this.#session(sessionId, root, fence.signal, (admission) => {
      fence.admission = admission
      const inContext = async (context: SiteGitSaveContext) => {
        fence.context = context
        const { subject, signal } = context
        // Without a note the save is as good, and its end is told all the same.
        task.forget = await noteSave({ home: this.#sites.home, root }, owner.session, record).catch(() => undefined)
        return await saveSiteGit({
          root: subject.root,
          branch: subject.git.branch,
          remoteUrl: subject.git.remoteUrl,
          signal,
          run(args, options) {
            admission.assertAgentsIdle()
            return context.run(args, options)
          },
          assertMayWrite: () => fence.assertMayWrite(),
          ...(continuation && { expectedHead: continuation.head, expectedRemote: continuation.remote }),
          message: (diff) => this.#message(sessionId, { root, diff }, signal),
          phase: (phase) => void Object.assign(record, { phase }),
          advanced: () => void task.timer?.refresh(),
          committed: (commitSha) => void Object.assign(record, { commitSha }),
        })
      }
      return this.#sites.withGitSaveContext(root, inContext, admission.signal)
    })
  }

  /** Says what an agent could do about the failure. */
  async #offerHelp(task: Task, fence: Fence, cause: unknown): Promise<void> {
    const { record, continuation } = task
    const { root } = record
    if (cause instanceof LocalSiteGitOutputLimitError) record.diagnosticAvailable = true
    if (cause instanceof SiteNeedsPullError) record.pullAvailable = true
    try {
      if (!this.#integration) {
        record.integrationAvailable = hasSiteIntegrationWork(await this.#sites.integrationSnapshot(root, false, false))
      } else if (cause instanceof SiteNeedsIntegrationError && !continuation) {
        const next = this.#continuation(task, fence)
        record.integration = await this.#integration.offer(cause, 'save', next).catch(() => undefined)
        await next.assertAgreed()
        record.integrationAvailable = true
        if (cause.reason === 'unfinished') record.mergeSessionId = await this.#integration.findConversation(root)
      }
    } catch {
      // The user has been told of the failure itself.
    }
  }

  /** Goes on with the save once the agent has merged what stood in its way. */
  #continuation(task: Task, fence: Fence): SiteIntegrationContinuation {
    const { record, sessionId, owner, signal: ended } = task
    const { root } = record
    let hasResumed = false
    // Nobody watches the sign-in any more once a save has ended.
    const assertAgreed = async () => {
      owner.assertCurrent()
      ended.throwIfAborted()
      await fence.assertMayWrite()
      if (!hasResumed && this.#find(root) !== task) refuse('原保存任务已变化，请重新操作。')
    }
    return {
      sessionId,
      assertAgreed,
      resume: async ({ head, upstream }, signal) => {
        await assertAgreed()
        if (!head || !upstream) refuse('无法核实合并后的目标提交。')
        hasResumed = true
        const { id } = await this.start(root, sessionId, { signal, assertAgreed, head, remote: upstream })
        const next = this.#find(root)
        if (next?.record.id !== id) refuse('续接保存任务已变化。')
        await next.done
        return { ...next.record }
      },
    }
  }
}

const COMMIT_KEPT = ' 本地提交已保留，云端结果尚未确认；重新保存会先核对已有提交。'

const MERGE_WAITS = ' 上次合并尚未完成，AI 可能正在会话中等你决定保留哪个版本。请先到该会话中答复，再重新保存。'

const BROKEN_OFF = '上次保存在退出登录或关闭应用时中断，改动可能尚未保存到云端。文件和提交都保留在本机，请重新保存。'

/** What the user reads of a save that has succeeded. */
function savedMessage(unchanged = false, dependenciesPending = false): string {
  const saved = unchanged ? '已核实当前提交保存在云端。' : '已保存云端，发布后网站才会更新。'
  return dependenciesPending ? `${saved} 项目依赖已变化，请同步依赖并重新预览。` : saved
}

function stop({ abort }: Task, reason: string): void {
  abort.abort(new LocalSiteGitWorkflowError(reason))
}

/** All that a save needs to stay as it is. It can still be asked after the save has ended. */
class Fence {
  admission?: SiteSaveAdmission
  context?: SiteGitSaveContext
  readonly #signal: AbortSignal
  readonly #continuation: SiteSaveContinuation | undefined

  constructor({ signal, continuation }: Task) {
    this.#signal = signal
    this.#continuation = continuation
  }

  /** The innermost, which aborts with all others. */
  get signal(): AbortSignal {
    return this.context?.signal ?? this.admission?.signal ?? this.#signal
  }

  async assertMayWrite(): Promise<void> {
    this.admission?.assertAgentsIdle()
    await this.context?.assertLinked()
    await this.#continuation?.assertAgreed()
  }
}
