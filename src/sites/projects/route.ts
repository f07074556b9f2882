import type { IncomingMessage, ServerResponse } from 'node:http'
import { error, isSameOriginLoopbackRequest } from '../../common/desktop-loopback.ts'
import { SiteEntryPreflight } from '../editor/entry.ts'
import { readEditorUpdateRecovery } from '../editor/install.ts'
import { SiteEditorUpdateChecker } from '../editor/newer-version.ts'
import {
  DependencySyncError,
  EditorUpdateError,
  LocalSiteCloneConflictError,
  LocalSiteInstallError,
  LocalSiteRemovalError,
} from '../errors.ts'
import { localSiteGitFailureHint } from '../git/failures.ts'
import { forPage } from '../git/trust/trust.ts'
import { answerSiteRequest, readSiteRequest } from '../requests.ts'
import type { ProjectCreationResult } from './creation/steps.ts'
import type { LocalSitesService } from './local-sites.ts'
import { projectIn } from './project-folder.ts'
import { LocalSitesWish } from './wishes.ts'

const CLONE_TARGET_TAKEN = '目标目录已存在，且不是同一远程仓库的克隆。请更换拉取目录，或手动清理该目录后重试。'
const CLONE_FAILED = '克隆失败。请检查网络、远程地址与分支名后重试。'
const RECOVERY_FAILED = '恢复未完成，文件均已保留。请检查文件夹权限和占用情况后重试。'
const INSTALL_FAILED = '依赖安装失败。请检查网络、包管理器配置和项目写入权限后重试。'

interface Parts {
  sites: LocalSitesService
  pickDirectory(): Promise<string | null>
  reportError(cause: unknown): void
}

/** How the page sees the sites on this machine, and works on them. */
export async function handleLocalSitesRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  sites: LocalSitesService,
  pickDirectory: () => Promise<string | null>,
  reportError: (cause: unknown) => void = () => undefined,
  sendPrompt?: (sessionId: string, prompt: string) => Promise<unknown>,
): Promise<void> {
  const answer = (status: number, value: object) => answerSiteRequest(response, status, value)
  const fail = (status: number, message: string, cause: unknown) => {
    reportError(cause)
    answer(status, error(message))
  }
  if (request.method === 'GET') {
    if (!isSameOriginLoopbackRequest(request, expectedOrigin, false)) return answer(403, error('forbidden'))
    const ready = await withSites(sites, { status: 'ready' }).catch(
      (cause) => void fail(500, 'local sites unavailable', cause),
    )
    return ready && answer(200, ready)
  }
  const wish = await readSiteRequest({ request, response, expectedOrigin }, LocalSitesWish, {
    invalid: 'invalid local sites request',
  })
  if (!wish) return

  if (wish.action === 'diagnose') {
    if (!sendPrompt) return answer(503, error('session prompt is unavailable'))
    try {
      await sendPrompt(wish.sessionId, wish.prompt)
    } catch (cause) {
      return fail(502, 'diagnostic task could not be delivered', cause)
    }
    return answer(200, { status: 'accepted' })
  }
  try {
    const result = await forPage(wish, () => carryOut(wish, { sites, pickDirectory, reportError }))
    return result ? answer(200, result) : answer(404, error('local site not found'))
  } catch (cause) {
    if (cause instanceof LocalSiteRemovalError) return answer(409, error(cause.message))
    fail(500, cause instanceof LocalSiteInstallError ? cause.message : 'local sites request failed', cause)
  }
}

/** Nothing when there is no such site. */
async function carryOut(
  wish: Exclude<LocalSitesWish, { action: 'diagnose' }>,
  parts: Parts,
): Promise<object | undefined> {
  const { sites } = parts
  switch (wish.action) {
    case 'start':
    case 'restart':
    case 'open':
      return await enter(wish, parts)
    case 'stop':
      return (await sites.stop(wish.id)) === undefined ? undefined : await withSites(sites, { status: 'ready' })
    case 'remove':
      return { status: 'ready', sites: await sites.remove(wish.id) }
    case 'add':
      return await add(parts)
    case 'install-dependencies':
      return await install(wish.token, parts)
    case 'recover-packages':
      return await recoverPackages(wish.id, parts)
    case 'clone':
      return await clone(wish, parts)
    case 'choose-project-directory':
      return await chooseProjectDirectory(parts)
    case 'create-project': {
      const { token, name, attemptId, settings, ownerKey } = wish
      return await ofCreation(sites, await sites.beginProject(token, name, attemptId, settings, ownerKey))
    }
    case 'project-progress':
      return await ofCreation(sites, sites.projectProgress(wish.token, wish.attemptId))
    case 'cancel-project':
      return await ofCreation(sites, sites.cancelProject(wish.token, wish.attemptId))
    case 'check-editor-update':
      return await checkEditorUpdate(wish.root, sites)
    case 'update-editor':
      return sites.beginEditorUpdate(wish.root, wish.token, wish.attemptId, wish.confirmedDeclaration)
    case 'editor-update-progress':
      return sites.editorUpdateProgress(wish.root, wish.token, wish.attemptId)
    case 'cancel-editor-update':
      return sites.cancelEditorUpdate(wish.root, wish.token, wish.attemptId)
  }
}

