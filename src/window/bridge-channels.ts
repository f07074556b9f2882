/*
 * Connects the page of the main window with the parts of the main process that do its work. Calls
 * come in through handlers that first check who is calling and then pass the values on; news goes
 * back through `page.send`. One `answer` function, bound to this page and origin, is handed to a
 * helper for each area, and everything registered comes back as one flat list of releases for the
 * caller to run. Folder launches and the WeChat sign-in keep state that belongs to the loaded
 * document, so it is dropped when the main frame moves to another one.
 */
import type { Page, Release, Window } from 'desktop-webview'
import { app, channels, imageFromBitmap, showErrorBox, showOpenDialog } from 'desktop-webview'
import { resolveVelquarinBaseUrl, resolveWechatPlatformOrigin } from 'kvr-plugin-velquarin-provider/contracts'
import { z } from 'zod'
import {
  SOCIAL_OAUTH_OPEN,
  WECHAT_BINDING_BEGIN,
  WECHAT_BINDING_CALLBACK,
  WECHAT_BINDING_CANCEL,
} from '../account/sign-in-contract.ts'
import { openVelquarinSocialOAuth } from '../account/social-oauth.ts'
import { WechatBindingCapture } from '../account/wechat-binding.ts'
import type { DesktopAgentBrowserRuntime } from '../browser/agent-browser.ts'
import { BROWSER_CHANGED, BROWSER_OPERATIONS, type DesktopBrowserState } from '../browser/browser-bridge-contract.ts'
import type { DesktopBrowserManager } from '../browser/operator-browser.ts'
import { isTrustedSender } from '../common/trusted-sender.ts'
import { pickAttachments } from '../composer/attachment-picker.ts'
import { TRAY_CONVERSATIONS_UPDATE } from '../conversations/tray-conversations-contract.ts'
import { existingDirectoryPaths } from '../folders/existing-directories.ts'
import { DIRECTORY_PATHS, PICK_ATTACHMENTS } from '../folders/file-paths-contract.ts'
import { FolderLaunches } from '../folders/folder-handover.ts'
import { FOLDER_OPEN_AVAILABLE, FOLDER_OPEN_COMPLETE, FOLDER_OPEN_NEXT } from '../folders/folder-open-contract.ts'
import type { DesktopFolderOpenQueue } from '../folders/folder-open-queue.ts'
import { answerAgentBrowser } from './agent-browser-channels.ts'
import { NewestStates } from './newest-states.ts'
import { VISUAL_PREVIEW_CAPTURE } from './preview/preview-capture-contract.ts'
import { createPreviewCapture } from './preview/visual-preview-capture.ts'

export interface WindowBridgeOptions {
  /** The only address whose page may call. */
  origin: string
  folderOpen: DesktopFolderOpenQueue
  browser: DesktopBrowserManager
  agentBrowser: DesktopAgentBrowserRuntime
  /** Whether a folder may become a workspace. */
  validateFolderOpen(folder: string): Promise<boolean>
  /** Throws when the page's snapshot is none. */
  updateTrayConversations(snapshot: unknown): void
  /** Shows a dialog for which the user leaves the page. */
  trackDialog<Answer>(dialog: 'attachment-picker' | 'folder-open-error', open: () => Promise<Answer>): Promise<Answer>
  showWindow(): void
  logError(text: string): void
}

/** What the main process does for the page of the main window. Each answer takes one part of it away. */
export function answerWindowBridge(window: Window, options: WindowBridgeOptions): Release[] {
  const { page } = window
  const answer = answersFor(page, options.origin)
  // Read once when the bridge is set up, so a later change of language doesn't reach these
  // dialogs. 'zh-CN' and 'zh-TW' both count as Chinese.
  const chinese = app.locale.toLowerCase().startsWith('zh')
  return [
    answer(DIRECTORY_PATHS, existingDirectoryPaths),
    answer(
      PICK_ATTACHMENTS,
      () =>
        pickAttachments(process.platform, chinese, (dialog) =>
          options.trackDialog('attachment-picker', () => showOpenDialog(dialog, window)),
        ),
      'Attachment picker sender rejected',
    ),
    answer(TRAY_CONVERSATIONS_UPDATE, (snapshot) => options.updateTrayConversations(snapshot)),
    answer(SOCIAL_OAUTH_OPEN, (request) => openVelquarinSocialOAuth(request)),
    // Tells by its answer, too, whom it refuses.
    channels.handle(VISUAL_PREVIEW_CAPTURE, createPreviewCapture(page, options.origin, imageFromBitmap)),
    ...answerFolderLaunches(page, answer, chinese, options),
    ...answerWechatBinding(page, answer),
    ...answerBrowser(page, answer, options.browser),
    ...answerAgentBrowser(window, answer, options.agentBrowser),
  ]
}

/**
 * Layout in the page yields fractions: 10.4 becomes 10 and 10.5 becomes 11. NaN is refused.
 */
const Pixels = z.number().transform(Math.round)
const Area = z.object({ x: Pixels, y: Pixels, width: Pixels, height: Pixels })

