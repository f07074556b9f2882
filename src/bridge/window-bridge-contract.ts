/**
 * What the bridge script makes a global of the main window's page, and the channels on which both sides speak. Every
 * call may reject with the main process's own words.
 */
import type { AgentBrowserState, AgentBrowserViewport } from '../browser/agent-browser-contract.ts'
import type { DesktopPreviewCaptureBridge } from '../preview/preview-capture-contract.ts'

export const DESKTOP_FILE_PATH_BRIDGE = '__KVR_DESKTOP_FILE_PATH__'
export const DESKTOP_TRAY_CONVERSATIONS_BRIDGE = 'kvrDesktopTrayConversations'

type Unsubscribe = () => void

declare global {
  /** All of them are absent outside the desktop's window. */
  interface Window {
    [DESKTOP_FILE_PATH_BRIDGE]?: DesktopFilePathBridge
    __KVR_HOST_PATHS__?: { pathFor(file: File): string }
    [DESKTOP_TRAY_CONVERSATIONS_BRIDGE]?: DesktopTrayConversationsBridge
    kvrDesktopFolderOpen?: DesktopFolderOpenBridge
    kvrDesktopWechatBinding?: DesktopWechatBindingBridge
    kvrDesktopSocialOAuth?: { open(request: unknown): Promise<DesktopSocialOAuthAnswer> }
    kvrDesktopBrowser?: DesktopBrowserBridge
    kvrDesktopAgentBrowser?: DesktopAgentBrowserBridge
    kvrDesktopPreviewCapture?: DesktopPreviewCaptureBridge
  }
}

// ---- files

export const DIRECTORY_PATHS = 'desktop.files.directory-paths'
export const PICK_ATTACHMENTS = 'desktop.files.pick-attachments'
/** One request names no more. */
export const MAX_DIRECTORY_PATHS = 256

export interface DesktopFilePathBridge {
  /** Empty when the user closed the dialog without a choice. */
  pickAttachments(): Promise<DesktopPickedAttachment[]>
  /** "" for a file that lies on no disk. A page that has just loaded asks for the folders first. */
  getPathForFile(file: File): string
  /** The folders among what was chosen or dropped. */
  directoryPathsForFiles(files: Iterable<File>): Promise<string[]>
}

export interface DesktopPickedAttachment {
  path: string
  name: string
  directory: boolean
  /** Everything else stays where it is. */
  image?: { type: string; bytes: Uint8Array<ArrayBuffer> }
}

// ---- folders that the system hands over

export const FOLDER_OPEN_AVAILABLE = 'desktop.folder-open.available'
export const FOLDER_OPEN_NEXT = 'desktop.folder-open.next'
export const FOLDER_OPEN_COMPLETE = 'desktop.folder-open.complete'

export type DesktopFolderLaunch = { id: number; path: string } | { id: number; error: string }

export interface DesktopFolderOpenBridge {
  /** Nothing while the last one has not been completed. */
  next(): Promise<DesktopFolderLaunch | null>
  /** Shows the error, if there is one, and settles when the user has closed it. */
  complete(id: number, error?: string): Promise<void>
  onAvailable(listener: () => void): Unsubscribe
}

// ---- signing in

export const WECHAT_BINDING_BEGIN = 'desktop.wechat-binding.begin'
export const WECHAT_BINDING_CANCEL = 'desktop.wechat-binding.cancel'
export const WECHAT_BINDING_CALLBACK = 'desktop.wechat-binding.callback'
export const SOCIAL_OAUTH_OPEN = 'desktop.social-oauth.open'

export interface DesktopWechatCallback {
  state: string
  code: string
}

export interface DesktopWechatBindingBridge {
  begin(state: string): Promise<void>
  cancel(state: string): Promise<void>
  onCallback(listener: (callback: DesktopWechatCallback) => void): Unsubscribe
}

export interface DesktopSocialOAuthAnswer {
  platform: string
  accepted: boolean
  errorCode?: string
}

// ---- the tray's recent conversations

