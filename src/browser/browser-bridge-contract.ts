import type { AgentBrowserState, AgentBrowserViewport } from './agent-browser-contract.ts'

declare global {
  interface Window {
    kvrDesktopBrowser?: DesktopBrowserBridge
    kvrDesktopAgentBrowser?: DesktopAgentBrowserBridge
  }
}

type Unsubscribe = () => void

// ---- the user's own page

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
  'close',
  'dismissDownload',
  'revealDownload',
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
  /** What the user fetches, also from pages that agents have opened, and what has come lately. */
  readonly downloads?: readonly DownloadState[]
}

export interface DownloadState {
  readonly id: string
  readonly name: string
  readonly status: 'running' | 'saved' | 'failed'
  /** In bytes. */
  readonly received: number
  readonly total?: number
  /** The saved file. */
  readonly place?: string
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
  /** Ends the page, unless its user keeps it for something unsaved; what its sites have stored stays. */
  close(): Promise<void>
  /** Takes it off the list, and ends it if it still runs. */
  dismissDownload(id: string): Promise<void>
  /** Shows the file where it lies. */
  revealDownload(id: string): Promise<void>
  onChanged(listener: (state: DesktopBrowserState) => void): Unsubscribe
}

// ---- the pages that agents drive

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

/** `owner` is the conversation that has opened the page `id`. The user may do all of this at any time. */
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
