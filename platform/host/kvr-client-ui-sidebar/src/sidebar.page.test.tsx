import type { SessionList, SessionStatuses } from '@kestrove-ai/kvr-api-remotes/client'
import { createSnapshotStore, type ExternalStore, useStore } from '@kestrove-ai/kvr-client-store'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { LeadingButton } from './sidebar.tsx'
import { dictionaries } from './texts.ts'

test('a closed sidebar tells of a conversation that waits, unless that is the one in sight', async () => {
  const hook =
    <T,>(store: ExternalStore<T>) =>
    (select: (state: T) => unknown = (state) => state) =>
      useStore(store, select)
  const statuses = createSnapshotStore<SessionStatuses>({})
  const panel = createSnapshotStore<{ activePanelId: string | null }>({ activePanelId: null })
  const rows = { shown: { retainedBy: { mainView: 1 } }, other: { retainedBy: {} } }
  const props = {
    t: (key: keyof typeof dictionaries.en) => dictionaries.en[key],
    toggleSidebar: () => undefined,
    useShortcuts: hook(createSnapshotStore([])),
    useSessionStatus: hook(statuses),
    usePanelInfo: hook(panel),
    useSessions: hook(createSnapshotStore({ byId: rows } as unknown as SessionList)),
  }
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => root.unmount())
  root.render(<LeadingButton {...(props as any)} />)
  const button = page.getByRole('button')
  await expect.element(button).toHaveAccessibleName('Show sidebar')
  const asked = { running: true, pendingInteraction: { kind: 'question' } }
  statuses.set({ shown: asked })
  await expect.element(button).toHaveAccessibleName('Show sidebar')
  panel.set({ activePanelId: 'tasks' })
  await expect.element(button).toHaveAccessibleName('Show sidebar: A conversation waits for you')
  panel.set({ activePanelId: null })
  statuses.set({ other: asked })
  await expect.element(button).toHaveAccessibleName('Show sidebar: A conversation waits for you')
})
