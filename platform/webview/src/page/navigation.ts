import type { ProtocolSession } from '../browser/protocol.ts'
import { isWaitingRoom } from '../browser/waiting-room.ts'
import type { PageFrame } from './frames.ts'
import { loadFailure } from './net-errors.ts'
import type { DesktopPage } from './page.ts'
import { fromBrowser } from './private-address.ts'

/**
 * Follows what the frames of one browser process show and are about to show. `root` is the topmost frame
 * that this process draws: the page's main frame, or a frame of another site inside it.
 */
export function watchNavigation(page: DesktopPage, session: ProtocolSession, root: PageFrame) {
  const { frames } = page
  /** Documents on their way, by the name that their requests go by. */
  const documents = new Map<string, { frameId: string; url: string }>()

  session.on('Page.frameAttached', ({ frameId, parentFrameId }) => frames.attached(frameId, parentFrameId))
  session.on('Page.frameDetached', ({ frameId, reason }) => {
    if (reason === 'remove') frames.detached(frameId)
  })
  session.on('Page.frameRequestedNavigation', ({ frameId }) => {
    // The frame itself, or whoever of another site in this page changes it.
    const frame = frames.find(frameId)
    frames.requested.set(frameId, frame?.isMain === root.isMain ? (frame ?? root) : root)
    if (frames.find(frameId)?.isMain) page.departure.isUnderWay = true
  })
  session.on('Page.frameStartedNavigating', ({ frameId, loaderId, url, navigationType }) => {
    if (isWaitingRoom(url)) return
    const frame = frames.find(frameId)
    const mainFrame = frame?.isMain ?? false
    const sameDocument = /samedocument/i.test(navigationType)
    if (!sameDocument) {
      documents.set(loaderId, { frameId, url })
      if (frame) frame.next = loaderId
      page.session.hearRequests(session, true)
    }
    if (mainFrame && !sameDocument) page.departure.isUnderWay = true
    page.emit('navigationStarted', { url: fromBrowser(url), mainFrame, sameDocument })
  })
  session.on('Page.frameNavigated', async ({ frame }) => {
    if (!frames.navigated(frame).isMain) return
    // Its own is known once the document has been read.
    page.title = ''
    page.departure.isUnderWay = false
    page.departure.permission = undefined
    await page.history.read()
    page.emit('navigated', { url: page.url })
  })
  // It also tells of windows that the browser refuses.
  session.on('Page.windowOpen', ({ url, userGesture }) => {
    if (userGesture) page.wantsWindow(fromBrowser(url))
  })
  session.on('Page.navigatedWithinDocument', async ({ frameId, url }) => {
    const frame = frames.find(frameId)
    if (!frame) return
    frame.url = fromBrowser(url)
    const event = { url: frame.url, mainFrame: frame.isMain }
    if (frame.isMain) await page.history.read()
    page.emit('navigatedInPage', event)
  })
  if (root.isMain) {
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === root.id) page.startedLoading()
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === root.id) page.stoppedLoading()
    })
    session.on('Page.loadEventFired', () => {
      if (!frames.main.failed) page.emit('loadFinished', undefined)
    })
  }

  const settle = (loaderId: string) => {
    const document = documents.get(loaderId)
    const frame = frames.find(document?.frameId)
    if (frame?.next === loaderId) frame.next = undefined
    if (documents.delete(loaderId) && !documents.size) page.session.hearRequests(session, false)
    return document
  }
  session.on('Network.loadingFinished', ({ requestId }) => void settle(requestId))
  session.on('Network.loadingFailed', ({ requestId, errorText }) => {
    const failed = settle(requestId)
    if (!failed) return
    const mainFrame = frames.find(failed.frameId)?.isMain ?? false
    page.emit('loadFailed', { ...loadFailure(errorText), url: fromBrowser(failed.url), mainFrame })
  })

  session.tell('Page.enable')
}
