import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'

/** A page that an agent drives, as the desktop tells of it. */
export interface AgentPage {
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
  list(): Promise<AgentPage[]>
  owner(id: string, control: AgentPage['owner'], owner: string): Promise<unknown>
  navigate(id: string, url: string, owner: string): Promise<unknown>
  back(id: string, owner: string): Promise<unknown>
  forward(id: string, owner: string): Promise<unknown>
  reload(id: string, owner: string): Promise<unknown>
  external(id: string, owner: string): Promise<unknown>
  close(id: string, owner: string): Promise<unknown>
  bounds(id: string, owner: string, area: { x: number; y: number; width: number; height: number }): Promise<unknown>
  visible(id: string, owner: string, visible: boolean): Promise<unknown>
  onChanged(listener: (page: AgentPage) => void): () => void
  onClosed(listener: (id: string) => void): () => void
}

/** Every open page, the oldest first, until released. */
export function followAgentPages(pages: AgentPages): { open: ExternalStore<readonly AgentPage[]>; release(): void } {
  const open = createSnapshotStore<readonly AgentPage[]>([])
  const add = (page: AgentPage) => {
    const known = open.getSnapshot()
    const isKnown = known.some(({ sessionId }) => sessionId === page.sessionId)
    open.set(isKnown ? known.map((other) => (other.sessionId === page.sessionId ? page : other)) : [...known, page])
  }
  const stops = [
    pages.onChanged(add),
    pages.onClosed((id) => open.set(open.getSnapshot().filter(({ sessionId }) => sessionId !== id))),
  ]
  void pages.list().then((found) => found.forEach(add))
  return {
    open,
    release() {
      for (const stop of stops) stop()
    },
  }
}