/**
 * Registers one channel. The values come from the page as they are, hence `unknown`: whatever
 * `run` needs of them it must check itself. `refusal` is the error text that a rejected caller
 * sees.
 */
export type Answer = (channel: string, run: (...values: unknown[]) => unknown, refusal?: string) => Release

function answersFor(page: Page, origin: string): Answer {
  return (name, run, refusal = 'desktop browser sender rejected') =>
    channels.handle(name, (sender, ...values) => {
      // Checked at each call and not once at registration, because the page may have gone to
      // another address since. The error makes the page's call reject, and `run` is never reached.
      if (!isTrustedSender(sender, page, origin)) throw new Error(refusal)
      return run(...values)
    })
}

/**
 * An entry that was handed out waits for the page to complete it. A document that is left, or a
 * renderer that has died, can't do that any more, so both interrupt the launch; otherwise it would
 * hold up the entries behind it.
 */
function answerFolderLaunches(page: Page, answer: Answer, chinese: boolean, options: WindowBridgeOptions): Release[] {
  const { folderOpen: queue, validateFolderOpen: validate, showWindow, logError } = options
  const showError = (title: string, text: string) =>
    options.trackDialog('folder-open-error', () => showErrorBox(title, text))
  const launches = new FolderLaunches({ queue, chinese, validate, showWindow, logError, showError })
  return [
    // What is opened when the window goes for good is nothing to tell of.
    () => void queue.interrupt(),
    queue.subscribe(() => page.send(FOLDER_OPEN_AVAILABLE)),
    answer(FOLDER_OPEN_NEXT, () => launches.next()),
    answer(FOLDER_OPEN_COMPLETE, (id, error) => launches.complete(id, error)),
    onLeaving(page, () => launches.interrupt()),
    page.on('rendererGone', () => launches.interrupt()),
  ]
}

function answerWechatBinding(page: Page, answer: Answer): Release[] {
  // Settings that are wrong fail the sign-in that needs them, not the window.
  const origins = () => ({
    application: new URL(resolveVelquarinBaseUrl()).origin,
    platform: resolveWechatPlatformOrigin(),
  })
  // The capture sees the page's navigations through `willNavigate` and sends a matching callback
  // to the page.
  const capture = new WechatBindingCapture(origins, (callback) => page.send(WECHAT_BINDING_CALLBACK, callback))
  // The page cancels with a state, which ends only the sign-in that has it. Leaving the document
  // and releasing the bridge cancel without one, and so end whichever is pending.
  return [
    answer(WECHAT_BINDING_BEGIN, (state) => capture.begin(state), 'WECHAT_FORBIDDEN'),
    answer(WECHAT_BINDING_CANCEL, (state) => capture.cancel(state), 'WECHAT_FORBIDDEN'),
    page.on('willNavigate', (event) => capture.navigate(event)),
    onLeaving(page, () => capture.cancel()),
    () => capture.cancel(),
  ]
}

function answerBrowser(page: Page, answer: Answer, browser: DesktopBrowserManager): Release[] {
  // The Record type demands a function for each name in BROWSER_OPERATIONS, so a name added there
  // without one fails to compile here.
  const operations: Record<(typeof BROWSER_OPERATIONS)[number], (value: unknown) => unknown> = {
    state: () => browser.getState(),
    show: () => browser.show(),
    hide: () => browser.hide(),
    navigate: (url) => {
      if (typeof url !== 'string') throw new Error('BROWSER_INVALID_URL')
      return browser.navigate(url)
    },
    back: () => browser.back(),
    forward: () => browser.forward(),
    reload: () => browser.reload(),
    external: () => browser.openExternal(),
    // The page sends these all the time while its layout moves, and reads no answer.
    bounds: (value) => {
      // A malformed area is dropped without an error and the last bounds stay. For example, y 10.6
      // and width 800.2 are set as 11 and 800, while an area without a height changes nothing.
      const area = Area.safeParse(value).data
      if (area) browser.setBounds(area)
    },
    close: () => browser.close(),
    dismissDownload: (id) => browser.downloads.dismiss(String(id)),
    revealDownload: (id) => browser.downloads.reveal(String(id)),
  }
  // There is one operator browser, so its states all go in under the same key.
  const changes = new NewestStates<DesktopBrowserState>((state) => page.send(BROWSER_CHANGED, state))
  // When the releases run in order, the subscription ends before `changes` is released, so no
  // state is added afterwards.
  return [
    browser.subscribe((state) => changes.add('browser', state)),
    () => changes.release(),
    ...BROWSER_OPERATIONS.map((name) => answer(`desktop.browser.${name}`, operations[name])),
  ]
}

/** The main frame begins to load another document. */
function onLeaving(page: Page, leave: () => void): Release {
  // Also fires for frames inside the page and for moves within the document, such as to `#part`.
  // Those keep the document and its state, so they don't count as leaving.
  return page.on('navigationStarted', ({ mainFrame, sameDocument }) => {
    if (mainFrame && !sameDocument) leave()
  })
}
