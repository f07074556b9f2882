import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { PageControls, ShownPage } from './shown-page.ts'

type OwnPageState = Omit<ShownPage, 'id' | 'controls'> & { visible: boolean }

/** What the desktop's window offers its page as `kvrDesktopBrowser`. */
export interface OwnBrowser extends Omit<PageControls, 'close' | 'place' | 'show' | 'passTo'> {
  state(): Promise<OwnPageState>
  show(): Promise<unknown>
  hide(): Promise<unknown>
  /** In pixels of the window: how large its page is drawn makes no difference. */
  bounds(area: { x: number; y: number; width: number; height: number }): Promise<unknown>
  onChanged(listener: (state: OwnPageState) => void): () => void
}

/** The user's own page, while they want to see it. It stays as it is until the next time. */
export function followOwnPage(browser: OwnBrowser): {
  page: ExternalStore<ShownPage | undefined>
  open(): Promise<void>
  release(): void
} {
  const page = createSnapshotStore<ShownPage | undefined>(undefined)
  const controls: PageControls = {
    ...browser,
    close: async () => page.set(undefined),
    place: ({ x, y, width, height }) => {
      const zoom = outerWidth / innerWidth
      return browser.bounds({ x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom })
    },
    // An empty page has nothing to show. Its first address does that.
    show: (visible) => (visible && page.getSnapshot()?.url ? browser.show() : browser.hide()),
  }
  const put = (state: OwnPageState) => page.set({ ...state, id: 'own', controls })
  const release = browser.onChanged((state) => {
    if (page.getSnapshot()) put(state)
  })
  // This page may have been loaded anew below it.
  void browser.state().then((state) => state.visible && put(state))
  return { page, open: async () => put(await browser.state()), release }
}