/** Without a permit the page first hears how things stand; the permit is part of that. */
async function enter(
  { action, id, preflightToken }: Extract<LocalSitesWish, { action: 'start' | 'restart' | 'open' }>,
  { sites, reportError }: Parts,
): Promise<object | undefined> {
  const [site] = await sites.list({ id })
  if (!site) return undefined
  const { preflight } = companionsOf(sites)
  const isAdmitted = await preflight.accept(site, action === 'open' ? 'open' : 'start', preflightToken)
  if (!isAdmitted) return await preflight.prepare(site)
  if (action === 'open') return await sites.probe(id)
  // Other permits may push this one out while the packages are looked at.
  const owner = preflight.owner(preflightToken)
  const offer = await sites.setupOfferForSite(id)
  if (offer) return await withSites(sites, { status: 'setup-required', ...offer })

  try {
    const isThere = action === 'start' ? await sites.start(id, owner) : await sites.restart(id, owner)
    return isThere ? await withSites(sites, { status: 'ready' }) : undefined
  } catch (cause) {
    reportError(cause)
    const all = await sites.list()
    const failed = all.find((one) => one.id === id)
    return failed && { status: 'start-failed', site: failed, sites: all }
  }
}

async function add({ sites, pickDirectory }: Parts): Promise<object> {
  const chosen = await pickDirectory()
  if (chosen === null) return await withSites(sites, { status: 'cancelled' })
  const root = await projectIn(chosen)
  const { site, ...refusal } = await sites.add(root)
  return await withSites(sites, site ? { status: 'ready' } : { status: 'invalid', root, ...refusal })
}

async function install(token: string, { sites, reportError }: Parts): Promise<object> {
  try {
    return await withSites(sites, { status: 'installed', ...(await sites.installDependencies(token)) })
  } catch (cause) {
    // What package managers say may hold what only the user may see.
    reportError(new Error('local site dependency installation failed'))
    const message = cause instanceof DependencySyncError ? cause.message : INSTALL_FAILED
    return await withSites(sites, { status: 'install-failed', message })
  }
}

async function recoverPackages(id: string, { sites, reportError }: Parts): Promise<object | undefined> {
  try {
    return (await sites.recoverPackages(id)) ? await withSites(sites, { status: 'ready' }) : undefined
  } catch (cause) {
    reportError(cause)
    const isSaid = cause instanceof DependencySyncError || cause instanceof EditorUpdateError
    return await withSites(sites, { status: 'install-failed', message: isSaid ? cause.message : RECOVERY_FAILED })
  }
}

async function clone(
  wish: Extract<LocalSitesWish, { action: 'clone' }>,
  { sites, reportError }: Parts,
): Promise<object> {
  try {
    return await withSites(sites, { status: 'cloned', site: await sites.clone(wish) })
  } catch (cause) {
    reportError(cause)
    const isTaken = cause instanceof LocalSiteCloneConflictError
    const message = isTaken ? CLONE_TARGET_TAKEN : (localSiteGitFailureHint(cause) ?? CLONE_FAILED)
    return await withSites(sites, { status: 'clone-failed', message })
  }
}

async function chooseProjectDirectory({ sites, pickDirectory }: Parts): Promise<object> {
  const directory = await pickDirectory()
  const offer = directory === null ? undefined : await sites.chooseProjectDirectory(directory)
  return offer ? { status: 'project-directory', ...offer } : await withSites(sites, { status: 'cancelled' })
}

async function ofCreation(sites: LocalSitesService, result: ProjectCreationResult): Promise<object> {
  const isUnderWay = result.status === 'creating' || result.status === 'project-pending'
  return isUnderWay ? result : await withSites(sites, result)
}

async function checkEditorUpdate(root: string, sites: LocalSitesService): Promise<object | undefined> {
  const site = await sites.registry.byRoot(root)
  if (!site) return undefined
  const answer = { status: 'editor-update', root }
  if (sites.isEditorUpdating(root)) return answer
  const recovery = await readEditorUpdateRecovery(root)
  if (recovery) return { ...answer, update: recovery }
  const update = await companionsOf(sites).checker.check(root)
  // Packages that don't belong to the project's files would keep the update out.
  const offer = update && (await sites.setupOfferForSite(site.id))
  if (offer) return { ...answer, setup: offer.setup }
  return update ? { ...answer, update: await sites.offerEditorUpdate(root, update) } : answer
}

/** With the list as it is after what was done. */
async function withSites(sites: LocalSitesService, answer: object): Promise<object> {
  return { ...answer, sites: await sites.list() }
}

const companions = new WeakMap<LocalSitesService, ReturnType<typeof newCompanions>>()

function companionsOf(sites: LocalSitesService) {
  const known = companions.get(sites) ?? newCompanions(sites)
  companions.set(sites, known)
  return known
}

function newCompanions(sites: LocalSitesService) {
  return { preflight: new SiteEntryPreflight(sites), checker: new SiteEditorUpdateChecker() }
}
