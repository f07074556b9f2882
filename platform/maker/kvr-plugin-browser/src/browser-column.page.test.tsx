import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import type { ComponentProps } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { BrowserColumn } from './browser-column.tsx'
import type { ShownDownload } from './downloads.tsx'
import type { ShownPage } from './shown-page.ts'

test('the column is there for a page, and for a file that has not come', async () => {
  const downloads = createSnapshotStore<readonly ShownDownload[]>([])
  const ownPage = createSnapshotStore<ShownPage | undefined>(undefined)
  const layout = { openRightbar: vi.fn(), closeRightbar: vi.fn() }
  const parts = {
    t: (key: string) => key,
    useSessions: (select: (list: object) => unknown) => select({ ids: [], byId: {} }),
    usePanelInfo: (select: (info: object) => unknown) => select({ activePanelId: null }),
    useAgentPages: () => [],
    useOwnPage: () => useStore(ownPage),
    useDownloads: () => useStore(downloads),
    layout,
    width: 400,
    canShow: true,
  }
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => root.unmount())
  root.render(<BrowserColumn {...(parts as unknown as ComponentProps<typeof BrowserColumn>)} />)
  const column = page.getByRole('region', { name: 'label' })
  const tell = (status: ShownDownload['status']) => downloads.set([{ id: '1', name: 'tea.pdf', status, received: 1 }])

  tell('running')
  await expect.element(column).toHaveTextContent('tea.pdf')
  tell('saved')
  await expect.element(column).not.toBeInTheDocument()
  expect(layout.closeRightbar).toHaveBeenCalledTimes(layout.openRightbar.mock.calls.length)
  tell('failed')
  await expect.element(column).toHaveTextContent('tea.pdffailed')

  tell('saved')
  const controls = { place: async () => undefined, show: async () => undefined } as unknown as ShownPage['controls']
  ownPage.set({ id: 'own', url: '', title: '', loading: false, canGoBack: false, canGoForward: false, controls })
  await expect.element(column).toHaveTextContent('tea.pdfsaved')
})
