import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { PageControls, ShownPage } from './shown-page.ts'

/** A page that an agent drives, as the desktop tells of it. */
interface AgentPageState {
  sessionId: string
  /** The conversation that it belongs to. */
  ownerSessionId: string
  owner: 'agent' | 'human'
  url: string
  title: string
  loading: boolean
  history?: readonly unknown[]
  historyIndex?: number
}

/** What the desktop's window offers its page as `kvrDesktopAgentBrowser`. */
export interface AgentPages {
  list(): Promise<AgentPageState[]>
  owner(id: string, control: AgentPageState['owner'], owner: string): Promise<unknown>
  navigate(id: string, url: string, owner: string): Promise<unknown>
  back(id: string, owner: string): Promise<unknown>
  forward(id: string, owner: string): Promise<unknown>
  reload(id: string, owner: string): Promise<unknown>
  external(id: string, owner: string): Promise<unknown>
  close(id: string, owner: string): Promise<unknown>
  bounds(id: string, owner: string, area: { x: number; y: number; width: number; height: number }): Promise<unknown>
  visible(id: string, owner: string, visible: boolean): Promise<unknown>
  onChanged(listener: (page: AgentPageState) => void): () => void
  onClosed(listener: (id: string) => void): () => void
}

export interface AgentPage extends ShownPage {
  conversation: string
}

/** Every open page, the oldest first, until released. */
export function followAgentPages(pages: AgentPages): { open: ExternalStore<readonly AgentPage[]>; release(): void } {
  const open = createSnapshotStore<readonly AgentPage[]>([])
  const add = (state: AgentPageState) => {
    const all = open.getSnapshot()
    const known = all.find(({ id }) => id === state.sessionId)
    const page = shownPage(state, known?.controls ?? controlsOf(pages, state))
    open.set(known ? all.map((other) => (other === known ? page : other)) : [...all, page])
  }
  const stops = [
    pages.onChanged(add),
    pages.onClosed((closed) => open.set(open.getSnapshot().filter(({ id }) => id !== closed))),
  ]
  void pages.list().then((found) => found.forEach(add))
  return {
    open,
    release() {
      for (const stop of stops) stop()
    },
  }
}

function shownPage(state: AgentPageState, controls: PageControls): AgentPage {
  const { sessionId: id, ownerSessionId: conversation, owner, url, title, loading } = state
  const { history = [], historyIndex = 0 } = state
  const canGoBack = historyIndex > 0
  const canGoForward = historyIndex < history.length - 1
  return { id, conversation, owner, url, title, loading, canGoBack, canGoForward, controls }
}

function controlsOf(pages: AgentPages, { sessionId: id, ownerSessionId: owner }: AgentPageState): PageControls {
  return {
    back: () => pages.back(id, owner),
    forward: () => pages.forward(id, owner),
    reload: () => pages.reload(id, owner),
    navigate: (url) => pages.navigate(id, url, owner),
    external: () => pages.external(id, owner),
    close: () => pages.close(id, owner),
    place: (area) => pages.bounds(id, owner, area),
    show: (visible) => pages.visible(id, owner, visible),
    passTo: (control) => pages.owner(id, control, owner),
  }
}
