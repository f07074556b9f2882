import type { IncomingMessage, ServerResponse } from 'node:http'
import { ASTRO_VISUAL_EDITOR_MAX_REPO_REQUEST_BYTES } from 'kvr-plugin-astro-visual-editor'
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { SITE_REPAIR_MAX_REQUEST_BYTES } from 'kvr-plugin-velquarin-provider/contracts'
import { messageOf } from '../../common/message-of.ts'
import {
  LocalSiteCloneConflictError,
  LocalSiteGitOutputLimitError,
  LocalSiteGitUnmanagedError,
  SiteNeedsIntegrationError,
  UntrustedRepositoryError,
} from '../errors.ts'
import { localSiteGitFailureHint } from '../git/failures.ts'
import type { LocalSiteGitStatus } from '../git/status.ts'
import { forPage } from '../git/trust/trust.ts'
import type { SiteGitWorkState } from '../git/work-state.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import type { SitePublishTracker } from '../publishing/tracker.ts'
import { answerSiteRequest, readSiteRequest } from '../requests.ts'
import type { SiteIntegrationService } from './merges.ts'
import type { SiteSaveService } from './saves.ts'
import { VisualEditorWish } from './wishes.ts'

export interface VisualEditorRepoServices {
  repo: LocalSitesService
  integration: SiteIntegrationService
  save: SiteSaveService
  publish: SitePublishTracker['start']
  publishStatus: SitePublishTracker['inspect']
  /** Nothing when that can't be found out. */
  resolveCloudSite(root: string): Promise<CloudSite | undefined>
}

/** How the visual editor sees the repository of its site, and has it saved, merged and published. */
export async function handleVisualEditorRepoRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  services: VisualEditorRepoServices,
  reportError: (cause: unknown) => void = () => undefined,
): Promise<void> {
  const wish = await readSiteRequest({ request, response, expectedOrigin }, VisualEditorWish, {
    invalid: 'invalid visual editor repo request',
    maxBytes: SITE_REPAIR_MAX_REQUEST_BYTES,
    mayHave,
  })
  if (!wish) return
  try {
    answerSiteRequest(response, 200, await forPage(wish, () => carryOut(wish, services)))
  } catch (cause) {
    reportError(cause)
    answerSiteRequest(response, 200, await failureAnswer(cause, wish, services))
  }
}

/** Only what an agent is told of a failure can be long. */
function mayHave({ action }: VisualEditorWish, bytes: number): boolean {
  const isForAgent = action === 'repair' || action === 'resolve' || action === 'diagnose-output-limit'
  return isForAgent || bytes <= ASTRO_VISUAL_EDITOR_MAX_REPO_REQUEST_BYTES
}

async function carryOut(wish: VisualEditorWish, services: VisualEditorRepoServices): Promise<object> {
  const { repo, integration, save, resolveCloudSite } = services
  const { root } = wish
  switch (wish.action) {
    case 'status': {
      if (!(await repo.cloudSetupProject(root)).git) return { status: 'local' }
      const facts = await repo.integrationSnapshot(root, wish.refresh, false)
      return { status: 'repo', repo: toRepoStatus(facts, await resolveCloudSite(root)) }
    }
    case 'pull': {
      integration.invalidateOffers(root)
      const { repo: facts, changed, dependenciesPending } = await repo.gitPull(root)
      const status = toRepoStatus(facts, await resolveCloudSite(root))
      return { status: 'pulled', repo: status, changed, ...(dependenciesPending && { dependenciesPending }) }
    }
    case 'pull-progress':
      return { status: 'pull-progress', phase: (await repo.gitPullProgress(root)) ?? null }
    case 'save':
      return { status: 'save-task', task: await save.start(root, wish.sessionId) }
    case 'save-status':
      return { status: 'save-task', task: (await save.inspect(root)) ?? null }
    case 'save-cancel':
      return { status: 'save-task', task: save.cancel(root, wish.taskId) }
    case 'publish':
      return await publish(wish, services)
    case 'publish-status':
      return { status: 'publish-task', task: await services.publishStatus(root, wish.retry, wish.target) }
    case 'integration-status':
      return { status: 'integration-task', task: (await integration.inspect(root)) ?? null }
    case 'integration-prepare':
      return { status: 'integration-ready', ...(await integration.prepare(root, wish.token)) }
    case 'integration-decline':
      integration.decline(root, wish.token)
      return { status: 'cancelled' }
    case 'integrate': {
      const { sessionId, fingerprint, token } = wish
      return { status: 'integration-task', task: await integration.start(root, sessionId, fingerprint, token) }
    }
    case 'integration-cancel':
      return { status: 'integration-task', task: integration.cancel(root, wish.taskId) }
    case 'repair':
      await integration.repair(root, wish.sessionId, wish.context, wish.requestId)
      return { status: 'accepted' }
    case 'resolve':
      await integration.resolve(root, wish.sessionId, wish.context, wish.requestId)
      return { status: 'accepted' }
    case 'diagnose-output-limit':
      await integration.diagnoseOutputLimit(root, wish.sessionId, wish.operation, wish.context, wish.requestId)
      return { status: 'accepted' }
  }
}

