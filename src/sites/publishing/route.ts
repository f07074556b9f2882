/*
 * Answers one request from the page about its cloud sites. A GET stands for the wish to list them;
 * any other method has its wish read from the body. The wish then runs inside one ownership
 * operation, whose scope travels in the call object together with the signal that the page has
 * gone. Wishes that need no cloud are answered first, the rest go on to the functions that join,
 * link, download or build. Once a wish is known, failures are answered as error objects under
 * status 200.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { VelquarinSiteGitError } from 'kvr-plugin-velquarin-provider'
import { error } from '../../common/desktop-loopback.ts'
import { SiteOwnershipError } from '../errors.ts'
import { localSiteGitFailureHint } from '../git/failures.ts'
import { causeUnder } from '../git/stop-reason.ts'
import { forPage } from '../git/trust/trust.ts'
import { answerSiteRequest, readSiteRequest } from '../requests.ts'
import { accessStatus, checkMembership, chooseParentDirectory, joinRepository, verifyAccess } from './admission.ts'
import { buildSite } from './build.ts'
import {
  errorAnswer,
  findCloudSite,
  readCloudSites,
  type SiteGitCall,
  type SiteGitParts,
  SiteGitRefusal,
} from './call.ts'
import { maintainSite } from './download.ts'
import { siteGitAccess } from './membership.ts'
import { untilGone } from './page-connection.ts'
import { SiteGitWish } from './wishes.ts'

/** How the page sees the sites in the cloud, and brings them here, links and builds them. */
export async function handleVelquarinSiteGitRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  parts: SiteGitParts,
  reportError: (cause: unknown) => void = () => undefined,
): Promise<void> {
  const answer = (value: object) => answerSiteRequest(response, 200, value)
  const isRead = request.method === 'GET'
  if (isRead && isForeignRead(request, expectedOrigin)) return answerSiteRequest(response, 403, error('forbidden'))
  // Strangers are turned away also while nobody is signed in.
  const wish = isRead
    ? ({ action: 'list' } as const)
    : await readSiteRequest({ request, response, expectedOrigin }, SiteGitWish, { invalid: 'invalid site git request' })
  // readSiteRequest holds the response and has already answered a request that it turned down, so
  // nothing may be written here.
  if (!wish) return
  try {
    await parts.ownership.run(async (scope) => {
      const call = { parts, scope, access: siteGitAccess(parts.ownership), gone: untilGone(response), reportError }
      // carryOut runs only if answerAtOnce gives undefined, so a reset or a download status
      // doesn't wait for the cloud.
      const value = answerAtOnce(wish, call) ?? (await carryOut(wish, call))
      if (value) answer(value)
    })
  } catch (cause) {
    // Headers can't be sent twice, and a second attempt would throw out of this handler.
    if (response.headersSent) return
    // An ownership error keeps its own message and isn't reported. Any other cause goes to
    // reportError, and the page sees only a general text.
    if (cause instanceof SiteOwnershipError) return answer(errorAnswer('unauthorized', cause.message))
    reportError(cause)
    answer(errorAnswer('failed', '操作失败，请刷新列表后重试。'))
  }
}

/** A bare request may read the list. No website's is bare, nor does one get in under a name that leads here. */
function isForeignRead({ headers }: IncomingMessage, expectedOrigin: string): boolean {
  // A header counts only when it is present, which is what lets a bare request through. The host
  // is lowercased because URL gives its host in lowercase: `LOCALHOST:4000` matches an expected
  // `localhost:4000`, while port 4001 doesn't. Any fetch site but `same-origin` is foreign, `none`
  // included.
  const { host, origin, 'sec-fetch-site': site } = headers
  return (
    (host !== undefined && host.toLowerCase() !== new URL(expectedOrigin).host) ||
    (origin !== undefined && origin !== expectedOrigin) ||
    (site !== undefined && site !== 'same-origin')
  )
}

