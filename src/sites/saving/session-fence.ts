import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import { SessionId } from '@kestrove-ai/kvr-session'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { LocalSiteGitWorkflowError } from '../errors.ts'
import { refuse } from '../git/refuse.ts'
import { sameLocalSiteProjectRoot } from '../paths.ts'
import { hasActiveJobs } from '../session-jobs.ts'

export interface SiteSaveAdmission {
  /** Aborts when the save has to stop. */
  signal: AbortSignal
  /** Fails while anybody else is at work on the project. */
  assertAgentsIdle(): void
}

/** Runs a save for as long as it may go on. */
export type SiteSaveSessionRunner = <Result>(
  sessionId: string,
  root: string,
  signal: AbortSignal,
  operation: (admission: SiteSaveAdmission) => Promise<Result>,
) => Promise<Result>

/** Nothing but the signal ends the save. */
export const directSession: SiteSaveSessionRunner = (_sessionId, _root, signal, operation) =>
  operation({ signal, assertAgentsIdle: () => signal.throwIfAborted() })

const RECHECK_MS = 50

/** The save ends as soon as any agent or background job works on the project, whichever conversation it is of. */
export function createSiteSaveSessionRunner(ctx: Context): SiteSaveSessionRunner {
  return async (sessionId, root, signal, operation) => {
    const saver = ctx.get('agents')?.get(SessionId(sessionId))
    const jobs = ctx.get('jobs')
    if (!saver || !jobs) refuse('站点会话或后台任务服务尚未就绪，请重新打开站点后保存。')
    const { agents, workingDirectory } = ctx
    const stop = new AbortController()
    const either = AbortSignal.any([signal, stop.signal])
    const isHere = (directory: string | undefined) =>
      directory !== undefined && sameLocalSiteProjectRoot(root, directory)
    const belongs = (agent: Agent | undefined) =>
      agent !== undefined && (agent === saver || isHere(workingDirectory.get(agent.session)))

    function assertAgentsIdle(): void {
      either.throwIfAborted()
      if (agents.get(saver!.id) !== saver || !isHere(workingDirectory.get(saver!.session))) {
        refuse('站点会话或工作目录已变化，请重新打开后保存。')
      }
      const isBusy = agents
        .list()
        .some((agent) => belongs(agent) && (agent.status !== 'idle' || hasActiveJobs(jobs!, agent.id)))
      if (isBusy) refuse('此项目还有 AI 或后台任务正在执行，请完成后再保存。' satisfies Sentence)
    }
    const cancel = () =>
      stop.abort(
        new LocalSiteGitWorkflowError('此项目开始了其他任务，保存已停止；已有文件和提交会保留。' satisfies Sentence),
      )
    const recheck = () => {
      try {
        assertAgentsIdle()
      } catch (failure) {
        stop.abort(failure)
      }
    }

    const releases = [
      // A save may take long, and its user look at other conversations meanwhile.
      ctx.on('session/in-use', ({ id }) => id === saver.id || undefined),
      ctx.on('agent/status', ({ agent, status }) => {
        if (status !== 'idle' && belongs(agent)) cancel()
      }),
      jobs.events.subscribe({}, ({ type, job }) => {
        if (type === 'registered' && belongs(agents.get(job.owner))) cancel()
      }),
    ]
    try {
      either.throwIfAborted()
      if (!isHere(await workingDirectory.ensure(saver, either))) {
        refuse('保存会话与站点目录不匹配，请重新打开站点。')
      }
      assertAgentsIdle()
      const timer = setInterval(recheck, RECHECK_MS).unref()
      releases.push(() => clearInterval(timer))
      const result = await operation({ signal: either, assertAgentsIdle })
      assertAgentsIdle()
      return result
    } finally {
      for (const release of releases) release()
    }
  }
}
