import type { ProtocolSession } from '../browser/protocol.ts'
import { cancelled } from '../emitter.ts'
import { OWN_FRAMES_ONLY } from '../permissions.ts'
import type { PausedRequest } from './answer.ts'
import { answerOf } from './answer.ts'
import type { PageFrame } from './frames.ts'
import type { DesktopPage } from './page.ts'
import { fromBrowser, privateScheme, sharesAddress } from './private-address.ts'
import type { Challenge } from './sign-in.ts'

const UNAUTHORIZED = Buffer.from('<!doctype html><title>401</title><h1>401 Unauthorized</h1>').toString('base64')

interface Paused {
  requestId: string
  request: PausedRequest
  frameId: string
  resourceType: string
  redirectedRequestId?: string
  /** Present when the answer has come, and waits in its turn. */
  responseStatusCode?: number
  responseErrorReason?: string
  responseHeaders?: { name: string; value: string }[]
}

/**
 * Decides about what the browser holds back before it fetches or shows it: documents, and whatever else the page's
 * session wants to know of. `root` is the topmost frame of the browser process that the session speaks for, and no
 * document is shown there before `prepared`.
 */
export function watchRequests(page: DesktopPage, session: ProtocolSession, root: PageFrame, prepared: Promise<void>) {
  const { frames } = page
  // A page that has gone meanwhile shows nothing anyway.
  const ready = prepared.catch(() => undefined)
  const fail = (requestId: string, errorReason: string) => session.tell('Fetch.failRequest', { requestId, errorReason })

  const show = async ({ requestId, frameId, responseStatusCode = 0, responseHeaders = [] }: Paused) => {
    await ready
    const isPage = frameId === frames.main.id && responseStatusCode >= 200 && responseStatusCode !== 204
    const changed = { responseCode: responseStatusCode, responseHeaders: [...responseHeaders, OWN_FRAMES_ONLY] }
    if (isPage && responseStatusCode === 401) {
      // The browser would take an empty one for a failure, and nobody could sign in there.
      const answer = await session.send('Fetch.getResponseBody', { requestId }).catch(() => undefined)
      if (answer?.body === '')
        return session.tell('Fetch.fulfillRequest', { requestId, ...changed, body: UNAUTHORIZED })
    }
    session.tell('Fetch.continueResponse', { requestId, ...(isPage && changed) })
  }

  const serve = async ({ requestId, request, resourceType }: Paused) => {
    const handler = page.session.handlerOf(request.url)
    if (!handler) return fail(requestId, 'AddressUnreachable')
    try {
      const answer = await answerOf(handler, request)
      if (resourceType === 'Document') answer.responseHeaders.push(OWN_FRAMES_ONLY)
      await ready
      session.tell('Fetch.fulfillRequest', { requestId, ...answer })
    } catch {
      fail(requestId, 'Failed')
    }
  }

  const fetch = async (paused: Paused) => {
    const { requestId, request, frameId, resourceType, redirectedRequestId } = paused
    const isDocument = resourceType === 'Document'
    const redirect = redirectedRequestId !== undefined
    const initiator = isDocument ? frames.requested.get(frameId) : undefined
    if (isDocument) frames.requested.delete(frameId)
    const frame = frames.find(frameId) ?? root
    const asked = isDocument && (initiator !== undefined || redirect)
    const url = fromBrowser(request.url)
    const details = { url, mainFrame: frame.isMain, frame, initiator, redirect }
    // Behind all that is known of this request: the next one may come meanwhile.
    if (isDocument && !(await page.departure.allows(request.url))) return fail(requestId, 'Aborted')
    if (asked && cancelled(details, (event) => page.emit('willNavigate', event))) {
      if (frame.isMain) page.departure.isUnderWay = false
      return fail(requestId, 'Aborted')
    }
    const { method } = request
    if (!page.session.allows({ page, frame, type: resourceType.toLowerCase(), method, url }))
      return fail(requestId, 'BlockedByClient')
    if (!privateScheme(request.url) && !page.session.answers(request.url))
      return session.tell('Fetch.continueRequest', { requestId })
    // A script that the main process runs imports others without saying for whom.
    const asking = isDocument ? initiator?.url : (request.headers.Referer ?? (frame.next ? undefined : frame.url))
    const mayHave = !privateScheme(request.url) || (isDocument && frame.isMain && !asked)
    if (mayHave || sharesAddress(request.url, asking)) void serve(paused)
    else fail(requestId, 'AccessDenied')
  }

  session.on('Fetch.requestPaused', (paused: Paused) => {
    const answered = paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined
    if (answered) void show(paused)
    else void fetch(paused)
  })
  session.on('Fetch.authRequired', ({ requestId, frameId, resourceType, authChallenge }: Challenge) => {
    const isPage = resourceType === 'Document' && frameId === frames.main.id
    const authChallengeResponse = page.signIn.answer(authChallenge, isPage)
    session.tell('Fetch.continueWithAuth', { requestId, authChallengeResponse })
  })
  page.session.intercept(session)
}