/** What needs nobody in the cloud. */
function answerAtOnce(wish: SiteGitWish, { scope, access }: SiteGitCall): object | undefined {
  if (wish.action === 'reset-access') {
    const { siteId, accessVersion } = wish
    access.revoke(scope, siteId, accessVersion)
    return { status: 'access-status', siteId, joined: false }
  }
  if (wish.action === 'download-status') {
    const { siteId, accessVersion } = wish
    // Nothing is awaited between these two reads, so the result and the running flag describe the
    // same moment.
    const result = access.downloadResult(scope, siteId, accessVersion)
    const running = access.downloadRunning(scope, siteId, accessVersion)
    return { status: 'download-status', siteId, accessVersion, running, ...(result && { result }) }
  }
  return undefined
}

/** Nothing when nobody waits for an answer any more. Whatever happens to a wish whose user has gone, only that is told. */
async function carryOut(wish: SiteGitWish, call: SiteGitCall): Promise<object | undefined> {
  const { gone, scope, reportError } = call
  // The list goes before the check for a departed page and outside this try, as listSites turns
  // its failures into answers itself.
  if (wish.action === 'list') return await listSites(call)
  if (gone.aborted) return undefined
  try {
    const answer = await forPage(wish, () => answerOf(wish, call))
    // The work may have outlasted the sign-in. An answer is given only if the scope still holds;
    // otherwise the throw is handled by the catch below.
    scope.assertCurrent()
    return answer
  } catch (failure) {
    // Has to come first: a failure after the user has left is neither answered nor reported.
    if (gone.aborted) return undefined
    const cause = causeUnder(scope, failure)
    if (cause instanceof SiteGitRefusal) return errorAnswer(cause.code, cause.message)
    if (cause instanceof VelquarinSiteGitError) return cloudFailure(cause)
    // Refusals and cloud errors are expected and carry a text for the user. Only what is left is
    // reported.
    reportError(cause)
    return errorAnswer('failed', localSiteGitFailureHint(cause) ?? '操作失败，请稍后重试。')
  }
}

async function answerOf(wish: SiteGitWish, call: SiteGitCall): Promise<object | undefined> {
  // Actions answered earlier have no case. One that is missing here yields undefined, and then the
  // page gets no answer at all, so a new action needs its own case.
  switch (wish.action) {
    case 'join':
      return await joinRepository(wish, call)
    case 'check-membership':
      return await checkMembership(wish, call)
    case 'access-status':
      return accessStatus(call, (await findCloudSite(call, wish.siteId)).site)
    case 'verify-access':
      return await verifyAccess(wish.siteId, call)
    case 'choose-parent-directory':
      return await chooseParentDirectory(wish.siteId, call)
    case 'link': {
      // The result is dropped. The call is made so that a site that can't be found stops the link
      // before anything is stored.
      await findCloudSite(call, wish.siteId)
      return { status: 'linked', site: await call.parts.sites.linkCloudSite(wish.root, wish.siteId) }
    }
    case 'maintain':
      return await maintainSite(wish, call)
    case 'build':
      return await buildSite(wish, call)
  }
}

async function listSites(call: SiteGitCall): Promise<object> {
  try {
    const sites = await readCloudSites(call)
    // Older copies find their sites meanwhile.
    call.parts.sites.autoLinkLegacySites().catch(() => undefined)
    // Sent without waiting for the linking above, whose failure is swallowed, so the list may be
    // older than the links.
    return { status: 'ready', sites }
  } catch (cause) {
    if (cause instanceof VelquarinSiteGitError) return cloudFailure(cause)
    call.reportError(cause)
    return errorAnswer('failed', '站点列表暂时不可用，请稍后重试。')
  }
}

function cloudFailure({ kind, message }: VelquarinSiteGitError): object {
  return errorAnswer(kind === 'unauthorized' ? 'unauthorized' : 'failed', message)
}
