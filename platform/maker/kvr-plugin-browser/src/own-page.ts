import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { Downloads, ShownDownload } from './downloads.tsx'
import type { PageControls, ShownPage } from './shown-page.ts'

type OwnPageState = Omit<ShownPage, 'id' | 'controls'> & { visible: boolean; downloads?: readonly ShownDownload[] }

/** What the desktop's window offers its page as `kvrDesktopBrowser`. */
export interface OwnBrowser extends Omit<PageControls, 'place' | 'show' | 'passTo'> {
  state(): Promise<OwnPageState>
  show(): Promise<unknown>
  hide(): Promise<unknown>
  /** In pixels of the window: how large its page is drawn makes no difference. */
  bounds(area: { x: number; y: number; width: number; height: number }): Promise<unknown>
  dismissDownload(id: string): Promise<unknown>
  revealDownload(id: string): Promise<unknown>
  onChanged(listener: (state: OwnPageState) => void): () => void
}

const NOTHING: readonly ShownDownload[] = []

/** The user's own page, while they want to see it, and what they have fetched. */
export function followOwnPage(browser: OwnBrowser): {
  page: ExternalStore<ShownPage | undefined>
  downloads: Downloads
  open(): Promise<void>
  /** It stays as it is until the next time. */
  putAway(): void
  release(): void
} {
  const page = createSnapshotStore<ShownPage | undefined>(undefined)
  let isClosing = false
  const controls: PageControls = {
    ...browser,
    close: async () => {
      if (!page.getSnapshot()?.url) page.set(undefined)
      isClosing = true
      await browser.close().finally(() => {
        isClosing = false
      })
    },
    place: async ({ x, y, width, height }) => {
      // Whoever places a page that has just gone gets a new one. The column may be drawn for a moment longer.
      if (isClosing || !page.getSnapshot()) return
      const zoom = outerWidth / innerWidth
      await browser.bounds({ x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom })
    },
    // An empty page has nothing to show. Its first address does that.
    show: (visible) => {
      const { url, loading } = page.getSnapshot() ?? {}
      return visible && (url || loading) ? browser.show() : browser.hide()
    },
  }
  const put = (state: OwnPageState) => page.set({ ...state, id: 'own', controls })
  const downloads = createSnapshotStore<readonly ShownDownload[]>([])
  const release = browser.onChanged((state) => {
    downloads.set(state.downloads ?? NOTHING)
    const shown = page.getSnapshot()
    // One that had an address and has none any more has ended.
    if (shown?.url && !state.url) page.set(undefined)
    else if (shown) put(state)
  })
  // This page may have been loaded anew below it.
  void browser.state().then((state) => {
    downloads.set(state.downloads ?? NOTHING)
    if (state.visible) put(state)
  })
  return {
    page,
    downloads: { ...downloads, dismiss: browser.dismissDownload, reveal: browser.revealDownload },
    open: async () => put(await browser.state()),
    putAway: () => page.set(undefined),
    release,
  }
}