async function publish(
  { root, target, source, confirmation }: Extract<VisualEditorWish, { action: 'publish' }>,
  services: VisualEditorRepoServices,
): Promise<object> {
  const outcome = await services.publish(root, target, source, confirmation)
  if (outcome.status === 'not-cloned') {
    return failed('本地还没有可用于构建的提交。请先拉取代码并至少提交一次，再发布。')
  }
  if (outcome.status !== 'published') return outcome
  const { status, cloudSiteId, commitSha, task } = outcome
  return { status, cloudSiteId, target, commitSha, task }
}

/** What the editor shows of a repository. */
interface VisualEditorRepoStatus extends Omit<LocalSiteGitStatus, 'root' | 'remoteUrl' | 'provider'> {
  workState?: SiteGitWorkState
  cloudSiteId?: string
  cloudSiteName?: string
  cnPreviewUrl?: string | null
  usPreviewUrl?: string | null
}

function toRepoStatus(
  facts: LocalSiteGitStatus & { workState?: SiteGitWorkState },
  site: CloudSite | undefined,
): VisualEditorRepoStatus {
  const { root: _root, remoteUrl: _remoteUrl, provider: _provider, ...shown } = facts
  if (!site) return shown
  const { siteId, name, cnPreviewUrl = null, usPreviewUrl = null } = site
  return { ...shown, cloudSiteId: siteId, cloudSiteName: name, cnPreviewUrl, usPreviewUrl }
}

async function failureAnswer(
  cause: unknown,
  { action }: VisualEditorWish,
  { integration }: VisualEditorRepoServices,
): Promise<object> {
  if (cause instanceof UntrustedRepositoryError) return { ...failed(cause.message), isUntrusted: true }
  if (cause instanceof LocalSiteGitOutputLimitError) return { ...failed(cause.message), diagnosticAvailable: true }
  if (action !== 'pull' || !(cause instanceof SiteNeedsIntegrationError)) return failed(failureMessage(cause))
  try {
    const offer = await integration.offer(cause, 'pull')
    return { status: 'needs-integration', message: cause.message, integration: offer }
  } catch {
    return { ...failed(cause.message), integrationAvailable: true }
  }
}

function failed(message: string): { status: 'failed'; message: string } {
  return { status: 'failed', message }
}

function failureMessage(cause: unknown): string {
  if (cause instanceof LocalSiteGitUnmanagedError) {
    return '这个项目不是由桌面端拉取的站点，暂时无法在这里拉取或保存。请回到“网站”列表用“维护”把它拉取到本地。'
  }
  const hint = localSiteGitFailureHint(cause)
  if (hint) return hint
  if (cause instanceof LocalSiteCloneConflictError) {
    return '本地和云端都有新的提交，无法直接快进。请点击“让 AI 处理”，核对本地整合策略；完成后再单独保存云端。'
  }
  return ['操作失败，请检查网络后重试。', messageOf(cause)].filter(Boolean).join('\n')
}
