/** A page that agents drive, as the page of the main window and other plugins see it. Every change makes a new one. */
export interface AgentBrowserState {
  readonly sessionId: string
  /** Where the page's sites keep their data, in memory only. */
  readonly partition: string
  /** The conversation whose agent, or whose user, works with the page. */
  readonly ownerSessionId: string
  readonly tabId?: string
  /** Rises whenever the page shows something else, so that what was read of it before no longer counts. */
  readonly generation: number
  /** Which of the two may act on the page now. */
  readonly owner: 'agent' | 'human'
  /** "pending" until there is a window for the page. */
  readonly status: 'pending' | 'loading' | 'ready' | 'paused' | 'crashed'
  readonly url: string
  readonly title: string
  readonly loading: boolean
  readonly crashed: boolean
  readonly history?: readonly { readonly url: string; readonly title: string }[]
  readonly historyIndex?: number
  /** The screen that the page is told of, in place of its own. */
  readonly viewport?: AgentBrowserViewport | null
}

export interface AgentBrowserViewport {
  width: number
  height: number
  mobile?: boolean
  deviceScaleFactor?: number
}
