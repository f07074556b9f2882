/**
 * The bridge script of the main window. It runs before the page's own scripts, in a world of its own, and is all that
 * stands between the page and the main process: it forwards, and the main process checks.
 */
import type { Bridge } from 'desktop-webview'
import {
  SOCIAL_OAUTH_OPEN,
  WECHAT_BINDING_BEGIN,
  WECHAT_BINDING_CALLBACK,
  WECHAT_BINDING_CANCEL,
} from '../account/sign-in-contract.ts'
import type { DesktopAgentBrowserBridge, DesktopBrowserBridge } from '../browser/browser-bridge-contract.ts'
import {
  AGENT_BROWSER_CHANGED,
  AGENT_BROWSER_CLOSED,
  AGENT_BROWSER_OPERATIONS,
  BROWSER_CHANGED,
  BROWSER_OPERATIONS,
} from '../browser/browser-bridge-contract.ts'
import {
  DESKTOP_TRAY_CONVERSATIONS_BRIDGE,
  TRAY_CONVERSATIONS_ACTION,
  TRAY_CONVERSATIONS_UPDATE,
} from '../conversations/tray-conversations-contract.ts'
import {
  DESKTOP_FILE_PATH_BRIDGE,
  DIRECTORY_PATHS,
  MAX_DIRECTORY_PATHS,
  PICK_ATTACHMENTS,
} from '../folders/file-paths-contract.ts'
import { FOLDER_OPEN_AVAILABLE, FOLDER_OPEN_COMPLETE, FOLDER_OPEN_NEXT } from '../folders/folder-open-contract.ts'
import type { SurfaceEvidence } from '../health/interaction-contract.ts'
import {
  INCIDENT_LOGIN,
  INCIDENT_SURFACE,
  INTERACTION_PROBE,
  INTERACTION_REPLY,
} from '../health/interaction-contract.ts'
import { createInteractionSampler } from '../health/page/interaction-sampler.ts'
import { observePageErrors, observeRendererSurface } from '../health/page/page-observers.ts'
import { VISUAL_PREVIEW_CAPTURE } from '../window/preview/preview-capture-contract.ts'

declare const desktopBridge: Bridge

const { call, send, listen, pathsForFiles, findPaths } = desktopBridge
const pathFor = (file: File) => pathsForFiles([file])[0]!

function expose<Name extends keyof Window & string>(name: Name, api: NonNullable<Window[Name]>) {
  desktopBridge.expose(name, api)
}

/** Operations that are called like their channels. */
function forward(family: string, operations: readonly string[]) {
  return Object.fromEntries(
    operations.map((name) => [name, (...values: unknown[]) => call(`desktop.${family}.${name}`, ...values)]),
  )
}

answerProbes()
const tellEvidence = (evidence: SurfaceEvidence) => send(INCIDENT_SURFACE, evidence)
observeRendererSurface(tellEvidence)
desktopBridge.runInPage(observePageErrors, tellEvidence)

expose('velquarinLoginTransportFailure', (failure) => send(INCIDENT_LOGIN, failure))
expose('kvrDesktopWechatBinding', {
  begin: (state) => call(WECHAT_BINDING_BEGIN, state),
  cancel: (state) => call(WECHAT_BINDING_CANCEL, state),
  onCallback: (listener) => listen(WECHAT_BINDING_CALLBACK, listener),
})
expose('kvrDesktopFolderOpen', {
  next: () => call(FOLDER_OPEN_NEXT),
  complete: (id, error) => call(FOLDER_OPEN_COMPLETE, id, error),
  onAvailable: (listener) => listen(FOLDER_OPEN_AVAILABLE, () => listener()),
})
expose('__KVR_HOST_PATHS__', { pathFor })
expose(DESKTOP_FILE_PATH_BRIDGE, {
  pickAttachments: () => call(PICK_ATTACHMENTS),
  getPathForFile: pathFor,
  directoryPathsForFiles: async (files) => {
    const paths = [...new Set(await findPaths([...files]))].filter(Boolean)
    const directories: string[] = []
    for (let at = 0; at < paths.length; at += MAX_DIRECTORY_PATHS)
      directories.push(...(await call(DIRECTORY_PATHS, paths.slice(at, at + MAX_DIRECTORY_PATHS))))
    return directories
  },
})
expose('kvrDesktopSocialOAuth', { open: (request) => call(SOCIAL_OAUTH_OPEN, request) })
expose('kvrDesktopBrowser', {
  ...(forward('browser', BROWSER_OPERATIONS) as unknown as Omit<DesktopBrowserBridge, 'onChanged'>),
  onChanged: (listener) => listen(BROWSER_CHANGED, listener),
})
expose('kvrDesktopAgentBrowser', {
  ...(forward('agent-browser', AGENT_BROWSER_OPERATIONS) as unknown as Omit<
    DesktopAgentBrowserBridge,
    'onChanged' | 'onClosed'
  >),
  onChanged: (listener) => listen(AGENT_BROWSER_CHANGED, listener),
  onClosed: (listener) => listen(AGENT_BROWSER_CLOSED, listener),
})
expose('kvrDesktopPreviewCapture', { capture: (request) => call(VISUAL_PREVIEW_CAPTURE, request) })
expose(DESKTOP_TRAY_CONVERSATIONS_BRIDGE, {
  update: (snapshot) => call(TRAY_CONVERSATIONS_UPDATE, snapshot),
  onAction: (listener) => listen(TRAY_CONVERSATIONS_ACTION, listener),
})

/** Until the page has gone for good. One that the user may come back to goes on answering. */
function answerProbes() {
  const sampler = createInteractionSampler(document)
  let isActive = true
  const stopListening = listen(INTERACTION_PROBE, async (id, nativeClick, nativeKey, force) => {
    const reply = await Promise.try(async () => sampler.probe(nativeClick, nativeKey, force)).catch(() => null)
    if (isActive) send(INTERACTION_REPLY, id, reply)
  })
  addEventListener('pagehide', ({ persisted }) => {
    if (persisted) return
    isActive = false
    stopListening()
    sampler.dispose()
  })
}