export const TRAY_CONVERSATIONS_UPDATE = 'desktop.tray-conversations.update'
export const TRAY_CONVERSATIONS_ACTION = 'desktop.tray-conversations.action'

export interface DesktopTrayConversation {
  sessionId: string
  title: string
  workspaceId: string
  workspaceTitle: string
  updatedAt: number
}

export interface DesktopTrayConversationSnapshot {
  /** 20 at most. */
  conversations: readonly DesktopTrayConversation[]
}

/** What the user has chosen in the tray, for the page to do. */
export type DesktopTrayConversationAction = { type: 'open-session'; sessionId: string } | { type: 'new-chat' }

export interface DesktopTrayConversationsBridge {
  update(snapshot: DesktopTrayConversationSnapshot): Promise<void>
  onAction(listener: (action: DesktopTrayConversationAction) => void): Unsubscribe
}

// ---- the operator's browser inside the window

/** Each has a channel of its own: "desktop.browser." and its name. */
export const BROWSER_OPERATIONS = [
  'state',
  'show',
  'hide',
  'navigate',
  'back',
  'forward',
  'reload',
  'external',
  'bounds',
] as const
export const BROWSER_CHANGED = 'desktop.browser.changed'

export interface DesktopBrowserState {
  readonly visible: boolean
  readonly url: string
  readonly title: string
  readonly loading: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  readonly crashed: boolean
}

export interface DesktopBrowserBridge {
  state(): Promise<DesktopBrowserState>
  show(): Promise<void>
  hide(): Promise<void>
  /** Settles when the page has loaded. */
  navigate(url: string): Promise<DesktopBrowserState>
  back(): Promise<void>
  forward(): Promise<void>
  reload(): Promise<void>
  /** Opens the same page in the system's browser. */
  external(): Promise<void>
  /** In pixels of the window: how large its page is drawn makes no difference. */
  bounds(area: { x: number; y: number; width: number; height: number }): Promise<void>
  onChanged(listener: (state: DesktopBrowserState) => void): Unsubscribe
}

// ---- the browser inside the window that agents drive

/** Each has a channel of its own: "desktop.agent-browser." and its name. */
export const AGENT_BROWSER_OPERATIONS = [
  'open',
  'list',
  'state',
  'owner',
  'navigate',
  'back',
  'forward',
  'reload',
  'external',
  'viewport',
  'screenshot',
  'close',
  'bounds',
  'visible',
] as const
export const AGENT_BROWSER_CHANGED = 'desktop.agent-browser.changed'
export const AGENT_BROWSER_CLOSED = 'desktop.agent-browser.closed'

/** `owner` is the conversation that has opened the page `id`. The user may do all of this whoever has control. */
export interface DesktopAgentBrowserBridge {
  /** Settles when the page has loaded. */
  open(url: string, owner: string, tabId: string): Promise<AgentBrowserState>
  list(): Promise<AgentBrowserState[]>
  state(id: string, owner: string): Promise<AgentBrowserState>
  /** Takes control from the agent, or gives it back. */
  owner(id: string, control: AgentBrowserState['owner'], owner: string): Promise<AgentBrowserState>
  navigate(id: string, url: string, owner: string): Promise<AgentBrowserState>
  back(id: string, owner: string): Promise<AgentBrowserState>
  forward(id: string, owner: string): Promise<AgentBrowserState>
  reload(id: string, owner: string): Promise<AgentBrowserState>
  /** Opens the same page in the system's browser. */
  external(id: string, owner: string): Promise<void>
  viewport(id: string, owner: string, viewport: AgentBrowserViewport | null): Promise<void>
  /** A PNG in base64. */
  screenshot(id: string, owner: string): Promise<string>
  close(id: string, owner: string): Promise<void>
  /** In pixels of the page. */
  bounds(id: string, owner: string, area: { x: number; y: number; width: number; height: number }): Promise<void>
  visible(id: string, owner: string, visible: boolean): Promise<void>
  onChanged(listener: (state: AgentBrowserState) => void): Unsubscribe
  onClosed(listener: (id: string) => void): Unsubscribe
}
